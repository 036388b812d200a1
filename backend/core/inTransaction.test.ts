/*
 * Caps an in-memory database at a few pages, so that `inTransaction` fails halfway as on a full
 * disk.
 */
import { DatabaseSync } from "node:sqlite";
import { expect, test } from "vitest";
import { inTransaction } from "./inTransaction.ts";

test("what a full disk has cut short is undone, says why, and works again once there is room", () => {
  const db = new DatabaseSync(":memory:");
  db.exec("CREATE TABLE notes (text TEXT); PRAGMA max_page_count = 4");
  const write = () =>
    inTransaction(db, () => {
      // The short note fits and the 50,000 characters don't, so a count of 0 shows that the first
      // insert was undone too.
      for (const text of ["a note", "long ".repeat(10_000)])
        db.prepare("INSERT INTO notes VALUES (?)").run(text);
    });
  const count = () => db.prepare("SELECT count(*) AS count FROM notes").get()!["count"];
  expect(write).toThrow("database or disk is full");
  expect(count()).toBe(0);
  db.exec("PRAGMA max_page_count = 1000");
  write();
  expect(count()).toBe(2);
});
