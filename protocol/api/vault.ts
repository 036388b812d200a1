import { get, post, remove } from "./path.ts";

/**
 * Keys and passwords of a person, by which their agents' skills and connectors reach other services. They lie
 * encrypted; pages see masks, and the host alone reads them.
 */
export const VAULT = {
  LIST: get<VaultEntry[], { category?: string }>`/credential-vault/list`,
  ADD: post<VaultEntry, AddVaultEntryRequest>`/credential-vault`,
  DELETE: (entryId: string) => remove`/credential-vault/${entryId}`,
  /** The values of an entry, for the host's own requests alone. */
  READ: (entryId: string) => get<{ values: Record<string, string> }>`/credential-vault/${entryId}/values`,
} as const;

export interface VaultEntry {
  id: string;
  /** "api_key" for those that the person manages; others belong to what keeps its secrets here. */
  category: string;
  display_name: string;
  service_name: string;
  /** As much of each value as it takes to know one's keys apart. */
  masked_data: Record<string, string>;
  created_at: string;
}

export interface AddVaultEntryRequest {
  category: string;
  display_name: string;
  service_name: string;
  values: Record<string, string>;
  /** The entry whose place the new one takes, with its id. */
  id?: string;
}
