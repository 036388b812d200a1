import { createAccountRecords } from "#src/services/accountRecords.ts";

/** Keeps what belongs to documents and only this computer has. */
export const { read: readKept, change: changeKept } = createAccountRecords(
  "kivdoc-offline-drafts",
  6,
  { left: "id", pictures: "id", records: "id", waiting: "documentId" },
  { drafts: "left" },
);
