import type { DocumentRecord } from "#protocol/api/document.ts";
import { answerTo } from "#src/services/indexedDb.ts";
import { changeKept, readKept } from "./offlineStore.ts";

/** What a document is called and how it looks, beside the copy of its text: for whoever opens it without a connection. */
export const keepRecord = (document: DocumentRecord): Promise<void> =>
  changeKept("records", (records) => records.put(document));

export const readRecord = (documentId: string): Promise<DocumentRecord | undefined> =>
  readKept("records", (records) => answerTo(records.get(documentId)));

export const forgetRecord = (documentId: string): Promise<void> =>
  changeKept("records", (records) => records.delete(documentId));
