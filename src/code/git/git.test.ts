/*
 * Checks how git's output becomes lists, trees, selections and readable errors, and what happens
 * in two flows that reach the host: opening a change and going to another branch. The former get
 * plain values. For the flows window.Norvane holds stubs, which a hook sets anew before each test
 * and the test for opening changes then replaces with its own. Expected sentences are translation
 * keys wherever the code gives i18n no fallback text.
 */
import { fnv1aHex } from "#src/services/fnv1a.ts";
import { tabScope } from "#src/shell/useSpaceContextTabsStore.ts";
import { beforeEach, expect, test, vi } from "vitest";
import { buildGitChangeFiles, groupGitChangeFiles, parseNumstat } from "./changeFiles.ts";
import { buildChangesTree, directoriesAbove, flattenChangesTree } from "./changesTree.ts";
import { NOTHING_SELECTED, reduceChangeSelection } from "./changeSelection.ts";
import { checkoutSessionBranch } from "./checkout.ts";
import { redactGitErrorText } from "./failureLog.ts";
import { formatGitError } from "./gitErrors.ts";
import { openChange } from "./openChange.ts";

// Binary files have dashes for counts and come out as 0. A rename is looked up by its new path,
// and an empty side of the braces must not leave a double slash: src/{a => }/x is src/x. Without
// braces an arrow is ambiguous: old.ts => new.ts has to be found as new.ts, yet a => b under its
// literal name.
test.each([
  ["3\t2\tsrc/a b.ts", "src/a b.ts", 3, 2],
  ["-\t-\tlogo.png", "logo.png", 0, 0],
  ["1\t0\tsrc/{a => b}/x", "src/b/x", 1, 0],
  ["1\t0\tsrc/{ => b}/x", "src/b/x", 1, 0],
  ["1\t0\tsrc/{a => }/x", "src/x", 1, 0],
  ["1\t0\told.ts => new.ts", "new.ts", 1, 0],
  ["1\t0\ta => b", "a => b", 1, 0],
  ['1\t0\t"tab\\tbed \\"x\\""', 'tab\tbed "x"', 1, 0],
  ["1\t0\t中文 名.md", "中文 名.md", 1, 0],
])("%j counts for %s", (line, path, added, deleted) => {
  expect(parseNumstat(`${line}\n`).get(path)).toEqual({ added, deleted });
});

test("changed files know what goes into the next commit, and stand by their folders", () => {
  // README has its count in the first map and src/b, which is staged as a whole, in the second. A
  // file in neither, such as docs/x, counts 0.
  const files = buildGitChangeFiles(
    {
      README: { x: "M", y: "M" },
      "src/b": { x: "A", y: " " },
      "src/a": { x: "U", y: "U" },
      "docs/x": { x: "?", y: "?" },
    },
    new Map([["README", { added: 3, deleted: 1 }]]),
    new Map([["src/b", { added: 2, deleted: 0 }]]),
  );
  const said = files.map(({ path, status, staged, unstaged, partiallyStaged, added }) =>
    [path, status, staged, unstaged, partiallyStaged, added].join(" "),
  );
  // README stands between docs and src, so capitals don't sort first. The conflict in src/a is
  // neither staged nor unstaged.
  expect(said).toEqual([
    "docs/x ? false true false 0",
    "README M true true true 3",
    "src/a U false false false 0",
    "src/b A true false false 2",
  ]);
  // Both flags are false for a mixed group: src/ has one staged file and a conflict, and README at
  // the top is staged in part.
  expect(
    groupGitChangeFiles(files).map(({ key, allStaged, noneStaged }) => [key, allStaged, noneStaged]),
  ).toEqual([
    ["src/", false, false],
    ["docs/", false, true],
    ["·", false, false],
  ]);
  // another repository within this one
  const inner = buildGitChangeFiles(
    { "inner/": { x: "?", y: "?", isRepository: true } },
    new Map(),
    new Map(),
  );
  // The path of an inner repository ends with a slash, but it is an entry of its own at the top
  // and must not become a folder group "inner/".
  expect(groupGitChangeFiles(inner)).toMatchObject([{ key: "·" }]);
});

