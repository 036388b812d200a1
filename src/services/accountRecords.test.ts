/*
 * Checks, on an in-memory IndexedDB, that a record survives when its kind is renamed.
 */
import "fake-indexeddb/auto";
import { expect, test } from "vitest";
import { createAccountRecords } from "./accountRecords.ts";
import { fillAccountsPort } from "./accountsPort.ts";
import { answerTo } from "./indexedDb.ts";

test("what an earlier version kept is there under its new kind", async () => {
  fillAccountsPort({ userId: () => "ann" });
  const before = createAccountRecords("words", 1, { drafts: "documentId" });
  await before.change("drafts", (drafts) => drafts.put({ documentId: "plan", text: "unsent" }));

  // `before` still holds version 1 open and closes itself on `versionchange`, or this upgrade
  // would stay blocked. The old key, "plan", is copied to `id`.
  const now = createAccountRecords("words", 2, { left: "id" }, { drafts: "left" });
  expect(await now.read("left", (left) => answerTo(left.getAll()))).toEqual([
    { id: "plan", documentId: "plan", text: "unsent" },
  ]);
});
