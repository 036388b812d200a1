/*
 * Tries the database on real files: migrations, transactions, work after a commit, shrinking and
 * the write-ahead log. Each test gets an empty database in a folder of its own and makes its
 * tables through `migrate`, whose stored step count decides what a later call still runs. Most
 * checks read the rows back, a few the size of the file.
 */
import { copyFileSync, mkdtempSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { PATIENCE_MS } from "../../tests/patience.ts";
import { checkpointAside } from "./checkpoints.ts";
import { openDatabase, type Database } from "./database.ts";
import { inSlices } from "./slices.ts";

let folder: string;
let db: Database;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "norvane-database-"));
  db = openDatabase(join(folder, "test.db"));
});
afterEach(() => {
  // Closes whichever database `db` holds by now, since a test may have put another in its place.
  // The folder goes after it.
  db.close();
  rmSync(folder, { recursive: true });
});

const names = () => db.all<{ name: string }>`SELECT name FROM people`.map(({ name }) => name);

it("takes each step of an area once, and a step that fails leaves the data as it was", () => {
  const first = "CREATE TABLE people (name TEXT NOT NULL); INSERT INTO people VALUES ('Ada');";
  db.migrate("people", [first]);
  // The DELETE succeeds and the NULL is then refused by NOT NULL, so Ada is only still there if
  // the whole step was undone.
  const broken = "DELETE FROM people; INSERT INTO people VALUES (NULL);";
  expect(() => db.migrate("people", [first, broken])).toThrow();
  expect(names()).toEqual(["Ada"]);

  // One step is counted as done, so Ada isn't added twice and only Bob's step runs.
  db.migrate("people", [first, "INSERT INTO people VALUES ('Bob');"]);
  expect(names()).toEqual(["Ada", "Bob"]);
  // Two steps are stored but one is given, which means that the data is ahead of the program.
  expect(() => db.migrate("people", [first])).toThrow("newer version");
});

it("undoes a transaction whole, with those inside it", () => {
  db.migrate("people", ["CREATE TABLE people (name TEXT NOT NULL);"]);
  const add = (name: string) => db.run`INSERT INTO people VALUES (${name})`;
  const failing = () =>
    db.transaction(() => {
      // Joins the outer transaction instead of committing by itself, so the later error takes Ada
      // away too.
      db.transaction(() => add("Ada"));
      throw new Error("no room");
    });
  expect(failing).toThrow("no room");
  // Also shows that the failed transaction was closed: otherwise this one would join it.
  db.transaction(() => add("Bob"));
  expect(names()).toEqual(["Bob"]);
});

it("replaces a table without losing the rows that refer to it, and refuses to leave them alone", () => {
  const team =
    "CREATE TABLE teams (id INTEGER PRIMARY KEY, name TEXT); INSERT INTO teams VALUES (1, 'Crew');";
  const people =
    "CREATE TABLE people (name TEXT, team INTEGER REFERENCES teams(id) ON DELETE CASCADE);" +
    "INSERT INTO people VALUES ('Ada', 1);";
  const replace = (rows: string) =>
    "CREATE TABLE new_teams (id INTEGER PRIMARY KEY, name TEXT NOT NULL);" +
    `INSERT INTO new_teams SELECT id, name FROM teams ${rows};` +
    "DROP TABLE teams; ALTER TABLE new_teams RENAME TO teams;";

  db.migrate("people", [team, people, replace("")]);
  expect(names()).toEqual(["Ada"]);
  // Three steps are done, so the empty third one is skipped and just keeps the place. The fourth
  // copies no team, as 1 > 1 is false, and would leave Ada pointing at nothing.
  expect(() => db.migrate("people", [team, people, "", replace("WHERE id > 1")])).toThrow("lose rows");
  expect(names()).toEqual(["Ada"]);

  // Ada goes by the cascade, which works only if foreign keys were switched on again, even after
  // the failed step.
  db.run`DELETE FROM teams`;
  expect(names()).toEqual([]);
});

it("leaves everything in one file, of which a copy is a backup", () => {
  db.migrate("people", ["CREATE TABLE people (name TEXT NOT NULL); INSERT INTO people VALUES ('Ada');"]);
  expect(names()).toEqual(["Ada"]);
  // Closing brings the log into the file, so copying test.db alone is enough.
  db.close();
  copyFileSync(join(folder, "test.db"), join(folder, "copy.db"));
  db = openDatabase(join(folder, "copy.db"));
  expect(names()).toEqual(["Ada"]);
});

it("does what follows a change once it counts, and never when it was undone", () => {
  db.migrate("people", ["CREATE TABLE people (name TEXT NOT NULL);"]);
  const heard = new Array<string>();
  const add = (name: string) =>
    db.transaction(() => {
      db.query({ text: "INSERT INTO people VALUES (?)", values: [name] });
      db.afterCommit(() => heard.push(`${name} of ${names().length}`));
    });
  // Both wait for the outer commit, so Ada's work already counts two rows. Eve's is dropped with
  // her row, and Dan's runs after his own commit.
  db.transaction(() => ["Ada", "Bob"].forEach(add));
  expect(() =>
    db.transaction(() => {
      add("Eve");
      throw new Error("no room");
    }),
  ).toThrow();
  add("Dan");
  expect(heard).toEqual(["Ada of 2", "Bob of 2", "Dan of 3"]);
});

it.each(["of today", "of before"])(
  "gives the disk back what was deleted, in slices: a file %s",
  async (age) => {
    const path = join(folder, "large.db");
    if (age === "of before") {
      // A file with a table in it but without incremental vacuum, which `openDatabase` has to
      // write anew before it can shrink.
      const old = new DatabaseSync(path);
      old.exec("PRAGMA journal_mode = WAL; CREATE TABLE first (x)");
      old.close();
    }
    const large = openDatabase(path);
    large.migrate("people", ["CREATE TABLE people (name TEXT NOT NULL);"]);
    large.transaction(() => {
      for (let i = 0; i < 20; i++) large.run`INSERT INTO people VALUES (${"x".repeat(1_000_000)})`;
    });
    large.run`DELETE FROM people`;
    await inSlices(large.shrink());
    large.close();
    // About 20 MB were written. The 2000 pages that `shrink` leaves take some 8 MB at SQLite's
    // usual 4096 bytes, hence a limit above that.
    expect(statSync(path).size).toBeLessThan(10_000_000);
  },
);

it("lets a thread bring the log into the file, and long work wait for it while people write on", async () => {
  const end = checkpointAside(db);
  db.migrate("people", ["CREATE TABLE people (name TEXT NOT NULL);"]);
  const add = (name: string) => db.run`INSERT INTO people VALUES (${name})`;
  // Writes small rows whenever the long work lets the timer run.
  const typing = setInterval(() => add("a word"), 1);
  await inSlices(
    (function* () {
      // more than the log may hold
      for (let i = 0; i < 80; i++) yield add("x".repeat(1_000_000));
    })(),
  );
  clearInterval(typing);
  // The log is a file of its own, so this one grows past 50 MB only when the log is brought into
  // it.
  await vi.waitFor(() => expect(statSync(db.path).size).toBeGreaterThan(50_000_000), PATIENCE_MS);
  await end();
  // Leaves out the typed "a word" rows, whose number depends on timing.
  expect(names().filter((name) => name.length > 10)).toHaveLength(80);
});

it("names a damaged file and the way out", () => {
  const path = join(folder, "damaged.db");
  writeFileSync(path, "no database".repeat(1000));
  expect(() => openDatabase(path)).toThrow(/damaged\.db .*NORVANE_DATA_DIR/);
});
