import { yXmlFragmentToProsemirrorJSON } from "@tiptap/y-tiptap";
import { Doc, applyUpdate } from "yjs";
import { type DocumentNode, SHARED_BODY } from "#protocol/docs/nodes.ts";
import { documentToPlaintext } from "#protocol/docs/plaintext.ts";
import { listUnsentCopies } from "#src/realtime/unsentCopies.ts";
import i18n from "#src/services/i18n.ts";
import { orNothing, unsentWork } from "#src/services/unsentWork.ts";
import { bytesOf, deleteOfflineDraft, listOfflineDrafts } from "./offlineDrafts.ts";

/** What this person wrote in a document and the server lacks, wherever it waits. */
interface UnsentWords {
  documentId: string;
  plaintext: string;
  bytes: number;
  metadata: Record<string, unknown>;
  clear(): Promise<void>;
}

const LABEL_LENGTH = 60;

export const unsentWords = unsentWork(async () =>
  (await list()).map(({ documentId, plaintext, ...work }) => ({
    ...work,
    id: documentId,
    label:
      plaintext.slice(0, LABEL_LENGTH).toWellFormed() ||
      i18n.t("kivdoc:draftOf", "草稿 {{id}}", { id: documentId }),
  })),
);

/** Exports words that were never sent, so that nobody's are stuck here when their document has gone. */
export async function exportUnsentWords() {
  const texts = (await list()).map(({ documentId, plaintext }) => ({ documentId, text: plaintext }));
  return {
    filename: "kivdoc-offline-drafts.json",
    mimeType: "application/json",
    data: JSON.stringify(texts, null, 2),
  };
}

/** Lists what is unsent, without what can't be read now. */
async function list(): Promise<UnsentWords[]> {
  const [drafts, copies] = await Promise.all([orNothing(listDrafts()), orNothing(listCopies())]);
  return [...drafts, ...copies];
}

async function listDrafts(): Promise<UnsentWords[]> {
  return (await listOfflineDrafts()).map((draft) => {
    const { documentId, plaintext, savedAt, baseVersion } = draft;
    const clear = () => deleteOfflineDraft(draft.id);
    return { documentId, plaintext, bytes: bytesOf(draft), metadata: { savedAt, baseVersion }, clear };
  });
}

/** Unsent words of documents that were edited offline. */
const listCopies = async (): Promise<UnsentWords[]> =>
  (await listUnsentCopies("doc")).map(({ id: documentId, copy, ...work }) => {
    const document = new Doc();
    for (const update of copy.updates) applyUpdate(document, update);
    const json = yXmlFragmentToProsemirrorJSON(document.getXmlFragment(SHARED_BODY)) as DocumentNode;
    return { documentId, plaintext: documentToPlaintext(json), ...work };
  });
