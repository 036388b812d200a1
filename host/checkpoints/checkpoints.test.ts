/*
 * Checks checkpoints against real folders and git repositories on disk. Each test gets a new
 * temporary root, in which `workspace` is the folder under test and `data` beside it holds the
 * checkpoints. The usual path is to commit, change the folder, restore the hash and read the files
 * back. The helpers use the shared variables set before each test, so they work only inside one.
 */
import { execFileSync } from "node:child_process";
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { createCheckpoints } from "./checkpoints.ts";

let root: string;
let folder: string;
let checkpoints: ReturnType<typeof createCheckpoints>;

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), "norvane-checkpoints-"));
  folder = join(root, "workspace");
  // The second folder is the one whose content stays out of checkpoints when it lies inside the
  // folder being saved.
  checkpoints = createCheckpoints(join(root, "data", "checkpoints"), join(root, "data"));
  mkdirSync(join(root, "data"));
  write("notes.txt", "one\ntwo\n");
});
afterEach(() => rmSync(root, { recursive: true }));

/**
 * With `allowEmpty` a commit gives a hash even if nothing has changed, which tests that commit
 * twice rely on.
 */
const policy = { kind: "safety", allowEmpty: true };
/** What a restore answers that brought everything back. */
const complete = { success: true, previousHash: expect.stringMatching(/^[0-9a-f]{40}$/) };
const read = (path: string) => readFileSync(join(folder, path), "utf8");
const commit = async () => (await checkpoints.commit(folder, policy)).commitHash ?? "";

/**
 * Creates missing parent folders and writes through links, which the test with the moved folder
 * makes use of.
 */
function write(path: string, content: string | Buffer) {
  mkdirSync(dirname(join(folder, path)), { recursive: true });
  writeFileSync(join(folder, path), content);
}

function createProject(path: string) {
  write(join(path, "main.ts"), "let a;\n");
  const git = (...args: string[]) => execFileSync("git", args, { cwd: join(folder, path), encoding: "utf8" });
  // The name and address are given on the command line below, so the commit does not depend on the
  // git settings of the machine.
  git("init", "--quiet");
  git("add", "--all");
  git("-c", "user.name=u", "-c", "user.email=u@example.com", "commit", "--quiet", "--message=first");
  return git;
}

test("everything is as it was: changed, new, deleted and renamed files, and files that became folders", async () => {
  write("old/kept.txt", "kept");
  write("becomes", "a file");
  const before = await commit();

  write("notes.txt", "changed");
  write("new/file.txt", "new");
  rmSync(join(folder, "old"), { recursive: true });
  // The file has to go first, since a folder cannot be created under a name that a file still has.
  rmSync(join(folder, "becomes"));
  write("becomes/folder.txt", "a folder");

  expect(await checkpoints.restore(folder, before)).toEqual(complete);
  expect([read("notes.txt"), read("old/kept.txt"), read("becomes")]).toEqual([
    "one\ntwo\n",
    "kept",
    "a file",
  ]);
  expect(existsSync(join(folder, "new"))).toBe(false);
});

test("a folder that moved away and is linked now, or a pipe in a file's place, stops no checkpoint", async () => {
  write("data/a.txt", "kept");
  write("pipe", "kept");
  const before = await commit();

  renameSync(join(folder, "data"), join(root, "moved"));
  symlinkSync(join(root, "moved"), join(folder, "data"));
  rmSync(join(folder, "pipe"));
  // Opening a pipe to read waits until somebody writes to it, so a commit that tried to read this
  // one would hang.
  execFileSync("mkfifo", [join(folder, "pipe")]);
  write("data/a.txt", "changed behind the link");
  expect(await commit()).not.toBe("");

  expect(await checkpoints.restore(folder, before)).toEqual(complete);
  expect([read("data/a.txt"), read("pipe")]).toEqual(["kept", "kept"]);
  // The restore has to replace the link itself. Writing through it would have put "kept" into the
  // moved folder.
  expect(readFileSync(join(root, "moved/a.txt"), "utf8")).toBe("changed behind the link");
});

test("projects in the folder come back too, and their own repositories notice nothing", async () => {
  const git = createProject("app");
  // A repository inside a repository: plain git would record just a reference to its commit, not
  // its files, and `main.ts` could not come back.
  createProject("app/vendor/library");
  const before = await commit();
  const history = git("log", "--all", "--format=%H");

  write("app/main.ts", "let b;\n");
  write("app/vendor/library/main.ts", "let c;\n");
  write("app/new.ts", "new");
  await checkpoints.restore(folder, before);

  expect([read("app/main.ts"), read("app/vendor/library/main.ts")]).toEqual(["let a;\n", "let a;\n"]);
  expect(existsSync(join(folder, "app/new.ts"))).toBe(false);
  // `--all` covers every ref, so a commit that the restore left on any branch of the project would
  // show up here.
  expect(git("log", "--all", "--format=%H")).toBe(history);
  expect(git("status", "--short", "main.ts")).toBe("");
});

