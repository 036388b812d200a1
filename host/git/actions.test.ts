/*
 * Runs the git actions on real repositories, one made for each test. `write`, `commit` and `shell`
 * bring the repository into some state, the action is called through `git`, and its effect is read
 * from the status, the disk or git's own output. What an action throws away lands in a folder
 * beside the project, where `trashed` finds it. A status entry is written as two letters and the
 * path, the first letter for the index and the second for the working tree.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { expect, test, vi } from "vitest";
import { openRepository } from "./testing.ts";

// beside the project, where the tests see it
vi.mock("trash", () => ({
  // Moves the file as the real trash would, so it is gone from its place. Cutting at the first
  // "/project" also suits the working trees in "project-worktrees", which lie beside the project.
  // Only the last part of the path is kept: a second file of that name replaces the first.
  default: async (path: string) => {
    const trash = join(path.slice(0, path.indexOf("/project")), "trash");
    mkdirSync(trash, { recursive: true });
    renameSync(path, join(trash, basename(path)));
  },
}));

type Project = Awaited<ReturnType<typeof openRepository>>;

const read = (project: Project, path: string) => readFileSync(project.at(path), "utf8");
const trashed = (project: Project, name: string) =>
  readFileSync(join(dirname(project.root), "trash", name), "utf8");

/**
 * Answers the error's code in place of a list when the status fails, so that the comparison shows
 * the reason.
 */
async function entriesOf({ git, root }: Project) {
  const status = await git.getStatus(root);
  return status.success
    ? Object.entries(status.entries).map(([path, { x, y }]) => `${x}${y} ${path}`)
    : status.code;
}

test("files and whole folders are staged and taken back, also deleted, renamed and oddly named ones", async () => {
  const project = await openRepository();
  const { git, root } = project;
  project.commit({ "a/1": "1", "a/2": "2", b: "b" });
  project.write("a/1", "x");
  // A name that could be taken for two lines, and whose star could be taken for a pattern.
  project.write("a/-n\new*", "");
  project.write("b", "x");
  // Takes the file out of the index but leaves it on the disk: deleted in the one, unknown to git
  // in the other, and so "D?" in a single entry.
  project.shell("rm", "-q", "--cached", "a/2");
  expect(await entriesOf(project)).toContain("D? a/2");
  // `gone` matches nothing and is passed over without being counted as skipped. a/2 goes back into
  // the index as it was committed, so it has no entry afterwards.
  expect(await git.stage(root, ["a", "gone"])).toEqual({ success: true, skippedCount: 0, skippedPaths: [] });
  expect(await entriesOf(project)).toEqual(["A  a/-n\new*", "M  a/1", " M b"]);
  await git.unstage(root, ["."]);
  expect(await entriesOf(project)).toEqual([" M a/1", " M b", "?? a/-n\new*"]);

  project.shell("mv", "a/2", "moved");
  // Only the new name is given, but the old one has to be taken back with it; a/2 would otherwise
  // remain a staged deletion, "D " and not " D".
  await git.unstage(root, ["moved"]);
  expect(await entriesOf(project)).toEqual([" M a/1", " D a/2", " M b", "?? a/-n\new*", "?? moved"]);
});

test.runIf(process.platform === "linux")(
  "a changed file whose name is no text can be compared, staged and discarded",
  async () => {
    const project = await openRepository();
    const { git, root } = project;
    const raw = Buffer.from(project.at("caf\xe9"), "latin1");
    vi.stubEnv("XDG_DATA_HOME", join(dirname(root), "data"));
    writeFileSync(raw, "old\n");
    project.commit({});
    writeFileSync(raw, "new\n");
    const name = "caf\udce9";
    expect(await entriesOf(project)).toEqual([` M ${name}`]);
    expect(await git.getFileAtHead(root, name)).toEqual({ success: true, content: "old\n" });
    expect(await git.rawDiff(root, ["--", name])).toMatchObject({ diff: expect.stringContaining("+new") });
    expect(await git.listCommits(root, { path: name })).toMatchObject({ commits: [{ subject: "change" }] });
    expect(await git.rawDiff(root, ["--name-only"])).toMatchObject({ diff: `${name}\n` });
    await git.stage(root, [name]);
    expect(await entriesOf(project)).toEqual([`M  ${name}`]);
    await git.unstage(root, [name]);
    expect(await git.discard(root, [name])).toMatchObject({ success: true, skippedCount: 0 });
    expect(readFileSync(raw, "utf8")).toBe("old\n");
    const [info = ""] = readdirSync(join(dirname(root), "data/Trash/info"));
    // The trash notes the path with the odd byte percent-encoded, 0xe9 as %e9.
    expect(readFileSync(join(dirname(root), "data/Trash/info", info), "utf8")).toContain("/caf%e9\n");
    // The file lies under the same random name as its note, without the ten letters of
    // ".trashinfo".
    expect(readFileSync(join(dirname(root), "data/Trash/files", info.slice(0, -10)), "utf8")).toBe("new\n");
  },
);

