/*
 * Answers a search with the current organization's archives that no conversation has been opened
 * from, newest first. The host's list is matched by title alone, and every hit carries a function
 * that opens its archive.
 */
import { hasAll, termsOf } from "#protocol/search/terms.ts";
import { norvane } from "#src/bridge/host.ts";
import { accounts } from "#src/services/accountsPort.ts";
import type { SearchHit } from "#src/shell/searchSources.ts";
import { openExternalArchiveAsConversation } from "./openExternalArchiveAsConversation.ts";
import { externalSourceLabel } from "./sourceLabels.ts";

/** Finds imported conversations that nobody has gone on with: of the others the server knows the conversation. */
export async function findArchives(words: string): Promise<readonly SearchHit[]> {
  const organizationId = accounts().organizationId();
  if (!organizationId) return [];
  const terms = termsOf(words);
  const archives = (await norvane()?.import?.listArchives?.(organizationId)) ?? [];
  // The times are compared as text, so the order holds as long as they share a format that sorts
  // that way.
  return archives
    .filter(({ title, openedSessionIds }) => openedSessionIds.length === 0 && hasAll(title, terms))
    .toSorted((one, other) => other.updatedAt.localeCompare(one.updatedAt))
    .map((archive) => ({
      id: `${archive.source}:${archive.sourceSessionId}`,
      title: archive.title,
      detail: externalSourceLabel(archive.source),
      // Keeps the organization the search ran for, even if another has become current by the time
      // of the press.
      open: () => openExternalArchiveAsConversation(organizationId, archive),
    }));
}