test("a folder's own git settings run nothing and change no byte", async () => {
  const mark = join(root, "was-run");
  // Applied by git, `eol=lf` would store the text below without its `\r`, and the restore would
  // bring back 4 bytes instead of 6.
  write(".gitattributes", "* text eol=lf filter=run\n*.txt diff=run\n");
  write("windows.txt", "a\r\nb\r\n");
  createProject("app");
  // Both commands would create the `mark` file if git ran them, so its absence at the end shows
  // that neither did.
  write("app/.git/config", `[core]\n  fsmonitor = touch ${mark}\n[filter "run"]\n  clean = touch ${mark}\n`);

  const before = await commit();
  write("windows.txt", "changed");
  await checkpoints.restore(folder, before);
  expect(read("windows.txt")).toBe("a\r\nb\r\n");
  expect(existsSync(mark)).toBe(false);
});

test("Norvane's own data stays as it is, also when the folder holds it", async () => {
  const database = join(root, "data", "norvane.db");
  writeFileSync(database, "old");
  // Here the root itself is saved, so `data` with the database and the checkpoints lies inside it.
  const { commitHash = "" } = await checkpoints.commit(root, policy);
  const { files } = await checkpoints.diffSummary(root, commitHash);
  expect(files?.map(({ file }) => file)).toEqual(["workspace/notes.txt"]);

  writeFileSync(database, "new");
  write("notes.txt", "changed");
  expect(await checkpoints.restore(root, commitHash)).toEqual(complete);
  expect([readFileSync(database, "utf8"), read("notes.txt")]).toEqual(["new", "one\ntwo\n"]);
});

test("what the folder ignores is neither kept nor touched, and said to stay as it is", async () => {
  write(".gitignore", "*.log\n.env\ndata/\n");
  for (const path of ["run.log", ".env", "data/a.db"]) write(path, "first");
  const before = await commit();
  write("run.log", "second");
  rmSync(join(folder, ".env"));
  // The list names the ignored file that was deleted and the one that was changed; `data/a.db`,
  // which nobody touched, is not in it.
  expect(await checkpoints.restore(folder, before)).toEqual({
    ...complete,
    notRestored: [".env", "run.log"],
  });
  expect([read("run.log"), read("data/a.db")]).toEqual(["second", "first"]);
});

test("a restore removes nothing that the checkpoint would not have held", async () => {
  write(".gitignore", ".env\ndata/\n");
  write(".env", "key");
  write("data/a.db", "records");
  write("film.mp4", "");
  // Sets the length to 105,906,176 bytes without writing them, so the file is too large for a
  // checkpoint but costs little time.
  truncateSync(join(folder, "film.mp4"), 101 * 1024 * 1024);
  const before = await commit();

  // Without the rules, the next commit sees the files that were ignored. The restore must still
  // judge by the rules of the older checkpoint, or it would delete them as new.
  write(".gitignore", "");
  write("data/since.db", "new records");
  write("film.mp4", "cut");
  write("since.txt", "new");
  await commit();
  await checkpoints.restore(folder, before);

  expect([".env", "data/a.db", "data/since.db", "film.mp4"].map(read)).toEqual([
    "key",
    "records",
    "new records",
    "cut",
  ]);
  expect(read(".gitignore")).toBe(".env\ndata/\n");
  // Removed, because nothing in the older checkpoint would have kept this file out.
  expect(existsSync(join(folder, "since.txt"))).toBe(false);
});

test("what a restore overwrites can be brought back, also what was ignored or had grown large", async () => {
  write("settings", "old");
  write("table.db", "small");
  write("place", "a file");
  const before = await commit();

  for (const path of ["settings", "place"]) rmSync(join(folder, path));
  // From here on `settings` is ignored, and `place` becomes a folder holding an ignored file. Both
  // are in the way of what the first checkpoint brings back.
  write(".gitignore", "settings\n*.log\n");
  await commit();
  write("settings", "new");
  write("place/run.log", "a log");
  truncateSync(join(folder, "table.db"), 101 * 1024 * 1024);

  // `previousHash` names the state just before the restore. It has to hold the overwritten files
  // even where a normal commit leaves them out.
  const { previousHash = "" } = await checkpoints.restore(folder, before);
  expect(["settings", "table.db", "place"].map(read)).toEqual(["old", "small", "a file"]);
  await checkpoints.restore(folder, previousHash);
  expect(["settings", "place/run.log"].map(read)).toEqual(["new", "a log"]);
  // This state keeps the large file too, since the restore replaced it with "small".
  expect(statSync(join(folder, "table.db")).size).toBe(101 * 1024 * 1024);
});

