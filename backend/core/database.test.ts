import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { openDatabase, type Database } from "./database.ts";

let folder: string;
let db: Database;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "norvane-database-"));
  db = openDatabase(join(folder, "test.db"));
});
afterEach(() => {
  db.close();
  rmSync(folder, { recursive: true });
});

const names = () => db.all<{ name: string }>`SELECT name FROM people`.map(({ name }) => name);

it("takes each step of an area once, and a step that fails leaves the data as it was", () => {
  const first = "CREATE TABLE people (name TEXT NOT NULL); INSERT INTO people VALUES ('Ada');";
  db.migrate("people", [first]);
  const broken = "DELETE FROM people; INSERT INTO people VALUES (NULL);";
  expect(() => db.migrate("people", [first, broken])).toThrow();
  expect(names()).toEqual(["Ada"]);

  db.migrate("people", [first, "INSERT INTO people VALUES ('Bob');"]);
  expect(names()).toEqual(["Ada", "Bob"]);
  expect(() => db.migrate("people", [first])).toThrow("newer version");
});

it("undoes a transaction whole, with those inside it", () => {
  db.migrate("people", ["CREATE TABLE people (name TEXT NOT NULL);"]);
  const add = (name: string) => db.run`INSERT INTO people VALUES (${name})`;
  const failing = () =>
    db.transaction(() => {
      db.transaction(() => add("Ada"));
      throw new Error("no room");
    });
  expect(failing).toThrow("no room");
  db.transaction(() => add("Bob"));
  expect(names()).toEqual(["Bob"]);
});