test("folders that hold nothing else stand in one row, before the files", () => {
  const tree = (...paths: string[]) =>
    buildChangesTree(
      "/r",
      paths.map((path) => ({ path: `/r/${path}`, status: "M" })),
    );
  const shown = (nodes: ReturnType<typeof tree>, ...collapsed: string[]) =>
    flattenChangesTree(nodes, new Set(collapsed)).map(({ name, depth }) => `${depth} ${name}`);
  // a and a/b hold nothing but the next folder, so the three share one row, and x and y are at
  // depth 1 rather than 3.
  expect(shown(tree("a/b/c/x", "a/b/c/y", "0"))).toEqual(["0 a/b/c", "1 x", "1 y", "0 0"]);
  const nodes = tree("a/b/c/x", "a/z", "a/b/c/10", "a/b/c/9");
  // a/z ends the chain at a, which leaves b/c as a joined row below it. Numbers in names sort by
  // value: 9 before 10.
  expect(shown(nodes)).toEqual(["0 a", "1 b/c", "2 9", "2 10", "2 x", "1 z"]);
  // A joined row is collapsed by the whole path of its last folder, not by the name it shows. That
  // is also why a/b is missing from the directories above x.
  expect(shown(nodes, "a/b/c")).toEqual(["0 a", "1 b/c", "1 z"]);
  expect(directoriesAbove(nodes, "/r/a/b/c/x")).toEqual(["a", "a/b/c"]);
  // A backslash and a trailing space belong to the name here; taking the backslash for a separator
  // would put this file into folder a.
  expect(shown(tree("a\\b ", "a/b"))).toEqual(["0 a", "1 b", "0 a\\b "]);
});

test("only files open in the editor; a link to a folder and what has gone show what changed", async () => {
  window.Norvane = {
    fileSystem: {
      pathExists: async (path) => {
        const isDirectory = path === "/r/link";
        return { success: true, exists: path !== "/r/gone", isDirectory, isFile: !isDirectory };
      },
    },
  };
  const onOpenFile = vi.fn();
  const view = { rootPath: "/r", spaceId: null, tabScopeKey: "desktop", onOpenFile };
  // Order matters: the changes tab keeps the path requested last, so "gone" must come after
  // "link". "file" comes last and must leave that request as it is.
  for (const [path, status] of [
    ["link", "?"],
    ["gone", "D"],
    ["file", "M"],
  ] as const)
    await openChange(view, { path, status });
  expect(onOpenFile.mock.calls).toEqual([["/r/file", { withChanges: true }]]);
  expect(tabScope("desktop").items["codechanges:/r"]?.meta?.["requestedRelativePath"]).toBe("gone");
});

test("a range begins at the anchor of its own section", () => {
  const orderedPaths = ["a", "b", "c"];
  const choose = (
    from: typeof NOTHING_SELECTED,
    mode: "replace" | "toggle" | "range",
    path: string,
    section: "staged" | "unstaged" = "unstaged",
  ) => reduceChangeSelection(from, { mode, section, path, orderedPaths });
  const one = choose(NOTHING_SELECTED, "replace", "c");
  // The anchor c lies after the target a, so a range also works upwards and still yields the
  // list's order.
  expect([...choose(one, "range", "a").selectedKeys]).toEqual(["unstaged:a", "unstaged:b", "unstaged:c"]);
  // The anchor was set among the unstaged files; in the staged section there is none, and the
  // range shrinks to the pressed file.
  expect([...choose(one, "range", "a", "staged").selectedKeys]).toEqual(["staged:a"]);
  expect([...choose(choose(one, "toggle", "a"), "toggle", "c").selectedKeys]).toEqual(["unstaged:a"]);
});

const stash = vi.fn();
const checkoutBranch = vi.fn();
// This hook also runs before the tests above. mockReset drops the answers along with the calls, so
// the default success has to be given again, or one row's failure would reach the next.
beforeEach(() => {
  stash.mockReset().mockResolvedValue({ success: true });
  checkoutBranch.mockReset().mockResolvedValue({ success: true });
  window.Norvane = { git: { stash, checkoutBranch } };
});

const DIRTY = { success: false, code: "WORKING_TREE_DIRTY", error: "would be overwritten by checkout" };
const CLEAN = { stagedCount: 0, unstagedCount: 0 };
const CHANGED = { stagedCount: 1, unstagedCount: 0 };
const ONLY_NEW = { stagedCount: 0, unstagedCount: 2, dirtyFileCount: 2, untrackedCount: 2 };

