import { answerTo } from "#src/services/indexedDb.ts";
import { changeKept, readKept } from "./offlineStore.ts";
import type { DocumentDraft } from "./state.ts";

/** What somebody wrote and the server has not stored. */
export interface OfflineDraft extends DocumentDraft {
  /** The id of the window's work on the document: each has its own, and brings it to the server while it is there. */
  id: string;
  documentId: string;
  /** The version from which the draft began; null when it is no whole text, but what was left over of one. */
  baseVersion: number | null;
  /** When the draft was saved, in milliseconds since the epoch. */
  savedAt: number;
}

const KEPT_MS = 7 * 24 * 60 * 60 * 1000;

export async function writeOfflineDraft(draft: Omit<OfflineDraft, "savedAt">): Promise<void> {
  await changeKept("left", (drafts) => drafts.put({ ...draft, savedAt: Date.now() }));
}

export async function deleteOfflineDraft(id: string): Promise<void> {
  await changeKept("left", (drafts) => drafts.delete(id));
}

/**
 * Drops old drafts of documents that take them no more: their author still has some days to read them in the storage
 * settings.
 */
export async function pruneOfflineDrafts(documentIds: readonly string[]): Promise<void> {
  const drafts = await listOfflineDrafts();
  const old = drafts.filter(({ savedAt }) => savedAt < Date.now() - KEPT_MS);
  for (const { id, documentId } of old) if (documentIds.includes(documentId)) await deleteOfflineDraft(id);
}

export const listOfflineDrafts = (): Promise<OfflineDraft[]> =>
  readKept("left", (drafts) => answerTo<OfflineDraft[]>(drafts.getAll()));

export function bytesOf(draft: unknown): number {
  try {
    return new TextEncoder().encode(JSON.stringify(draft)).length;
  } catch {
    return 0;
  }
}
