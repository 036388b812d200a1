/*
 * Checks what the git operations answer when a page only looks at a repository: status,
 * differences, file contents, branches, working trees and commits. Tests that need a repository
 * open one of their own, bring it into a state with `commit`, `write` and `shell`, and then ask
 * through `project.git`. Shell commands prepare the ground, and the answers are compared with
 * hashes and paths that the test itself got. The last two tests need no repository: they hand text
 * straight to `parseStatus`, to reach output that is cut off or of unknown kinds.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { FullStatus } from "#protocol/host/git.ts";
import { parseStatus } from "./status.ts";
import { openRepository } from "./testing.ts";

type Project = Awaited<ReturnType<typeof openRepository>>;

/**
 * Narrows the answer to that of a repository, so that tests can read its fields without checking.
 * A failure or a plain folder throws here, and so can't pass for an empty status.
 */
async function statusOf(
  { git, root }: Project,
  folder = root,
): Promise<Extract<FullStatus, { isRepo: true }>> {
  const status = await git.fullStatus(folder);
  if (!status.success || !status.isRepo) throw new Error("no status");
  return status;
}

/**
 * Names that come out wrong if output is split at line ends or tabs, if git quotes them, or if
 * they are taken for shell code, an option or a pattern.
 */
const HARD_NAMES = ["a\nb", '"q" c', "$(touch x)", "-rf", "中文 名", "*", "tab\tbed"];

test("the status names every changed file as it is called, with branch and lines", async () => {
  const project = await openRepository();
  // The renamed file needs contents: git finds renames by comparing them, and leaves empty files
  // out of that.
  project.commit({ "a/renamed": "1\n2\n3\n4\n", changed: "old\n", gone: "", staged: "" });
  for (const name of HARD_NAMES) project.write(name, "");
  project.write("changed", "new\nmore\n");
  rmSync(project.at("gone"));
  project.shell("mv", "a/renamed", "a/new");
  project.write("staged", "x\n");
  project.shell("add", "staged");
  // Written again after it was added: the index differs from the commit and the file from the
  // index, hence M on both sides.
  project.write("staged", "y\n");

  const { status, branch, branchMeta, diffStat } = await statusOf(project);
  expect(status.entries).toEqual({
    "a/new": { x: "R", y: " ", from: "a/renamed" },
    changed: { x: " ", y: "M" },
    gone: { x: " ", y: "D" },
    staged: { x: "M", y: "M" },
    ...Object.fromEntries(HARD_NAMES.map((name) => [name, { x: "?", y: "?" }])),
  });
  // Eleven files are the four tracked ones and the seven hard names. Three added lines are two in
  // `changed` and one in `staged`, which is compared with the commit and not with the index; the
  // one deleted is "old". The pure rename adds nothing.
  expect([branch, branchMeta.state, diffStat?.total]).toEqual([
    "main",
    "none",
    { changed: 11, added: 3, deleted: 1 },
  ]);
});

test("a folder within a repository has the status of what lies in it, by its own paths", async () => {
  const project = await openRepository();
  project.commit({ "packages/a/file": "", other: "" });
  project.write("packages/a/file", "x");
  project.write("other", "x");
  // The paths begin at the folder asked about, so "packages/a/" is gone from the key, and `other`,
  // which changed too, isn't there at all.
  expect((await statusOf(project, project.at("packages/a"))).status.entries).toEqual({
    file: { x: " ", y: "M" },
  });
  expect(await project.git.rawDiff(project.at("packages/a"), ["--name-only"])).toMatchObject({
    diff: "file\n",
  });
  expect(await project.git.getFileAtHead(project.at("packages/a"), "file")).toMatchObject({ success: true });
});

test("before the first commit there are files, and no commits", async () => {
  const project = await openRepository();
  project.write("a", "x\n");
  project.shell("add", "a");
  const { status, branchMeta, diffStat } = await statusOf(project);
  // There is no commit to compare with, yet the one line of the added file counts as added.
  expect([status.entries, branchMeta.head, diffStat?.total.added]).toEqual([
    { a: { x: "A", y: " " } },
    null,
    1,
  ]);
  // No commit means no such file, which is a successful answer with a mark, not an error.
  expect(await project.git.getFileAtHead(project.root, "a")).toEqual({
    success: true,
    content: "",
    isMissing: true,
  });
  expect(await project.git.listCommits(project.root)).toEqual({ success: true, commits: [] });
});

