/*
 * Checks how an agent's steps are merged into one change for each file, how git's output becomes
 * the files of a commit, and how the search goes through changed lines. The git bridge is a plain
 * object put on window.Norvane, so no git runs. The search tests carry their texts in the change
 * itself and share one abort controller, which is renewed before each test.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { mergeAgentFileOps, parseNameStatus, readCommitChanges, type ShownChange } from "./changedFiles.ts";
import { searchChangedLines } from "./search.ts";

const step = (path: string, before: string | null, after: string | null, isHeld = true) => ({
  path: `/r/${path}`,
  before,
  after,
  isHeld,
});

test("an agent's steps make one change for each file, unless somebody wrote between them", () => {
  // The second step of "shared" starts from "c" although the first ended with "b", so the chain is
  // broken and its lines are lost. "made and removed" begins and ends with null and drops out. The
  // receipt is both moved and binary; the move is looked at first. The result keeps the order in
  // which the paths first appear.
  const changes = mergeAgentFileOps("/r", [
    step("new", null, "1"),
    step("shared", "a", "b"),
    step("new", "1", "2"),
    step("shared", "c", "d"),
    step("made and removed", null, "x"),
    step("made and removed", "x", null),
    step("gone", "x", null),
    step("large", null, null, false),
    { ...step("picture.png", "", ""), isBinary: true },
    { ...step("2027/receipt.pdf", null, ""), isBinary: true, from: "/r/receipt.pdf" },
  ]);
  expect(
    changes.map(({ path, status, texts, withoutLines }) => [path, status, texts ?? withoutLines]),
  ).toEqual([
    ["new", "A", { leftText: "", rightText: "2" }],
    ["shared", "M", "lost"],
    ["gone", "D", { leftText: "x", rightText: "" }],
    ["large", "A", "lost"],
    ["picture.png", "M", "binary"],
    ["2027/receipt.pdf", "R", "moved"],
  ]);
});

test("the files of a commit have their letters, lines and old names", async () => {
  // The break at the end leaves a fourth, empty piece, which is filtered out before the lines are
  // read.
  expect(parseNameStatus('M\ta b\nR086\told\tsrc/new\n"A"\n')).toHaveLength(3);
  // One fake answers both reads and tells them apart by the form asked for. It names src/new
  // first, so the expected order below also proves the sorting.
  const rawDiff = vi.fn(async (_: string, args: readonly string[]) => ({
    success: true as const,
    diff: args.includes("--numstat") ? "2\t1\told => src/new\n1\t0\ta b\n" : "R086\told\tsrc/new\nA\ta b\n",
  }));
  window.Norvane = { git: { rawDiff } };
  // The length matters: 40 characters choose the shorter of the two ids that stand in for a
  // missing base.
  const hash = "f".repeat(40);
  expect(await readCommitChanges("/r", hash, null, "commit")).toEqual([
    {
      path: "a b",
      status: "A",
      added: 1,
      deleted: 0,
      diffMode: "commit",
      commitHash: hash,
      contentRevision: 1,
    },
    {
      path: "src/new",
      status: "R",
      from: "old",
      added: 2,
      deleted: 1,
      diffMode: "commit",
      commitHash: hash,
      contentRevision: 1,
    },
  ]);
  // nothing came before the first commit
  expect(rawDiff.mock.calls[0]![1]).toEqual([
    "4b825dc642cb6eb9a060e54bf8d69288fbee4904",
    hash,
    "--name-status",
  ]);
});

const changed = (path: string, leftText: string, rightText: string): ShownChange => ({
  path,
  status: "M",
  added: 0,
  deleted: 0,
  texts: { leftText, rightText },
  contentRevision: 1,
});

/**
 * The search helper reads this variable when it is called, so each test gets its own signal; an
 * aborted controller can't be used again.
 */
let controller: AbortController;
beforeEach(() => {
  controller = new AbortController();
  vi.spyOn(console, "warn").mockImplementation(() => undefined);
});

const search = (query: string, files: ShownChange[], onProgress = vi.fn()) =>
  searchChangedLines({ rootPath: "/r", files, query, signal: controller.signal, onProgress });

test("words are found in all changed lines, in the order of the files", async () => {
  window.Norvane = {};
  // Only "a" and "b" have changed lines to index. "same" has equal texts and "unread" no content
  // mark, which makes two skipped files. "broken" has no texts and finds no git on the empty
  // bridge, so it is the one error.
  const files = [
    changed("a", "Foo\nsame foo\n", "bar\nsame foo\n"),
    changed("same", "foo", "foo"),
    { ...changed("unread", "", "foo"), contentRevision: undefined },
    { path: "broken", status: "M", added: 0, deleted: 0, contentRevision: 1 },
    changed("b", "", "x\nFOOD\n"),
  ];
  const result = await search(" foo ", files);
  expect(result).toMatchObject({
    status: "ready",
    indexedFileCount: 2,
    skippedFileCount: 2,
    errorFileCount: 1,
  });
  // The unchanged line "same foo" is no hit, while "FOOD" is: case doesn't count, part of a word
  // is enough, and the spaces around the query are cut off.
  expect(result.hits.map(({ path, kind, text }) => [path, kind, text])).toEqual([
    ["a", "remove", "Foo"],
    ["b", "add", "FOOD"],
  ]);
  expect((await search(" ", files)).status).toBe("empty-query");
  // Aborting at the first progress report makes the search resolve with what it has, one file, and
  // not reject.
  const givenUp = search(
    "foo",
    files,
    vi.fn(() => controller.abort()),
  );
  expect(await givenUp).toMatchObject({ status: "indexing", indexedFileCount: 1 });
});
