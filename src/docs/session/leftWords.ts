import { DOCUMENT } from "#protocol/api/document.ts";
import { newId } from "#protocol/ids.ts";
import type { DocumentNode } from "#protocol/docs/nodes.ts";
import { documentToPlaintext } from "#protocol/docs/plaintext.ts";
import { documentToMarkdown } from "#protocol/docs/toMarkdown.ts";
import { apiService } from "#src/services/api.ts";
import { createLogger } from "#src/services/log.ts";
import { isWorkUnderWay } from "#src/services/workOfWindows.ts";
import { getDocument, isKivDocVersionConflictError, saveDocumentContent } from "./documentApi.ts";
import { deleteOfflineDraft, listOfflineDrafts, writeOfflineDraft } from "./offlineDrafts.ts";
import type { DocumentDraft } from "./state.ts";

/** Words that can't simply go to where they were written. None is dropped before it lies somewhere else. */

const log = createLogger("KivDoc");

/** Puts it beside the versions of the document, where its author finds it; answers its id. */
export async function keepInHistory(
  documentId: string,
  { pmJson, markdown, plaintext }: DocumentDraft,
  baseVersion: number | null,
): Promise<string> {
  const { id } = await apiService.call(DOCUMENT.CREATE_RECOVERY_DRAFT(documentId), {
    body: {
      base_version: baseVersion,
      content_pm_json: pmJson,
      content_markdown: markdown,
      content_plaintext: plaintext,
    },
  });
  log.info("[KivDoc] recovery draft preserved", { documentId, recoveryDraftId: id, baseVersion });
  return id;
}

/** Blocks that somebody else has deleted, with what was written in them. Until the server answers they wait here. */
export async function keepBlocks(documentId: string, blocks: readonly DocumentNode[]): Promise<void> {
  const pmJson: DocumentNode = { type: "doc", content: [...blocks] };
  const kept = { pmJson, markdown: documentToMarkdown(pmJson), plaintext: documentToPlaintext(pmJson) };
  try {
    await keepInHistory(documentId, kept, null);
  } catch (error) {
    log.warn("they wait on this computer:", error);
    await writeOfflineDraft({ id: newId(), documentId, ...kept, baseVersion: null });
  }
}

/**
 * Brings what earlier windows could not save to the server: into the text if nobody has written since, else into the
 * history. Fails while the server can't be asked, and leaves it here.
 */
export async function sendLeftDraft(documentId: string): Promise<"restored" | "kept" | undefined> {
  let outcome: "restored" | "kept" | undefined;
  for (const draft of await listOfflineDrafts()) {
    const { id, baseVersion } = draft;
    if (draft.documentId !== documentId || (await isWorkUnderWay(id))) continue;
    const isRestored = baseVersion !== null && (await restore(documentId, draft, baseVersion));
    if (!isRestored) await keepInHistory(documentId, draft, baseVersion);
    await deleteOfflineDraft(id);
    outcome = isRestored ? (outcome ?? "restored") : "kept";
  }
  return outcome;
}

async function restore(documentId: string, draft: DocumentDraft, baseVersion: number): Promise<boolean> {
  const { document, content } = await getDocument(documentId);
  if (content?.description_markdown === draft.markdown) return true;
  if (document.latest_version > baseVersion || document.role === "viewer") return false;
  try {
    const { pmJson, markdown, plaintext } = draft;
    await saveDocumentContent(documentId, { baseVersion, pmJson, markdown, plaintext });
    return true;
  } catch (error) {
    if (isKivDocVersionConflictError(error) || (error as { status?: number }).status === 403) return false;
    throw error;
  }
}