test("a merge with conflicts, a detached commit and what the upstream has say so", async () => {
  const project = await openRepository();
  const first = project.commit({ a: "1" });
  project.shell("switch", "-qc", "other");
  project.commit({ a: "2" });
  project.shell("switch", "-q", "main");
  project.commit({ a: "3" });
  project.shell("branch", "--set-upstream-to=other");
  // Both branches grew by one commit from `first`, so each is one ahead of the other. A local
  // branch serves as upstream, which needs no remote.
  expect((await statusOf(project)).branchMeta).toMatchObject({ upstream: "other", ahead: 1, behind: 1 });
  // Git ends with an error when a merge stops at conflicts, so the throw is the wanted state, and
  // the merge stays open for the next lines.
  expect(() => project.shell("merge", "other")).toThrow();
  const { status, branchMeta } = await statusOf(project);
  expect([status.entries, branchMeta.state]).toEqual([{ a: { x: "U", y: "U" } }, "merge"]);
  // During a conflict the index holds several versions of the file and no settled one. The answer
  // is that of the current branch, which committed "3".
  expect(await project.git.getFileAtStaged(project.root, "a")).toMatchObject({ content: "3" });
  project.shell("merge", "--abort");
  project.shell("switch", "-q", "--detach", first);
  expect((await statusOf(project)).branchMeta).toMatchObject({ branch: null, isDetached: true, head: first });
});

test("a file of any state comes as text; missing is no failure, and a failure no empty file", async () => {
  const project = await openRepository();
  const { git, root } = project;
  // One byte more than 2 MiB, to meet the limit on size.
  const first = project.commit({ "中 文": "eins\n", large: "x".repeat(2 * 1024 * 1024 + 1) });
  const second = project.commit({ "中 文": "zwei\n" });
  const at = (commitHash: string, parent = false, filePath = "中 文") =>
    git.getFileAtCommit(root, { filePath, commitHash, parent });
  expect(await git.getFileAtHead(root, "中 文")).toEqual({ success: true, content: "zwei\n" });
  expect(await at(second, true)).toEqual({ success: true, content: "eins\n" });
  // The first commit has no parent, so the file is missing there rather than the request being
  // wrong.
  expect(await at(first, true)).toEqual({ success: true, content: "", isMissing: true });
  expect(await at(first, false, "none")).toEqual({ success: true, content: "", isMissing: true });
  expect(await at(first, false, "large")).toMatchObject({ success: false, reason: "too_large" });
  // An unknown commit, an option in the place of a hash and a path that leaves the folder must
  // fail. Were they answered as missing, a page would show an empty file for them.
  for (const bad of [at("1".repeat(40)), at("1".repeat(40), true), at("--help"), at(first, false, "../x")])
    expect(await bad).toMatchObject({ success: false });
  expect(await git.rawDiff(root, ["--numstat", first, second])).toEqual({
    success: true,
    diff: "1\t1\t中 文\n",
  });
  // This option would have git write a file, so it is refused. After "--" the same words are a
  // path, which matches nothing and gives an empty difference.
  expect(await git.rawDiff(root, ["--output=/tmp/x"])).toMatchObject({ success: false });
  expect(await git.rawDiff(root, ["--name-only", "--", "--output=x"])).toEqual({ success: true, diff: "" });
});

test("branches, working trees and commits are listed with what belongs to them", async () => {
  const project = await openRepository();
  const { git, root } = project;
  const first = project.commit({ a: "1" }, 'first, with "marks"');
  // With a tag of the same name, git's own short form of the branch would become "heads/main". The
  // list below still has to say "main".
  project.shell("tag", "main"); // as the branch is called
  project.shell("worktree", "add", "-q", project.at("linked"), "-b", "other");
  const second = project.commit({ a: "2" }, "second");
  expect(await git.listBranches(root)).toEqual({
    success: true,
    localBranches: [
      { name: "main", isCurrent: true, upstream: null, worktreePath: root },
      { name: "other", isCurrent: false, upstream: null, worktreePath: project.at("linked") },
    ],
  });
  // Asked from the linked tree, `isCurrent` moves there while `isMain` stays with the first. The
  // linked tree was made before the second commit, so its head is still `first`.
  expect(await git.listWorktrees(project.at("linked"))).toMatchObject({
    worktrees: [
      { path: root, branch: "main", head: second, isMain: true, isCurrent: false },
      { path: project.at("linked"), branch: "other", head: first, isMain: false, isCurrent: true },
    ],
  });
  expect(await git.listCommits(root)).toMatchObject({
    commits: [
      { hash: second, subject: "second", parents: [first], refs: [{ name: "main" }] },
      { hash: first, subject: 'first, with "marks"', authorName: "Ada", parents: [] },
    ],
  });
  expect(await git.listCommits(root, { skip: 1 })).toMatchObject({ commits: [{ hash: first }] });
});

