import type { UpdateDocumentRequest } from "#protocol/api/document.ts";
import { answerTo } from "#src/services/indexedDb.ts";
import { createLogger } from "#src/services/log.ts";
import { changeKept, readKept } from "./offlineStore.ts";

/** Title, icon and the like of a document, as somebody has changed them and the server hasn't answered yet. */
interface WaitingFields {
  documentId: string;
  organizationId: string;
  fields: UpdateDocumentRequest;
}

export const listWaitingFields = (): Promise<WaitingFields[]> =>
  readKept("waiting", (records) => answerTo<WaitingFields[]>(records.getAll()));

const log = createLogger("KivDoc");

/**
 * Holds the fields of one document that wait to be saved. They are written down as they change, for whichever window
 * comes next.
 */
export function holdFields(documentId: string, organizationId: () => string) {
  let fields: UpdateDocumentRequest = {};
  const keep = () => {
    const isEmpty = Object.keys(fields).length === 0;
    const left: WaitingFields = { documentId, organizationId: organizationId(), fields };
    changeKept("waiting", (records) => (isEmpty ? records.delete(documentId) : records.put(left))).catch(
      (error: unknown) => log.warn("they wait in this window alone:", error),
    );
  };
  const read = readKept("waiting", (records) => answerTo<WaitingFields | undefined>(records.get(documentId)));
  return {
    /** The fields once they are read: what an earlier window has left is there as well. */
    ready: read.then(
      (left) => {
        fields = { ...left?.fields, ...fields };
      },
      (error: unknown) => log.warn("what an earlier window has left can't be read:", error),
    ),
    fields: () => fields,
    hold(added: UpdateDocumentRequest) {
      fields = { ...fields, ...added };
      keep();
    },
    /** Lets go what is on the server, or was refused. What has been changed again since goes on waiting. */
    letGo(sent: UpdateDocumentRequest) {
      const left = Object.entries(fields).filter(
        ([name, value]) => value !== sent[name as keyof typeof sent],
      );
      if (left.length === Object.keys(fields).length) return;
      fields = Object.fromEntries(left);
      keep();
    },
  };
}
