import { useQuery } from "@tanstack/react-query";
import { useEffect } from "react";
import { LLM_CATALOG, LLM_EVENT, LLM_ORGANIZATION } from "#protocol/api/llm.ts";
import { useModelStore } from "#src/chat/runtime/useModelStore.ts";
import { getGateway } from "#src/realtime/gateway.ts";
import { apiService } from "#src/services/api.ts";
import { queryClient } from "#src/services/queryClient.ts";

const TOPIC = "organization-models";

/** The key of all that is known of an organisation's models: what changes them marks it all stale. */
export const queryKeyFor = (organizationId: string) => [TOPIC, organizationId];

/** The connected services of an organisation with their models, what is chosen among them, and what can be connected. */
export function useOrganizationModels(organizationId: string) {
  useEffect(
    () =>
      getGateway().on(LLM_EVENT.CHANGED, ({ organization_id }) => {
        void queryClient.invalidateQueries({ queryKey: queryKeyFor(organization_id) });
      }),
    [],
  );
  return useQuery({
    queryKey: queryKeyFor(organizationId),
    queryFn: () => fetchModels(organizationId),
    staleTime: 0,
  });
}

export type OrganizationModels = Awaited<ReturnType<typeof fetchModels>>;

async function fetchModels(organizationId: string) {
  const [{ providers }, settings, { providers: services }] = await Promise.all([
    apiService.call(LLM_ORGANIZATION.PROVIDERS(organizationId)),
    apiService.call(LLM_ORGANIZATION.MODELS(organizationId)),
    apiService.call(LLM_CATALOG.LIST, { query: { organization_id: organizationId } }),
  ]);
  return { providers, settings, services };
}

/** Loads the models anew after every change: the lists here, then what the conversations choose from. */
export async function reloadModels(organizationId: string): Promise<void> {
  await queryClient.invalidateQueries({ queryKey: queryKeyFor(organizationId) });
  await useModelStore.getState().refreshModelsIfStale({ force: true });
}