// The columns are the counts known beforehand, whether stashing was confirmed, the host's answer
// to the checkout, the expected result and the stash calls. New files alone don't ask for a stash
// until the host refuses. Counts may be out of date, so a refusal asks even after CLEAN; with a
// conflict it is reported as a failure instead.
test.each([
  ["a clean folder", CLEAN, false, { success: true }, { success: true }, []],
  ["changes", CHANGED, false, { success: true }, { needsStashConfirm: true }, []],
  ["changes, confirmed", CHANGED, true, { success: true }, { success: true }, ["stash"]],
  ["only new files", ONLY_NEW, false, { success: true }, { success: true }, []],
  [
    "a conflict, which no stash takes",
    { ...CLEAN, dirtyFileCount: 1, conflictCount: 1 },
    false,
    DIRTY,
    { phase: "checkout", stashed: false },
    [],
  ],
  ["new files in the way", ONLY_NEW, false, DIRTY, { needsStashConfirm: true }, []],
  ["changes since it was looked at", CLEAN, false, DIRTY, { needsStashConfirm: true }, []],
  [
    "a failure after the stash",
    CHANGED,
    true,
    { success: false, code: "GIT_BUSY", error: "" },
    { phase: "checkout-after-stash", stashed: true },
    ["stash"],
  ],
] as const)("going to another branch with %s", async (_, counts, confirmedStash, answer, result, calls) => {
  checkoutBranch.mockResolvedValue(answer);
  const request = { rootPath: "/r", branch: " main ", confirmedStash, ...counts };
  expect(await checkoutSessionBranch(request)).toMatchObject(result);
  expect(stash.mock.calls.map(() => "stash")).toEqual(calls);
  // A row that asks for confirmation needn't get as far as the checkout. Where it does, the spaces
  // around the branch name must be gone.
  if (checkoutBranch.mock.calls.length > 0)
    expect(checkoutBranch.mock.calls[0]).toEqual(["/r", expect.objectContaining({ branch: "main" })]);
});

// The rejection has to become a result rather than escape, and the checkout must not follow, since
// the changes haven't been put away.
test("a failed stash leaves the branch alone", async () => {
  stash.mockRejectedValue(new Error("needs merge"));
  const result = await checkoutSessionBranch({
    rootPath: "/r",
    branch: "x",
    confirmedStash: true,
    ...CHANGED,
  });
  expect(result).toMatchObject({ phase: "stash", stashed: false });
  expect(checkoutBranch).not.toHaveBeenCalled();
});

// A known code wins over the text beside it, and an unknown code is dropped. GENERIC adds the
// reason: the "fatal:" line is preferred to the hint before it and loses its prefix. The start of
// a warning is matched in lower case, and what follows it is translated on its own.
test.each([
  [{ code: "GIT_BUSY", error: "x" }, "gitFlow.gitErrors.gitBusy"],
  [{ code: "UNKNOWN", error: "fatal: odd" }, "fatal: odd"],
  [
    { code: "GENERIC", error: "hint: more\nfatal: index file corrupt\n" },
    "gitFlow.gitErrors.generic index file corrupt",
  ],
  [{ code: "GENERIC", error: "" }, "gitFlow.gitErrors.generic"],
  ["REMOVE worktree failed: '/x' is locked", "未能移除 worktree：gitFlow.gitErrors.worktreeLocked"],
  ["", "未知的 Git 错误"],
])("%o reads %s", (error, text) => expect(formatGitError(error)).toBe(text));

test("a log names nobody's folders", () => {
  expect(fnv1aHex("")).toBe("811c9dc5");
  expect(fnv1aHex("a")).toBe("e40c292c");
  const redact = (text: string) => redactGitErrorText(text, "/home/ada/my shop", ["a b.ts"]);
  // A listed file becomes the hash of its path below the root; of another path below the root only
  // the root is replaced.
  expect(redact("in '/home/ada/my shop/a b.ts' of /home/ada/my shop/x")).toBe(
    `in '<git-path:${fnv1aHex("a b.ts")}>' of <git-root>/x`,
  );
  expect(redact("/home/eve/x, '/Users/eve adams/my file', C:\\Users\\eve\\x")).toBe(
    "/home/<user>/x, '<abs-path>', <abs-path>",
  );
  expect(redact("x".repeat(5_000))).toHaveLength(2_001);
});
