/*
 * Checks the rules of the tree that need no browser: which rows show, where the selection goes,
 * what may move where, which names are allowed and how errors read. Small made-up listings stand
 * in for a disk, and rows are turned into short strings so that a whole tree compares as one
 * array.
 */
import { expect, test } from "vitest";
import { describeFolderActionError } from "./entryActions.ts";
import { nameError } from "./nameErrors.ts";
import { stemLength } from "#src/services/paths.ts";
import {
  canMoveInto,
  type Creation,
  findByLetters,
  folderForNew,
  type Listing,
  movedPath,
  neighbourOf,
  parentOf,
  type TreeRow,
  visibleRows,
} from "./treeRows.ts";
import { staleFolders } from "./useFolderTree.ts";

/**
 * A slash at the end marks a folder and is cut from its path: "/r/a/" becomes path /r/a with the
 * name a. findLast(Boolean) skips the empty piece that this slash leaves when splitting.
 */
const folder = (...names: string[]): Listing => ({
  entries: names.map((path) => ({
    path: path.replace(/\/$/, ""),
    name: path.split("/").findLast(Boolean)!,
    isDirectory: path.endsWith("/"),
  })),
});

/**
 * /r/a/deep has no listing on purpose, so opening it shows it as loading. /r/b has an error and an
 * entry at once, so both the note and the old entry must appear.
 */
const listings = new Map([
  ["/r", folder("/r/a/", "/r/b/", "/r/c.md")],
  ["/r/a", folder("/r/a/deep/", "/r/a/1.ts")],
  ["/r/b", { ...folder("/r/b/old"), error: "EACCES" }],
]);

const outline = (expanded: string[], creation?: Creation) =>
  visibleRows({ rootPath: "/r", listings, expanded: new Set(expanded) }, creation).map(draw);

/**
 * One dot stands for each level; an open folder ends in a slash, or in "…" while its listing is
 * awaited.
 */
function draw(row: TreeRow): string {
  const indent = ".".repeat(row.depth);
  if (row.type === "new-input") return `${indent}new ${row.mode}`;
  if (row.type === "note") return `${indent}${row.note}`;
  return `${indent}${row.entry.name}${row.isExpanded ? (row.isLoading ? "…" : "/") : ""}`;
}

test.each([
  [[], undefined, ["a", "b", "c.md"]],
  // one that is open in a closed folder doesn't show
  [["/r/a/deep", "/r/b"], undefined, ["a", "b/", ".unreadable", ".old", "c.md"]],
  [["/r/a", "/r/a/deep"], undefined, ["a/", ".deep…", ".1.ts", "b", "c.md"]],
  [["/r/a"], { mode: "file", directory: "/r/a" }, ["a/", ".new file", ".deep", ".1.ts", "b", "c.md"]],
] as const)("with %j open, a tree shows its rows (%j)", (expanded, creation, rows) => {
  // The copy turns the readonly tuple from the table into the plain array that outline takes.
  expect(outline([...expanded], creation)).toEqual(rows);
});

test("after a deletion the keyboard goes on beside it", () => {
  const rows = visibleRows({ rootPath: "/r", listings, expanded: new Set(["/r/a"]) });
  // Without /r/a its children go too, so the next row left is /r/b. Nothing follows /r/c.md, so
  // there the choice falls back to the row before.
  expect(["/r/a", "/r/a/1.ts", "/r/c.md"].map((path) => neighbourOf(rows, path))).toEqual([
    "/r/b",
    "/r/b",
    "/r/b",
  ]);
  expect(neighbourOf([], "/r/a")).toBeNull();
});

test("typed letters lead to the file that begins with them, one letter to the next such file", () => {
  const names = ["package.json", "price.js", "README.md", "price.test.js"];
  const rows = visibleRows({
    rootPath: "/r",
    listings: new Map([["/r", folder(...names.map((name) => `/r/${name}`))]]),
    expanded: new Set(),
  });
  const found = (at: number, letters: string) => findByLetters(rows, at, letters)?.entry.name;
  // The number is the chosen index. One letter moves on from there, so p at 1 finds price.test.js
  // at 3, while "pri" may stay on price.js. A repeated "pp" counts as one p and wraps round to the
  // start.
  expect([found(-1, "p"), found(0, "pr"), found(1, "pri"), found(1, "p"), found(3, "pp")]).toEqual([
    "package.json",
    "price.js",
    "price.js",
    "price.test.js",
    "package.json",
  ]);
  // Capitals make no difference, and letters that fit nothing give undefined.
  expect([found(0, "r"), found(0, "x")]).toEqual(["README.md", undefined]);
});

