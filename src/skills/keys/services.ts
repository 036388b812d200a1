import type { VaultEntry } from "#protocol/api/vault.ts";

/** Services whose keys people can choose by name. */
export const KEY_SERVICES = [
  { id: "openai", name: "OpenAI", variable: "OPENAI_API_KEY" },
  { id: "anthropic", name: "Anthropic", variable: "ANTHROPIC_API_KEY" },
  { id: "serper", name: "Serper", variable: "SERPER_API_KEY" },
] as const;

export const envKeyToServiceName = (variable: string | undefined): string | undefined =>
  KEY_SERVICES.find((service) => service.variable === variable)?.id;

export const serviceDisplayName = (serviceId: string): string =>
  KEY_SERVICES.find(({ id }) => id === serviceId)?.name ?? serviceId;

/** A key as one tells it from others: "Work (••••1a2b)". */
export function credentialOptionLabel({ display_name, service_name, masked_data }: VaultEntry): string {
  const [masked] = Object.values(masked_data);
  return [display_name || service_name, masked && `(${masked})`].filter(Boolean).join(" ");
}
