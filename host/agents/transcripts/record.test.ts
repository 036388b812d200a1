/*
 * Checks that a record neither forgets a change the backend lacks nor keeps one it has taken, both
 * in memory and when the file is opened again. Receipts and whole new states of the conversation
 * arrive while newer changes wait.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import type { StoredMessage } from "#protocol/agent/messages.ts";
import { openRecord } from "./record.ts";

const SESSION = { userId: "ada", organizationId: "o", sessionId: "s" };
const message = (id: string, content = id): StoredMessage => ({
  id,
  role: "user",
  created_at: "2026-01-01T00:00:00.000Z",
  content,
});

let folder: string;
beforeEach(() => void (folder = mkdtempSync(join(tmpdir(), "norvane-record-"))));
afterEach(() => rmSync(folder, { recursive: true }));

const open = () => openRecord(folder, SESSION);
type Record = Awaited<ReturnType<typeof open>>;
const unsent = (record: Record) => record.unsent().map(([id]) => id);
const texts = (record: Record) => record.messages().map(({ content }) => content);

it("a receipt for the old text leaves the new one to be sent, also after a restart", async () => {
  const record = await open();
  await record.put(message("a", "draft"));
  // The object is what identifies a change. The next `put` stores another one under the same id,
  // so this receipt no longer fits and is written with an empty id.
  const [[id, draft]] = record.unsent() as [[string, object]];
  await record.put(message("a", "whole"));
  await record.noteSent(id, draft, 1);
  expect(unsent(record)).toEqual(["a"]);
  expect(unsent(await open())).toEqual(["a"]);
  const [[, whole]] = record.unsent() as [[string, object]];
  await record.noteSent(id, whole, 2);
  expect(unsent(await open())).toEqual([]);
});

it("what the backend lacks stays when the conversation is read anew, also after a restart", async () => {
  const record = await open();
  for (const id of ["a", "b", "c"]) await record.put(message(id));
  for (const [id, change] of record.unsent()) await record.noteSent(id, change, 3);
  await record.put(message("b", "b, rewritten here"));
  await record.remove("c");
  await record.put(message("d"));
  // `b` keeps its place with the text from here, `c` stays removed, and `d`, unknown to the
  // backend, goes to the end.
  await record.replace([message("a", "a, rewritten elsewhere"), message("b"), message("c")], 4);
  for (const each of [record, await open()]) {
    expect(texts(each)).toEqual(["a, rewritten elsewhere", "b, rewritten here", "d"]);
    // The open record still has b, c, d; the file read anew gives b, d, c, as removals are written
    // last.
    expect(unsent(each).toSorted()).toEqual(["b", "c", "d"]);
    expect(each.revision()).toBe(4);
  }
});