test("working trees are folders with files: neither a bare repository nor the history of a submodule", async () => {
  const { git, root, at, shell, commit } = await openRepository();
  commit({ a: "1" });
  // A bare repository has no files of its own, but a working tree can be linked to it. The list
  // for that tree must hold the tree alone.
  shell("clone", "-q", "--bare", root, at("bare.git"));
  shell("-C", at("bare.git"), "worktree", "add", "-q", at("tree"), "main");
  // Git refuses by default to clone a submodule from a local path, hence the setting for this one
  // command.
  shell("-c", "protocol.file.allow=always", "submodule", "--quiet", "add", at("bare.git"), "sub");
  for (const name of ["tree", "sub"])
    expect(await git.listWorktrees(at(name))).toMatchObject({
      worktrees: [{ path: at(name), branch: "main", isCurrent: true }],
    });
});

test("a plain folder, a closed one, and one that claims another's history are no repositories", async () => {
  const project = await openRepository();
  const { git } = project;
  mkdirSync(project.at("planted"));
  // The file names a git folder outside the opened one. Believing it would let a planted folder
  // show another repository's history.
  writeFileSync(project.at("planted", ".git"), `gitdir: ${project.outside(".git")}\n`);
  mkdirSync(project.outside(".git/objects"), { recursive: true });
  expect(await git.isGitRepo(project.at("planted"))).toEqual({ success: true, isRepo: false });
  expect(await git.fullStatus(project.at("planted"))).toEqual({ success: true, isRepo: false });
  // A place that was never opened is a failure, unlike the plain answer "no repository" above.
  expect(await git.fullStatus(project.outside())).toMatchObject({ success: false, code: "EACCES" });
  mkdirSync(project.at("inner"));
  // `inner` has no .git itself; the search climbs to the one of the project.
  expect(await git.isGitRepo(project.at("inner"))).toEqual({ success: true, isRepo: true });
});

test("looking leaves the repository as it is, also while others hold its lock", async () => {
  const project = await openRepository();
  project.commit({ a: "1" });
  // Same contents with a new time: git would usually note that in its index, which is the write
  // that must not happen.
  project.write("a", "1"); // git has to look at it again
  project.write(".git/index.lock", "");
  // Names with their times, folders included, so a file that was created, removed or rewritten
  // shows up.
  const shape = () =>
    readdirSync(project.at(".git"), { recursive: true, encoding: "utf8" })
      .map((name) => `${name} ${statSync(join(project.at(".git"), name)).mtimeMs}`)
      .toSorted();
  const before = [shape(), readFileSync(project.at(".git/index"))];
  await statusOf(project);
  await project.git.rawDiff(project.root, []);
  expect([shape(), readFileSync(project.at(".git/index"))]).toEqual(before);

  // The lock has to go first, or the `add` below could not write the index.
  rmSync(project.at(".git/index.lock"));
  project.write("b", "");
  project.shell("add", "b");
  // The index has changed since the last look, so an answer from the earlier copy would miss `b`.
  // File `a` has its old contents and isn't listed.
  expect((await statusOf(project)).status.entries).toEqual({ b: { x: "A", y: " " } });
});

test("lines of unknown kinds are passed over, and one that was cut off", () => {
  const id = "0".repeat(64);
  // Records end with a zero character. The last one has none, so its path may be incomplete and is
  // dropped. The conflict has ids of 64 digits and a path with a space, which must stay whole.
  const output = `# stash 3\0# branch.head main\0! ignored\0X 1 2\0? new\0u UU N... 1 2 3 4 ${id} ${id} ${id} in conflict\0? cut o`;
  expect(parseStatus(output, "").entries).toEqual([
    { path: "new", x: "?", y: "?" },
    { path: "in conflict", x: "U", y: "U", isUnmerged: true },
  ]);
});

test("of very many changes most are only counted, renamed ones once", () => {
  const output = "? a\0? b\0u UU N... 1 2 3 4 5 6 7 c\0R";
  // With room for one entry, `a` is kept, while `b` and `c` are still counted. The "R" at the end
  // is cut off and counts for nothing.
  expect(parseStatus(output, "", 1)).toMatchObject({ entries: [{ path: "a" }], count: 3 });
  // A rename takes two fields, the new path and the old. If the old one were read as a record of
  // its own, the next ones would be misread or the count be wrong.
  const renamed = "2 R. N... 1 2 3 4 5 R100 new\0old\0? b\0";
  expect(parseStatus(renamed, "", 0)).toMatchObject({ entries: [], count: 2 });
});