test("something new goes into the chosen folder, or beside the chosen file", () => {
  const tree = { rootPath: "/r", listings, expanded: new Set<string>() };
  // The last path is in no listing, so the root has to serve.
  const chosen = [null, "/r/a", "/r/a/1.ts", "/r/c.md", "/r/gone"];
  expect(chosen.map((path) => folderForNew(tree, path))).toEqual(["/r", "/r/a", "/r/a", "/r", "/r"]);
});

test("nothing moves into itself, nor to where it lies", () => {
  const asked = [
    ["/r/a", "/r/b"],
    ["/r/a", "/r/a"],
    ["/r/a", "/r/a/deep"],
    ["/r/a", "/r"],
    ["/r/a", "/r/ab"],
    ["C:/a", "C:/"],
  ] as const;
  // /r/ab begins with the same letters as /r/a but doesn't lie in it; comparing bare prefixes
  // would wrongly refuse that move.
  expect(asked.map(([path, directory]) => canMoveInto(path, directory))).toEqual([
    true,
    false,
    false,
    false,
    true,
    false,
  ]);
  expect(["/r/a/1", "/r/a", "/r/ab"].map((path) => movedPath(path, "/r/a", "/r/z"))).toEqual([
    "/r/z/1",
    "/r/z",
    "/r/ab",
  ]);
  // The parent at the top keeps its slash: "C:/", not "C:".
  expect(["/a", "C:/a", "/r/a"].map(parentOf)).toEqual(["/", "C:/", "/r"]);
});

test("only what comes, goes or gets another name is read again", () => {
  const change = (eventType: "rename" | "change", fullPath?: string) => ({
    eventType,
    isGlobal: false,
    fullPath,
  });
  // Changed contents leave a listing as it was, so /r/a isn't read again.
  expect(staleFolders([change("change", "/r/a/1"), change("rename", "/r/b/2")])).toEqual(new Set(["/r/b"]));
  // An event without a path can't be tied to a folder, so the answer is undefined, not a partial
  // set.
  expect(staleFolders([change("rename", "/r/b/2"), change("change")])).toBeUndefined();
});

test.each([
  ["", "/r", "required"],
  ["a/b", "/r", "invalid"],
  ["..", "/r", "invalid"],
  ["two\nlines", "/r", "invalid"],
  ["what?", "/r", undefined],
  ["what?", "C:/r", "invalid"],
  ["con.txt", "C:/r", "invalid"],
  ["known", "/r", "taken"],
  [".env", "/r", undefined],
])("the name %j in %s is %s", (name, directory, error) => {
  // The form of the directory decides about "what?": allowed below /r, refused below C:/r.
  expect(nameError(name, directory, ["known"])).toBe(error);
});

test("a new name keeps the ending", () => {
  // Cuts out what the name field would select.
  const chosen = (name: string, isDirectory = false) => name.slice(0, stemLength(name, isDirectory));
  expect([chosen("archive.tar.gz"), chosen(".env"), chosen("a.b", true), chosen("notes")]).toEqual([
    "archive.tar",
    ".env",
    "a.b",
    "notes",
  ]);
});

test.each([
  [{ success: false, error: "EACCES: denied" }, "no right", "neutral"],
  [{ error: "refused", code: "FS_PERMISSION_DENIED" }, "no right", "neutral"],
  [new Error("Operation not permitted"), "no right", "neutral"],
  [new Error("This path is outside your workspace"), "outside", "neutral"],
  [
    { error: "ENOSPC: no space left on device", code: "DISK_FULL" },
    "磁盘已满，请腾出空间后重试",
    "destructive",
  ],
  [{ error: "The drive is away", code: "EIO" }, "The drive is away", "destructive"],
  [undefined, "outside", "destructive"],
])("%j reads %j", (error, message, tone) => {
  // Arguments two and three are the texts for a path outside and for a missing right. The former
  // also serves when there is no error to read, but then in the destructive tone.
  expect(describeFolderActionError(error, "outside", "no right")).toEqual({ message, tone });
});
