import { constants } from "node:fs";
import { access, lstat } from "node:fs/promises";
import { join } from "node:path";
import { isInside } from "../core/files.ts";
import { createGit, type Git, type GitFolders, lines, list, text } from "./git.ts";

/** Recordings and disk images would fill the disk with every turn. */
const MAX_FILE_BYTES = 100 * 1024 * 1024;

const CHANGED_FILES = ["diff-files", "--name-only", "-z"];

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
  const deleted = lines(await git([...CHANGED_FILES, "--diff-filter=D"]));
  const changed = lines(await git([...CHANGED_FILES, "--diff-filter=d"]));
  const added = (await findNewFiles(folders)).filter((path) => !isOwnData(folders, path));
  const states = await Promise.all([...changed, ...added].map((path) => stateOf(folders.folder, path)));
  const pathsThatAre = (wanted: State["kind"]) =>
    states.flatMap(({ path, kind }) => (kind === wanted ? [path] : []));

  await git(["update-index", "--force-remove", "-z", "--stdin"], list([...deleted, ...pathsThatAre("gone")]));
  await git(
    ["update-index", "--add", "--replace", "--remove", "-z", "--stdin"],
    list(pathsThatAre("storable")),
  );
  return {
    state: text(await git(["write-tree"])),
    tooLarge: pathsThatAre("too large"),
    unreadable: pathsThatAre("unreadable"),
  };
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
  /** What can't be stored keeps the state that was stored last. */
  kind: "storable" | "gone" | "too large" | "unreadable";
}

async function stateOf(folder: string, path: string): Promise<State> {
  const file = join(folder, path);
  const found = await lstat(file).catch(() => null);
  if (found?.isSymbolicLink()) return { path, kind: "storable" };
  if (!found?.isFile()) return { path, kind: "gone" };
  const isReadable = await access(file, constants.R_OK).then(
    () => true,
    () => false,
  );
  if (!isReadable) return { path, kind: "unreadable" };
  return { path, kind: found.size <= MAX_FILE_BYTES ? "storable" : "too large" };
}
