import { DOCUMENT } from "#protocol/api/document.ts";
import type { DocumentNode } from "#protocol/docs/nodes.ts";
import { documentToPlaintext } from "#protocol/docs/plaintext.ts";
import { documentToMarkdown } from "#protocol/docs/toMarkdown.ts";
import { apiService } from "#src/services/api.ts";
import { createLogger } from "#src/services/log.ts";
import { getDocument, isKivDocVersionConflictError, saveDocumentContent } from "./documentApi.ts";
import { deleteOfflineDraft, readOfflineDraft, writeOfflineDraft } from "./offlineDrafts.ts";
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
  const kept = draftFrom(blocks);
  try {
    await keepInHistory(documentId, kept, null);
  } catch (error) {
    log.warn("they wait on this computer:", error);
    const waiting = (await readOfflineDraft(documentId))?.pmJson.content ?? [];
    await writeOfflineDraft({ documentId, ...draftFrom([...waiting, ...blocks]), baseVersion: null });
  }
}

function draftFrom(content: readonly DocumentNode[]): DocumentDraft {
  const pmJson: DocumentNode = { type: "doc", content: [...content] };
  return { pmJson, markdown: documentToMarkdown(pmJson), plaintext: documentToPlaintext(pmJson) };
}

/**
 * Brings what an earlier window could not save to the server: into the text if nobody has written since, else into the
 * history. Fails while the server can't be asked, and leaves it here.
 */
export async function sendLeftDraft(documentId: string): Promise<"restored" | "kept" | undefined> {
  const draft = await readOfflineDraft(documentId);
  if (!draft) return undefined;
  const { baseVersion } = draft;
  const isRestored = baseVersion !== null && (await restore(documentId, draft, baseVersion));
  if (!isRestored) await keepInHistory(documentId, draft, baseVersion);
  await deleteOfflineDraft(documentId);
  return isRestored ? "restored" : "kept";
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
