/*
 * Runs createReaders against a real thread and real files. Each test gets a temporary folder with
 * a small database and a module of jobs, which the thread imports by its URL; the jobs answer
 * bytes, and `ask` turns them into text. Afterwards the readers close first, so that the thread
 * has ended before its files are removed.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { openDatabase, type Database } from "./database.ts";
import { createReaders, type Readers } from "./reader.ts";

let folder: string;
let db: Database;
let readers: Readers;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "norvane-reader-"));
  // The reader looks for exactly this file name in its folder.
  db = openDatabase(join(folder, "norvane.db"));
  db.migrate("people", ["CREATE TABLE people (name TEXT NOT NULL); INSERT INTO people VALUES ('Ada');"]);
  readers = createReaders(folder);
  const jobs = join(folder, "jobs.mjs");
  // Attached with mode=ro, the database refuses the job "write". The table `seen` lies in a file,
  // so it outlives the thread, which "dieOnce" relies on.
  writeFileSync(
    jobs,
    `import { DatabaseSync } from "node:sqlite";
     export default ({ database, folder }) => {
       const own = new DatabaseSync(folder + "/search.db");
       own.exec("ATTACH 'file:" + database + "?mode=ro' AS main_file; CREATE TABLE IF NOT EXISTS seen (name)");
       let asked = 0;
       return {
         names: () => new TextEncoder().encode(JSON.stringify(
           own.prepare("SELECT name FROM main_file.people ORDER BY name").all().map(({ name }) => name))),
         write: () => void own.exec("DELETE FROM main_file.people"),
         keep: (name) => void own.prepare("INSERT INTO seen VALUES (?)").run(name),
         kept: () => new TextEncoder().encode(own.prepare("SELECT group_concat(name) AS all_names FROM seen").get().all_names),
         die: () => process.exit(1),
         dieOnce: () => { if (own.prepare("SELECT count(*) AS n FROM seen").get().n === 0) {
           own.exec("INSERT INTO seen VALUES ('death')"); process.exit(1); } },
       };
     };`,
  );
  readers("search").serve(pathToFileURL(jobs).href);
});
afterEach(async () => {
  await readers.close();
  db.close();
  rmSync(folder, { recursive: true });
});

const ask = async (job: string, input?: unknown) =>
  new TextDecoder().decode(await readers("search").ask(job, input));

it("reads what has just been written, keeps a file of its own, and can't change the database", async () => {
  expect(await ask("names")).toBe('["Ada"]');
  db.run`INSERT INTO people VALUES ('Bob')`;
  expect(await ask("names")).toBe('["Ada","Bob"]');
  await expect(ask("write")).rejects.toThrow("readonly");
  // Both are posted without waiting in between; the thread still does them in order, hence "a,b".
  await Promise.all([ask("keep", "a"), ask("keep", "b")]);
  expect(await ask("kept")).toBe("a,b");
  await expect(ask("unknown")).rejects.toThrow("unknown");
});

it("starts again when the thread dies, and asks once more what it was asked", async () => {
  vi.spyOn(console, "error").mockImplementation(() => undefined);
  // "names" is still waiting when the thread exits. Both are asked again in a new one, where
  // "dieOnce" finds its row and returns.
  const [, names] = await Promise.all([ask("dieOnce"), ask("names")]);
  expect(names).toBe('["Ada"]');
  // This job ends the second thread too, and a second try is the last.
  await expect(ask("die")).rejects.toThrow("has ended");
  expect(await ask("names")).toBe('["Ada"]');
});
