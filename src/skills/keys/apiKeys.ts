import { useQuery } from "@tanstack/react-query";
import { VAULT, type VaultEntry } from "#protocol/api/vault.ts";
import { apiService } from "#src/services/api.ts";
import { queryClient } from "#src/services/queryClient.ts";
import { refreshSkills } from "../catalog/keys.ts";
import { envKeyToServiceName } from "./services.ts";

const API_KEYS = ["vault", "api_key"];

/** The keys of the person for other services, masked. */
export const useApiKeys = () =>
  useQuery({
    queryKey: API_KEYS,
    queryFn: () => apiService.call(VAULT.LIST, { query: { category: "api_key" } }),
    staleTime: 0,
  });

/** The keys that a skill could use; nothing while they load. */
export function useFittingKeys(primaryEnv: string | undefined): VaultEntry[] | undefined {
  const { data: all } = useApiKeys();
  const service = primaryEnv && envKeyToServiceName(primaryEnv);
  return service ? all?.filter(({ service_name }) => service_name === service) : all;
}

export interface NewApiKey {
  name: string;
  /** "openai", or whatever the person calls it. */
  service: string;
  key: string;
}

/** Adds a key. Fails like the request. */
export async function addApiKey({ name, service, key }: NewApiKey): Promise<VaultEntry> {
  const added = await apiService.call(VAULT.ADD, {
    body: { category: "api_key", display_name: name, service_name: service, values: { api_key: key } },
  });
  await queryClient.invalidateQueries({ queryKey: API_KEYS });
  return added;
}

/** Skills that use it need another one then. Fails like the request. */
export async function deleteApiKey(id: string): Promise<void> {
  await apiService.call(VAULT.DELETE(id), { method: "DELETE" });
  await Promise.all([queryClient.invalidateQueries({ queryKey: API_KEYS }), refreshSkills()]);
}
