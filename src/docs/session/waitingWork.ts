import type { UpdateDocumentRequest } from "#protocol/api/document.ts";
import { answerTo } from "#src/services/indexedDb.ts";
import { createLogger } from "#src/services/log.ts";
import { changeKept, readKept } from "./offlineStore.ts";

/** A document of which this computer has something to bring to the server, also when nobody opens it again. */
interface WaitingDocument {
  documentId: string;
  organizationId: string;
  /** Its copy on this computer holds words that the server lacks. */
  hasWords: boolean;
  /** Title, icon and the like. */
  fields: UpdateDocumentRequest;
}

export const listWaitingDocuments = (): Promise<WaitingDocument[]> =>
  readKept("waiting", (records) => answerTo<WaitingDocument[]>(records.getAll()));

const log = createLogger("KivDoc");

/** What waits of one document. It is written down as it changes, for whichever window comes next. */
export function followWaitingWork(documentId: string, organizationId: () => string) {
  let [hasWords, fields]: [boolean, UpdateDocumentRequest] = [false, {}];
  const keep = () => {
    const isEmpty = !hasWords && Object.keys(fields).length === 0;
    const left: WaitingDocument = { documentId, organizationId: organizationId(), hasWords, fields };
    changeKept("waiting", (records) => (isEmpty ? records.delete(documentId) : records.put(left))).catch(
      (error: unknown) => log.warn("it waits in this window alone:", error),
    );
  };
  const read = readKept("waiting", (records) =>
    answerTo<WaitingDocument | undefined>(records.get(documentId)),
  );
  return {
    /** What an earlier window has left is there as well. */
    ready: read.then(
      (left) => {
        hasWords ||= left?.hasWords ?? false;
        fields = { ...left?.fields, ...fields };
      },
      () => undefined,
    ),
    fields: () => fields,
    noteWords(next: boolean) {
      if (next === hasWords) return;
      hasWords = next;
      keep();
    },
    hold(added: UpdateDocumentRequest) {
      fields = { ...fields, ...added };
      keep();
    },
    /** They are on the server, or later ones are on their way. */
    letGo(names: readonly string[]) {
      if (!names.some((name) => name in fields)) return;
      fields = Object.fromEntries(Object.entries(fields).filter(([name]) => !names.includes(name)));
      keep();
    },
  };
}
