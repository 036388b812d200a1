import { constants } from "node:fs";
import { access, lstat, readdir, rm, statfs } from "node:fs/promises";
import { join, posix } from "node:path";
import { atOnce } from "../core/atOnce.ts";
import { isInside } from "../core/files.ts";
import { createGit, type Git, type GitFolders, lines, list, text } from "./git.ts";
import { REMADE_FOLDERS } from "./repository.ts";

/** Recordings and disk images would fill the disk with every turn. */
const MAX_FILE_BYTES = 100 * 1024 * 1024;
const MAX_MEDIA_BYTES = 1024 * 1024;
const MEDIA =
  /\.(mp4|m4v|mov|mkv|avi|webm|wmv|mpe?g|mts|mp3|m4a|wav|aiff?|flac|ogg|aac|cr[23]|nef|arw|dng)$/i;

/** How many bytes one state may add, and which part of the room that the disk still has. */
const MAX_ADDED_BYTES = 1024 ** 3;
const SHARE_OF_FREE = 0.1;

/** A command may touch 20,000 files: begun all together, they would hold up the whole host. */
const LOOK_AT_ONCE = 64;

/** Whether a state holds such a file. */
export const isStorable = (path: string, bytes: number): boolean =>
  bytes <= (MEDIA.test(path) ? MAX_MEDIA_BYTES : MAX_FILE_BYTES);

export interface Snapshot {
  /** The hash of the state. */
  state: string;
  /** Files that it doesn't hold as they are now. */
  tooLarge: string[];
  unreadable: string[];
}

/** Brings our index to what the folder holds now. */
export async function takeSnapshot(git: Git, folders: GitFolders): Promise<Snapshot> {
  // in git's own words: where a folder became a link, another file of the same name may lie behind it
  const records = lines(await git(["diff-files", "--name-status", "-z"]));
  // a letter, then the path
  const deleted = records.filter((_, index) => index % 2 === 1 && records[index - 1] === "D");
  const changed = records.filter((_, index) => index % 2 === 1 && records[index - 1] !== "D");
  const added = (await findNewFiles(folders)).filter((path) => !isOwnData(folders, path));
  const { pathsThatAre, unheld } = await sortOut(folders, [...changed, ...added]);
  await updateIndex(git, ["--force-remove"], [...deleted, ...pathsThatAre("gone")]);
  await updateIndex(git, ["--add", "--replace", "--remove"], pathsThatAre("storable"));
  return { state: text(await git(["write-tree"])), ...unheld };
}

/** A state of these files alone, and of those in these folders; our index stays as it is. */
export async function takeSnapshotOf(folders: GitFolders, paths: readonly string[]): Promise<Snapshot> {
  const index = join(folders.repository, "named-index");
  const git = createGit(folders, index);
  try {
    await git(["read-tree", "--empty"]);
    const unheld = await addFiles(git, folders, paths);
    return { state: text(await git(["write-tree"])), ...unheld };
  } finally {
    await rm(index, { force: true });
  }
}

/** Adds these files to the index, and those in these folders, whatever the folder's own rules say. */
export async function addFiles(
  git: Git,
  folders: GitFolders,
  paths: readonly string[],
): Promise<Omit<Snapshot, "state">> {
  const files = (await Promise.all(paths.map((path) => filesAt(folders.folder, path)))).flat();
  const { pathsThatAre, unheld } = await sortOut(folders, files);
  await updateIndex(git, ["--add"], pathsThatAre("storable"));
  return unheld;
}

/** Most folders stay as they are between two turns, and each start of git holds up the whole host for a moment. */
async function updateIndex(git: Git, options: string[], paths: string[]): Promise<void> {
  if (paths.length > 0) await git(["update-index", ...options, "-z", "--stdin"], list(paths));
}

async function filesAt(folder: string, path: string): Promise<string[]> {
  const found = await lstat(join(folder, path)).catch(() => null);
  if (!found?.isDirectory()) return [path];
  const names = await readdir(join(folder, path));
  const kept = names.filter((name) => name !== ".git" && !REMADE_FOLDERS.includes(name));
  return (await Promise.all(kept.map((name) => filesAt(folder, posix.join(path, name))))).flat();
}

/** Sorts out what a state can't hold: smaller files come first where there is no room for all. */
async function sortOut({ folder, repository }: GitFolders, paths: readonly string[]) {
  const states = new Array<State>();
  await atOnce(LOOK_AT_ONCE, [...paths.entries()], async ([place, path]) => {
    states[place] = await stateOf(folder, path);
  });
  const { bavail, bsize } = await statfs(repository);
  let left = Math.min(MAX_ADDED_BYTES, bavail * bsize * SHARE_OF_FREE);
  for (const state of states.toSorted((one, other) => one.bytes - other.bytes)) {
    left -= state.kind === "storable" ? state.bytes : 0;
    if (left < 0 && state.kind === "storable") state.kind = "too large";
  }
  const pathsThatAre = (wanted: State["kind"]) =>
    states.flatMap(({ path, kind }) => (kind === wanted ? [path] : []));
  const unheld = { tooLarge: pathsThatAre("too large"), unreadable: pathsThatAre("unreadable") };
  return { pathsThatAre, unheld };
}

/** A folder that lies within our data, as those of agents may, is kept like any other. */
export function isOwnData({ folder, ownData }: GitFolders, path: string): boolean {
  return isInside(folder, ownData) && isInside(ownData, join(folder, path));
}

/**
 * Files that we don't follow yet and that the folder doesn't ignore. Git stops at folders that are repositories
 * themselves, as the projects in a workspace often are: those are searched one by one.
 */
async function findNewFiles(folders: GitFolders, below = ""): Promise<string[]> {
  // our index names files from the top, which a search further down can't use
  const git = createGit(
    { ...folders, folder: join(folders.folder, below) },
    below ? join(folders.repository, "none") : undefined,
  );
  const found = lines(await git(["ls-files", "--others", "--exclude-standard", "-z"])).map(
    (path) => below + path,
  );
  const nested = found.filter((path) => path.endsWith("/"));
  const inNested = await Promise.all(nested.map((path) => findNewFiles(folders, path)));
  return [...found.filter((path) => !path.endsWith("/")), ...inNested.flat()];
}

interface State {
  path: string;
  bytes: number;
  /** What can't be stored keeps the state that was stored last. */
  kind: "storable" | "gone" | "too large" | "unreadable";
}

async function stateOf(folder: string, path: string): Promise<State> {
  const file = join(folder, path);
  const found = await lstat(file).catch(() => null);
  if (found?.isSymbolicLink()) return { path, bytes: 0, kind: "storable" };
  if (!found?.isFile()) return { path, bytes: 0, kind: "gone" };
  const isReadable = await access(file, constants.R_OK).then(
    () => true,
    () => false,
  );
  if (!isReadable) return { path, bytes: 0, kind: "unreadable" };
  return { path, bytes: found.size, kind: isStorable(path, found.size) ? "storable" : "too large" };
}
