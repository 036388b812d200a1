import { lstat, mkdir, readdir, readFile, rm, stat, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { errorCode } from "../core/failure.ts";
import { type Git, type GitFolders, lines } from "./git.ts";
import { REMADE_FOLDERS } from "./repository.ts";
import { isOwnData, type Snapshot } from "./snapshot.ts";

/** Files that were there when a state was taken, but are not in it: a restore must neither remove nor promise them. */
export interface Unheld {
  /** What was too large or not readable. */
  leftAlone: string[];
  /** What the folder ignored; a folder of which everything was ignored ends with "/". */
  ignored: string[];
}

const NOTES = "unheld";

export async function rememberUnheld(
  git: Git,
  folders: GitFolders,
  hash: string,
  { tooLarge, unreadable }: Snapshot,
) {
  const { repository } = folders;
  const search = ["ls-files", "-z", "--others", "--ignored", "--exclude-standard", "--directory"];
  const ignored = lines(await git(search)).filter(
    (path) => !isOwnData(folders, path) && !path.split("/").some((name) => REMADE_FOLDERS.includes(name)),
  );
  const unheld: Unheld = { leftAlone: [...tooLarge, ...unreadable], ignored };
  await mkdir(join(repository, NOTES), { recursive: true });
  await writeFile(join(repository, NOTES, hash), JSON.stringify(unheld));
}

/** Nothing for states of earlier versions, which did not note it. */
export async function readUnheld(
  { repository }: GitFolders,
  hash: string,
): Promise<(Unheld & { takenAt: number }) | null> {
  const note = join(repository, NOTES, hash);
  try {
    const unheld = JSON.parse(await readFile(note, "utf8")) as Unheld;
    // by the disk's own clock, with which the times of the files are compared
    return { ...unheld, takenAt: (await stat(note)).ctimeMs };
  } catch (error) {
    if (errorCode(error) === "ENOENT" || error instanceof SyntaxError) return null;
    throw error;
  }
}

/** What was changed or deleted since then, and can't be brought back. */
export async function findLost(
  folder: string,
  { takenAt, leftAlone, ignored }: Unheld & { takenAt: number },
): Promise<string[]> {
  const paths = [...leftAlone, ...ignored];
  const isLost = await Promise.all(paths.map((path) => hasChanged(join(folder, path), takenAt)));
  return paths.filter((_path, index) => isLost[index]);
}

/** A folder has changed when something in it has; one change is enough to know. */
async function hasChanged(path: string, since: number): Promise<boolean> {
  const found = await lstat(path).catch(() => null);
  if (!found || found.ctimeMs >= since) return true;
  if (!found.isDirectory()) return false;
  for (const name of await readdir(path).catch(() => [])) {
    if (await hasChanged(join(path, name), since)) return true;
  }
  return false;
}

/** Forgets the notes of states that the repository has let go. */
export async function tidyUnheld(git: Git, { repository }: GitFolders) {
  const hashes = await readdir(join(repository, NOTES)).catch(() => []);
  if (hashes.length === 0) return;
  const known = String(await git(["cat-file", "--batch-check"], `${hashes.join("\n")}\n`));
  const gone = known.split("\n").filter((line) => line.endsWith(" missing"));
  await Promise.all(gone.map((line) => rm(join(repository, NOTES, line.split(" ")[0]!), { force: true })));
}
