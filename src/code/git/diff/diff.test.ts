/*
 * Checks the line diff, the parsing of mode changes, and the loading of a file's two sides with
 * and without the cache. The host is replaced by mocks on window.Norvane that are set anew before
 * each test. Their default answers name the source and path that were read, so an expected text
 * such as "index of new" proves which call was made.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { computeLineDiff } from "./lineDiff.ts";
import {
  type DiffMode,
  lineDiffOf,
  loadDiffSides,
  loadDiffSidesCached,
  parseModeChange,
} from "./diffSides.ts";

const lines = (from: number, to: number) =>
  Array.from({ length: to - from + 1 }, (_, at) => `line ${from + at}\n`).join("");

test("a change shows with the lines around it, and with how many lie between", () => {
  const before = lines(1, 40);
  const after = before.replace("line 5\n", "line five\n").replace("line 30\n", "");
  const { rows, insertions, deletions } = computeLineDiff(before, after);
  expect([insertions, deletions]).toEqual([1, 2]);
  expect(rows.map(({ id }) => id)).toEqual([
    "h0-r0-ctx2",
    "h0-r1-ctx3",
    "h0-r2-ctx4",
    "h0-r3-old5",
    "h0-r4-new5",
    "h0-r5-ctx6",
    "h0-r6-ctx7",
    "h0-r7-ctx8",
    "gap-1-27-27",
    "h1-r0-ctx27",
    "h1-r1-ctx28",
    "h1-r2-ctx29",
    "h1-r3-old30",
    "h1-r4-ctx30",
    "h1-r5-ctx31",
    "h1-r6-ctx32",
  ]);
  expect(rows[8]!.skippedLines).toBe(18);
});

test("line ends alone are no change, and a missing one at the end is no line", () => {
  expect(computeLineDiff("a\r\nb", "a\nb").hasChanges).toBe(false);
  expect(computeLineDiff("", "a\nb").rows.map(({ kind, newLine }) => [kind, newLine])).toEqual([
    ["add", 1],
    ["add", 2],
  ]);
});

test.each([
  ["old mode 100644\nnew mode 100755\n", ["100644", "100755"]],
  [" mode change 100644 => 100755 x\n", ["100644", "100755"]],
  ["new file mode 100644\n", [null, "100644"]],
  ["deleted file mode 100644\n", ["100644", null]],
  ["@@ -1 +1 @@\n-old mode 1\n", undefined],
])("%j changes the file's rights: %o", (words, modes) => {
  // A null mode stands for the side on which the file doesn't exist. The last case is a removed
  // line of content that merely reads like a mode header, so it must give undefined.
  expect(parseModeChange(words)).toEqual(modes && { oldMode: modes[0], newMode: modes[1] });
});

const git = {
  getFileAtHead: vi.fn(),
  getFileAtStaged: vi.fn(),
  getFileAtCommit: vi.fn(),
  rawDiff: vi.fn(),
};
const readText = vi.fn();
const found = (content: string) => ({ success: true, content });

// mockReset also drops answers that a test has set, so none leaks into the next test.
beforeEach(() => {
  git.getFileAtHead.mockReset().mockImplementation(async (_, path) => found(`head of ${path}`));
  git.getFileAtStaged.mockReset().mockImplementation(async (_, path) => found(`index of ${path}`));
  git.getFileAtCommit
    .mockReset()
    .mockImplementation(async (_, { filePath, commitHash, parent }) =>
      found(`${filePath} at ${commitHash}${parent ? "^" : ""}`),
    );
  git.rawDiff.mockReset().mockResolvedValue({ success: true, diff: "" });
  readText.mockReset().mockImplementation(async (path) => ({ success: true, text: `file ${path}` }));
  window.Norvane = { git, fileSystem: { readText } };
});

const load = (diffMode: DiffMode) =>
  loadDiffSides({
    rootPath: "/r",
    filePath: "/r/new",
    formerPath: "old",
    diffMode,
    commitHash: "2",
    baseCommitHash: "1",
  });

// The left side uses the former name, except in mode unstaged: the index already holds the file
// under its new name.
test.each([
  ["head", "head of old", "file /r/new"],
  ["staged", "head of old", "index of new"],
  ["unstaged", "index of new", "file /r/new"],
  ["commit", "old at 2^", "new at 2"],
  ["branch", "old at 1", "new at 2"],
] as const)("a renamed file in mode %s", async (mode, left, right) => {
  expect(await load(mode)).toEqual({ left, right });
});

test("only a file that isn't there is empty: what can't be read says so", async () => {
  // ENOENT means an empty side, while other codes must reject; otherwise an unreadable file would
  // look like a deleted one.
  readText.mockResolvedValue({ success: false, code: "ENOENT", error: "" });
  expect((await load("head")).right).toBe("");
  readText.mockResolvedValue({ success: false, code: "TOO_LARGE", error: "" });
  await expect(load("head")).rejects.toThrow("文件太大，无法比较");
  readText.mockResolvedValue({ success: false, code: "EACCES", error: "not yours" });
  await expect(load("head")).rejects.toThrow("not yours");
  git.getFileAtStaged.mockResolvedValue({ success: false, error: "no index" });
  await expect(load("staged")).rejects.toThrow("no index");
});

test("no text is compared with none, and a repository within this one by its commits", async () => {
  // Binary content gives no rows, yet still counts as changed.
  git.getFileAtHead.mockResolvedValue({ success: true, content: "", isBinary: true });
  const sides = await load("head");
  expect(await lineDiffOf(sides, "x")).toMatchObject({ rows: [], hasChanges: true });
  git.rawDiff.mockResolvedValue({
    success: true,
    diff: "index 1..2 160000\n@@ -1 +1 @@\n-Subproject commit 1\n+Subproject commit 2\n",
  });
  // Even with a failed read of HEAD, the raw diff supplies both commits of the submodule.
  git.getFileAtHead.mockResolvedValue({ success: false, error: "bad file" });
  expect(await load("head")).toEqual({ left: "Subproject commit 1", right: "Subproject commit 2" });
  git.getFileAtHead.mockResolvedValue({ success: true, content: "", isMissing: true });
  // A submodule is a directory on disk, so reading it as text fails with EISDIR; the raw diff has
  // to answer instead.
  readText.mockResolvedValue({ success: false, code: "EISDIR", error: "" });
  git.rawDiff.mockResolvedValue({
    success: true,
    diff: "new file mode 160000\n@@ -0,0 +1 @@\n+Subproject commit 1\n",
  });
  expect(await load("head")).toEqual({ left: "", right: "Subproject commit 1" });
});

test("each state of a file is read once, those in sight first, and a failure not for good", async () => {
  const order: string[] = [];
  const gates: (() => void)[] = [];
  // Each read hangs until its gate is opened, which lets the test see how many run at once.
  readText.mockImplementation((path: string) => {
    order.push(path);
    return new Promise((resolve) => gates.push(() => resolve({ success: true, text: path })));
  });
  const ask = (name: string, priority = false) =>
    loadDiffSidesCached({
      rootPath: "/q",
      filePath: `/q/${name}`,
      diffMode: "head",
      contentRevision: 1,
      priority,
    });
  const all = ["1", "2", "3", "4", "5"].map((name) => ask(name));
  const wanted = ask("6", true);
  // The same file at the same revision gives back the very same promise, not a second read.
  expect(ask("1")).toBe(all[0]);
  // Four reads start at once; the fifth and the sixth have to wait.
  expect(order).toEqual(["/q/1", "/q/2", "/q/3", "/q/4"]);
  gates.shift()!();
  // One finished read frees one place, and the priority request for 6 takes it ahead of 5, which
  // was asked for earlier.
  await vi.waitFor(() => expect(order.at(-1)).toBe("/q/6"));
  // Opening gates lets further reads start, which add gates of their own, so this goes on until
  // all six have started and none hangs. The awaited promise gives them a turn to begin.
  while (order.length < 6 || gates.length > 0) {
    gates.splice(0).forEach((open) => open());
    await Promise.resolve();
  }
  await Promise.all([...all, wanted]);

  readText.mockResolvedValueOnce({ success: false, code: "EACCES", error: "no" });
  await expect(ask("7")).rejects.toThrow("no");
  // The second request is identical to the failed one, so it gets "now" just because the failure
  // wasn't kept.
  readText.mockResolvedValueOnce({ success: true, text: "now" });
  expect((await ask("7")).right).toBe("now");
});
