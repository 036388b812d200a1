import { yXmlFragmentToProsemirrorJSON } from "@tiptap/y-tiptap";
import { Doc, applyUpdate } from "yjs";
import { type DocumentNode, SHARED_BODY } from "#protocol/docs/nodes.ts";
import { documentToPlaintext } from "#protocol/docs/plaintext.ts";
import { dropCopy, listCopiedDocuments, readCopyOf } from "#src/realtime/collabCopies.ts";
import { holdsUnsentEdits } from "#src/realtime/collabDocument.ts";
import { accounts } from "#src/services/accountsPort.ts";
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
    label: plaintext.slice(0, LABEL_LENGTH).toWellFormed() || `草稿 ${documentId}`,
  })),
);

/** So that nobody's words are stuck here when their document has gone. */
export async function exportUnsentWords() {
  const texts = (await list()).map(({ documentId, plaintext }) => ({ documentId, text: plaintext }));
  return {
    filename: "kivdoc-offline-drafts.json",
    mimeType: "application/json",
    data: JSON.stringify(texts, null, 2),
  };
}

/** Nothing that can't be read now. */
async function list(): Promise<UnsentWords[]> {
  const [drafts, copies] = await Promise.all([orNothing(listDrafts()), orNothing(listCopies())]);
  return [...drafts, ...copies];
}

async function listDrafts(): Promise<UnsentWords[]> {
  return (await listOfflineDrafts()).map((draft) => {
    const { documentId, plaintext, savedAt, baseVersion } = draft;
    const clear = () => deleteOfflineDraft(documentId);
    return { documentId, plaintext, bytes: bytesOf(draft), metadata: { savedAt, baseVersion }, clear };
  });
}

/** Of documents that were edited offline. */
async function listCopies(): Promise<UnsentWords[]> {
  const userId = accounts().userId();
  if (!userId) return [];
  const found: UnsentWords[] = [];
  for (const documentName of await listCopiedDocuments(userId)) {
    const documentId = /^org\/[^/]+\/doc\/([^/]+)$/.exec(documentName)?.[1];
    const copy = documentId && (await readCopyOf(documentName, userId));
    if (!documentId || !copy || !holdsUnsentEdits(copy)) continue;
    const document = new Doc();
    for (const update of copy.updates) applyUpdate(document, update);
    const json = yXmlFragmentToProsemirrorJSON(document.getXmlFragment(SHARED_BODY)) as DocumentNode;
    found.push({
      documentId,
      plaintext: documentToPlaintext(json),
      bytes: copy.updates.reduce((sum, { length }) => sum + length, 0),
      metadata: {},
      clear: () => dropCopy(documentName, userId),
    });
  }
  return found;
}
