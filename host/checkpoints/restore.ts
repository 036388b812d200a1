import { lstat, mkdtemp, readdir, rm } from "node:fs/promises";
import { join, posix, relative, resolve, sep } from "node:path";
import type { CheckpointRestore } from "#protocol/host/checkpoint.ts";
import { createGit, type Git, type GitFolders, lines, list, text } from "./git.ts";
import { type Snapshot, takeSnapshot } from "./snapshot.ts";
import { findLost, readUnheld, rememberUnheld } from "./unheld.ts";

/**
 * Brings the folder, or only the files asked for, back to a state. It removes nothing that this state would not
 * have held, and keeps what it overwrites.
 */
export async function restore(
  git: Git,
  at: GitFolders,
  target: string,
  paths?: string[],
): Promise<CheckpointRestore> {
  const isAskedFor = paths ? isAmong(paths, at.folder) : () => true;
  const unheld = await readUnheld(at, target);
  const inTarget = lines(await git(["ls-tree", "-r", "-z", "--name-only", target]));

  const present = await takeSnapshot(git, at);
  const stays = new Set([...(unheld?.leftAlone ?? []), ...present.unreadable]);
  const returning = inTarget.filter((path) => isAskedFor(path) && !stays.has(path));
  const previousHash = await keepOverwritten(git, at, present, returning);

  const isInTarget = new Set(inTarget);
  for (const path of await findIgnoredThen(at, target, inTarget)) if (!isInTarget.has(path)) stays.add(path);

  if (paths) await restoreOnly(git, target, (path) => isAskedFor(path) && !stays.has(path));
  else await restoreAll(git, at, target, [...stays]);

  const lost = unheld ? await findLost(at.folder, unheld) : [];
  const notRestored = [...new Set([...lost, ...present.unreadable])].filter(isAskedFor);
  return { previousHash, ...(notRestored.length > 0 && { notRestored }) };
}

/** Takes what the restore is about to overwrite into the state before, also when it is ignored or large. */
async function keepOverwritten(git: Git, at: GitFolders, present: Snapshot, returning: string[]) {
  const followed = new Set(lines(await git(["ls-files", "-z"])));
  const hidden = returning.filter((path) => !followed.has(path));
  const inTheWay = await Promise.all(hidden.map((path) => findInTheWay(at.folder, path)));
  const isReturning = new Set(returning);
  const large = present.tooLarge.filter((path) => isReturning.has(path));
  const overwritten = new Set([...large, ...inTheWay.flat()]);
  await git(["update-index", "--add", "--replace", "-z", "--stdin"], list([...overwritten]));

  const state = text(await git(["write-tree"]));
  const tooLarge = present.tooLarge.filter((path) => !overwritten.has(path));
  await rememberUnheld(git, at, state, { ...present, tooLarge });
  return state;
}

/** The file that stands where `path` shall come, in its place or in that of a folder above it, or those below. */
async function findInTheWay(folder: string, path: string): Promise<string[]> {
  const names = path.split("/");
  for (let depth = 1; depth <= names.length; depth++) {
    const place = names.slice(0, depth).join("/");
    const found = await lstat(join(folder, place)).catch(() => null);
    if (!found) return [];
    if (!found.isDirectory()) return found.isFile() || found.isSymbolicLink() ? [place] : [];
  }
  const below = await readdir(join(folder, path), { recursive: true, withFileTypes: true });
  return below
    .filter((entry) => entry.isFile() || entry.isSymbolicLink())
    .map((entry) => relative(folder, join(entry.parentPath, entry.name)).replaceAll(sep, "/"));
}

/** The files that we follow now and the state's own rules ignore. */
async function findIgnoredThen(at: GitFolders, target: string, inTarget: string[]): Promise<string[]> {
  const rules = inTarget.filter((path) => posix.basename(path) === ".gitignore");
  const scratch = await mkdtemp(join(at.repository, "rules-"));
  try {
    const then = createGit({ ...at, folder: scratch }, join(scratch, "index"));
    await then(["read-tree", target]);
    await then(["checkout-index", "-z", "--stdin"], list(rules));
    const now = createGit({ ...at, folder: scratch });
    return lines(await now(["ls-files", "-z", "--cached", "--ignored", "--exclude-standard"]));
  } finally {
    await rm(scratch, { recursive: true, force: true });
  }
}

/** Git touches none of the files that neither the index nor the state names. */
async function restoreAll(git: Git, at: GitFolders, target: string, stays: string[]) {
  await git(["update-index", "--force-remove", "-z", "--stdin"], list(stays));
  const draft = join(at.repository, "restored-index");
  const aside = createGit(at, draft);
  await aside(["read-tree", target]);
  await aside(["update-index", "--force-remove", "-z", "--stdin"], list(stays));
  const wanted = text(await aside(["write-tree"]));
  await rm(draft, { force: true });
  await git(["read-tree", "--reset", "-u", wanted]);
}

async function restoreOnly(git: Git, target: string, isWanted: (path: string) => boolean) {
  // chosen here, because a command takes only so many names
  const known = lines(await git(["ls-files", "-z", "--with-tree", target])).filter(isWanted);
  if (known.length === 0) return;
  const restoring = ["restore", `--source=${target}`, "--staged", "--worktree", "--pathspec-from-file=-"];
  await git([...restoring, "--pathspec-file-nul"], list(known));
}

/** Whether a file, or a folder above it, is among the paths. */
function isAmong(paths: string[], folder: string) {
  const asked = new Set(paths.map((path) => relativeTo(folder, path)));
  const isAskedFor = (file: string): boolean =>
    asked.has(file) || (file !== "." && isAskedFor(posix.dirname(file)));
  return (path: string) => isAskedFor(path.replace(/\/$/, ""));
}

/** A file's or folder's path as git names it; "." is the folder itself. */
function relativeTo(folder: string, path: string): string {
  const way = relative(folder, resolve(folder, path)).replaceAll(sep, "/");
  if (way === ".." || way.startsWith("../")) throw new Error(`"${path}" lies outside of the folder.`);
  return way || ".";
}