test("a file that was too large for a checkpoint is not replaced by what an older one held", async () => {
  write("table.db", "small");
  await commit();
  truncateSync(join(folder, "table.db"), 101 * 1024 * 1024);
  // This checkpoint leaves out the file for its size, while the one before still holds "small".
  // The restore must report the gap and not fill it from there.
  const before = await commit();
  write("table.db", "cut");
  expect(await checkpoints.restore(folder, before)).toEqual({ ...complete, notRestored: ["table.db"] });
  expect(read("table.db")).toBe("cut");
});

test("a commit tells what changed since its parent, or since the state before a turn", async () => {
  expect((await checkpoints.commit(folder, { kind: "turn" })).commitHash).toMatch(/^[0-9a-f]{40}$/);
  // Without `allowEmpty` an unchanged folder is a success without a hash, not a failure.
  expect(await checkpoints.commit(folder, { kind: "turn" })).toEqual({ success: true });

  write("notes.txt", "one\nthree\n");
  // Taken between the changes: it holds the new `notes.txt` but neither of the two files written
  // next.
  const { treeHash } = await checkpoints.writeTree(folder);
  write("说明 1.md", "你好\n");
  write("picture.png", Buffer.from([0, 255]));
  const hash = await commit();

  const { summary, files } = await checkpoints.diffSummary(folder, hash);
  // `notes.txt` adds one line and removes one, the Markdown file adds one, and the picture counts
  // as a changed file without lines: 3 files, 2 and 1.
  expect(summary).toEqual({ changed: 3, insertions: 2, deletions: 1 });
  expect(files).toContainEqual({
    file: "notes.txt",
    insertions: 1,
    deletions: 1,
    binary: false,
    status: "modified",
  });
  expect(files).toContainEqual({
    file: "picture.png",
    insertions: 0,
    deletions: 0,
    binary: true,
    status: "added",
  });
  // Against the tree just the two later files differ, so `notes.txt` no longer counts.
  expect((await checkpoints.diffSummary(folder, hash, treeHash)).summary?.changed).toBe(2);
  expect((await checkpoints.diff(folder, hash, treeHash)).diffs).toContainEqual({
    relativePath: "说明 1.md",
    after: "你好\n",
  });
});

test("only the files asked for come back", async () => {
  write("other.txt", "other");
  const before = await commit();
  write("notes.txt", "changed");
  write("other.txt", "changed");
  write("new.txt", "new");
  // more than a command line takes
  const many = Array.from({ length: 20_000 }, (_, number) => `${"long/".repeat(20)}${number}`);
  // The long paths alone make over 2,000,000 characters, and no such files exist. `new.txt` was
  // asked for but is not in the checkpoint, so bringing it back means removing it.
  await checkpoints.restore(folder, before, ["notes.txt", "new.txt", ...many]);
  expect([read("notes.txt"), read("other.txt")]).toEqual(["one\ntwo\n", "changed"]);
  expect(existsSync(join(folder, "new.txt"))).toBe(false);
});

test("the history shows what may be seen, newest first, and ends with the repository", async () => {
  const first = await checkpoints.initial(folder);
  // It is `visibleInHistory` that hides this commit; the kind is just a label to recognise it by.
  await checkpoints.commit(folder, { kind: "hidden", allowEmpty: true, visibleInHistory: false });
  await checkpoints.commit(folder, { kind: "manual", allowEmpty: true });

  const kinds = async (includeHidden: boolean) =>
    (await checkpoints.listCommits(folder, { includeHidden })).commits?.map(({ policy: { kind } }) => kind);
  expect(await kinds(false)).toEqual(["manual", "initial"]);
  expect(await kinds(true)).toEqual(["manual", "hidden", "initial"]);
  // Asking again gives the first answer, although two commits have followed.
  expect(await checkpoints.initial(folder)).toEqual(first);

  expect(await checkpoints.gc(folder)).toEqual({ success: true });
  expect((await checkpoints.diskUsage(folder)).bytes).toBeGreaterThan(0);
  await checkpoints.destroy(folder);
  // The list has to be empty and not undefined, so a folder without a repository still has a
  // history to show.
  expect(await kinds(true)).toEqual([]);
});

test.each(["--output=/tmp/x", "HEAD", ""])("%j is no checkpoint", async (hash) => {
  await commit();
  // The first looks like a git option, and `HEAD` is a name that git itself would resolve after
  // the commit above. Both have to be refused, since neither is a hash.
  expect(await checkpoints.restore(folder, hash)).toMatchObject({ success: false });
  expect(read("notes.txt")).toBe("one\ntwo\n");
});