test("what is discarded lies in the trash, and what was staged stands in its place", async () => {
  const project = await openRepository();
  const { git, root } = project;
  project.commit({ changed: "old", deleted: "old", "dir/other": "old" });
  project.write("changed", "staged");
  project.shell("add", "changed");
  project.write("changed", "words");
  project.write("new", "new words");
  project.write("dir/other", "stays");
  project.shell("rm", "-q", "deleted");
  // Brings the index back to the commit: "staged" is forgotten, and `deleted` is now missing from
  // the disk alone. The next lines stage "words" and write "later words" over it, so commit, index
  // and disk each hold something else.
  project.shell("reset", "-q");
  project.shell("add", "changed");
  project.write("changed", "later words");
  // `changed` returns to the index's "words" and not to the commit's "old", while `deleted` has no
  // staged change and comes back as committed.
  expect(await git.discard(root, ["changed", "new", "deleted"])).toMatchObject({ success: true });
  expect([read(project, "changed"), read(project, "deleted"), existsSync(project.at("new"))]).toEqual([
    "words",
    "old",
    false,
  ]);
  expect([trashed(project, "changed"), trashed(project, "new")]).toEqual(["later words", "new words"]);
  expect(read(project, "dir/other")).toBe("stays");

  // another repository has work of its own, and keeps nobody from discarding the rest
  project.shell("init", "-q", "inner");
  project.write("inner/file", "work");
  project.write("changed", "more words");
  expect(await git.discard(root, ["changed", "inner"])).toEqual({
    success: true,
    skippedCount: 1,
    skippedPaths: ["inner/"],
  });
  expect([read(project, "changed"), read(project, "inner/file")]).toEqual(["words", "work"]);

  // Stands for another git process at work. The discard has to fail before it moves a file, so the
  // unsaved words are still there afterwards.
  project.write(".git/index.lock", "");
  expect(await git.discard(root, ["dir"])).toMatchObject({ success: false, code: "GIT_BUSY" });
  expect(read(project, "dir/other")).toBe("stays");
});

test("a branch is left only when nothing gets lost, and found again with what was stashed", async () => {
  const project = await openRepository();
  const { git, root } = project;
  project.commit({ a: "1" });
  expect(await git.checkoutBranch(root, { branch: "next", create: true })).toEqual({ success: true });
  project.commit({ a: "2", b: "2" });
  project.write("a", "unsaved");
  expect(await git.checkoutBranch(root, { branch: "main" })).toMatchObject({ code: "WORKING_TREE_DIRTY" });
  // `allowDirty` only drops the check made beforehand. `a` differs between the branches and has
  // unsaved words, so git itself still refuses.
  expect(await git.checkoutBranch(root, { branch: "main", allowDirty: true })).toMatchObject({
    code: "WORKING_TREE_DIRTY",
    error: expect.stringContaining("would be overwritten"),
  });
  project.write("announced", "new");
  // Puts the name into the index without any content, a state between new and staged that the
  // stash must take along as well.
  project.shell("add", "-N", "announced");
  // The message begins like an option and holds a shell expression; it must arrive letter by
  // letter, as the list shows.
  expect(await git.stash(root, "save", { message: "-m $(x)", includeUntracked: true })).toEqual({
    success: true,
  });
  expect(await git.checkoutBranch(root, { branch: "main" })).toEqual({ success: true });
  expect([read(project, "a"), existsSync(project.at("announced"))]).toEqual(["1", false]);
  expect(project.shell("stash", "list")).toContain("-m $(x)");

  // git itself refuses to write over a new file
  project.write("b", "mine");
  expect(await git.checkoutBranch(root, { branch: "next" })).toMatchObject({ code: "WORKING_TREE_DIRTY" });
  expect(read(project, "b")).toBe("mine");
});

// Names with a leading dash must not reach git as options. `file` is a path in the repository, for
// which a plain checkout would restore the file and not switch branches.
test.each([
  [{ branch: "-f" }, "INVALID_BRANCH_NAME"],
  [{ branch: "a b", create: true }, "INVALID_BRANCH_NAME"],
  [{ branch: "none" }, "BASE_BRANCH_MISSING"],
  [{ branch: "file" }, "BASE_BRANCH_MISSING"],
  [{ branch: "main", create: true }, "ALREADY_EXISTS"],
  [{ branch: "x", create: true, startPoint: "--help" }, "BASE_BRANCH_MISSING"],
])("%o is refused as %s", async (request, code) => {
  const project = await openRepository();
  project.commit({ file: "1" });
  expect(await project.git.checkoutBranch(project.root, request)).toMatchObject({ success: false, code });
});

test("a new working tree is open at once, and goes only without changes, into the trash", async () => {
  const project = await openRepository();
  const { git, root } = project;
  project.commit({ a: "1", ".gitignore": ".env" });
  const path = join(dirname(root), "project-worktrees", "fix");
  const create = (branch: string, at = path) =>
    git.createWorktree(root, { path: at, branch, createBranch: true, baseBranch: "main" });
  expect(await create("fix")).toEqual({ success: true });
  expect(await git.fullStatus(path)).toMatchObject({ isRepo: true, branch: "fix" });
  expect(await create("fix", `${path}2`)).toMatchObject({ code: "ALREADY_EXISTS" });
  // The branch exists but is open in the first working tree, and git lets a branch be checked out
  // in only one at a time.
  expect(await git.createWorktree(root, { path: `${path}2`, branch: "fix" })).toMatchObject({
    code: "WORKTREE_IN_USE",
  });

  // what fails leaves no branch behind, whose name would be taken next time
  expect(await create("next", root)).toMatchObject({ code: "ALREADY_EXISTS" });
  expect(await create("next", `${path}3`)).toEqual({ success: true });
  expect(await git.removeWorktree(root, `${path}3`)).toEqual({ success: true });

  // Ignored by git, so it doesn't keep the tree from being removed, but git couldn't bring it back
  // either. That is why the whole folder goes to the trash.
  writeFileSync(join(path, ".env"), "KEY=1");
  writeFileSync(join(path, "a"), "2");
  expect(await git.removeWorktree(root, path)).toMatchObject({ code: "WORKTREE_REMOVE_BLOCKED" });
  expect(await git.removeWorktree(path, root)).toMatchObject({ code: "MAIN_WORKTREE" });
  expect(await git.removeWorktree(root, dirname(root))).toMatchObject({ code: "WORKTREE_NOT_FOUND" });
  // The committed content again: the tree counts as unchanged, though the file was written twice.
  writeFileSync(join(path, "a"), "1");
  expect(await git.removeWorktree(root, path)).toEqual({ success: true });
  expect([existsSync(path), trashed(project, "fix/.env")]).toEqual([false, "KEY=1"]);
  expect(await git.listWorktrees(root)).toMatchObject({ worktrees: [{ path: root }] });
  expect(await git.fullStatus(path)).toMatchObject({ success: false });
});

test("a conversation's working tree stays", async () => {
  // `isInUse` makes the removal fail although the tree has no changes.
  const project = await openRepository({ isInUse: true });
  project.commit({ a: "1" });
  project.shell("worktree", "add", "-q", project.at("linked"));
  expect(await project.git.removeWorktree(project.root, project.at("linked"))).toMatchObject({
    code: "WORKTREE_IN_USE",
  });
});

test("without a commit, and with a conflict, actions say what is missing", async () => {
  const project = await openRepository();
  const { git, root } = project;
  project.write("a", "");
  expect(await git.stage(root, ["a"])).toMatchObject({ success: true });
  expect(await git.unstage(root, ["a"])).toMatchObject({ success: true });
  expect(await git.stash(root, "save", { message: "x" })).toMatchObject({ code: "HEAD_MISSING" });
  expect(await git.createWorktree(root, { path: project.at("x") })).toMatchObject({ code: "HEAD_MISSING" });
  project.commit({ a: "1" });
  project.shell("switch", "-qc", "other");
  project.commit({ a: "2" });
  project.shell("switch", "-q", "main");
  project.commit({ a: "3" });
  // Both branches changed the same line of `a`, so git stops with an error and leaves the file in
  // conflict.
  expect(() => project.shell("merge", "other")).toThrow();
  const conflict = read(project, "a");
  expect(await git.discard(root, ["a"])).toMatchObject({ code: "MERGE_CONFLICT" });
  expect(await git.stash(root, "save", { message: "x" })).toMatchObject({ code: "MERGE_CONFLICT" });
  // Success doesn't mean that the conflict was staged: the entry is still "UU" below, since
  // staging it would have marked it as solved.
  expect(await git.stage(root, ["."])).toMatchObject({ success: true });
  expect(await git.checkoutBranch(root, { branch: "other", allowDirty: true })).toMatchObject({
    code: "MERGE_CONFLICT",
  });
  expect([read(project, "a"), await entriesOf(project)]).toEqual([conflict, ["UU a"]]);

  // solved, but not committed: git's stash would forget the merge
  project.write("a", "4");
  expect(await git.stage(root, ["a"])).toMatchObject({ success: true });
  expect(await git.stash(root, "save", { message: "x" })).toMatchObject({ code: "UNFINISHED_MERGE" });
});

test("two actions at once follow each other, and a short lock of others is waited for", async () => {
  const project = await openRepository();
  const { git, root } = project;
  const names = Array.from({ length: 8 }, (_, at) => `f${at}`);
  for (const name of names) project.write(name, "");
  // Git locks the index for each write, so commands running at the same time would fail on each
  // other's lock. All eight succeed only if they are run in turn.
  const answers = await Promise.all(names.map((name) => git.stage(root, [name])));
  expect(answers.every(({ success }) => success)).toBe(true);
  // `ls-files` sorts by name, which is the order of f0 to f7, so this also shows that no action
  // undid another's entry.
  expect(project.shell("ls-files").split("\n")).toEqual(names);
});
