/*
 * Lists, creates, moves and removes files and folders for a page. Each path first goes through the
 * grants, which yield a place, a root and a path within it, or nothing, in which case the call
 * fails with EACCES. The work on disk then goes through the helpers that take root and path, and
 * each change is reported through tellWritten once it has succeeded. Single operations throw on
 * failure, while removing several paths collects the failures per path.
 */
import type { PathLike } from "node:fs";
import { link, lstat, mkdir, open, rename, unlink } from "node:fs/promises";
import { basename, dirname, join, relative } from "node:path";
import type { DirectoryEntry, FailedEntry } from "#protocol/host/files.ts";
import { onDisk } from "../core/diskNames.ts";
import { errorCode, HostFailure, messageOf } from "../core/failure.ts";
import { isInside } from "../core/files.ts";
import type { Grants, Owner, Place } from "./grants.ts";
import { type Entry, listInside, removeInside, within } from "./inside.ts";
import { trashAt } from "./trash.ts";
import { written } from "./written.ts";

const MAX_ENTRIES = 20_000;

const byName = new Intl.Collator(undefined, { numeric: true }).compare;

/** What lies in a folder, under the name by which the page knows that folder. */
export async function readDirectory(
  grants: Grants,
  owner: Owner,
  folder: string,
): Promise<{ entries: DirectoryEntry[]; isCut?: true }> {
  const place = await findOpen(grants.find(owner, folder));
  const found = (await listInside(place.root, place.path)).filter(({ name }) => name !== ".git");
  // The cut comes before links are looked up, so a huge folder costs at most MAX_ENTRIES lookups.
  const shown = found.length > MAX_ENTRIES ? firstOf(found, MAX_ENTRIES) : found;
  const entries = await Promise.all(
    shown.map(async ({ name, kind }): Promise<DirectoryEntry> => {
      const path = join(folder, name);
      if (kind !== "link") return { name, path, isDirectory: kind === "folder" };
      // A link whose target is not granted gives null here. It is still listed, but not as a
      // folder.
      const target = await grants.find(owner, path);
      const isDirectory = target !== null && (await isOpenFolder(target));
      return { name, path, isDirectory, isLink: true };
    }),
  );
  // Only now is it known which links lead to folders, so sorting can't happen earlier.
  entries.sort(
    (one, other) => Number(other.isDirectory) - Number(one.isDirectory) || byName(one.name, other.name),
  );
  return { entries, ...(found.length > shown.length && { isCut: true }) };
}

/**
 * The entries that stand on top once all are in order, found without comparing the names of a hundred thousand files.
 */
export function firstOf(found: readonly Entry[], most: number): Entry[] {
  // Each key sorts as plain text: "File2" at index 1 becomes "1file000000002", a NUL and "1".
  // Padding puts 2 before 10, and the index after the last NUL leads back to the entry. Links get
  // "0" like folders, as their targets are not known yet.
  const keys = found.map(({ name, kind }, at) => {
    const inOrder = name.toLowerCase().replace(/\d+/g, (digits) => digits.padStart(9, "0"));
    return `${kind === "file" ? 1 : 0}${inOrder}\0${at}`;
  });
  const first = keys.sort().slice(0, most);
  return first.map((key) => found[Number(key.slice(key.lastIndexOf("\0") + 1))]!);
}

export async function createEntry(grants: Grants, owner: Owner, path: string, kind: "file" | "folder") {
  const place = await findOpen(grants.findEntry(owner, path));
  // Both ways fail with EEXIST when the name is taken: mkdir because it isn't recursive, open
  // because of the "x" flag.
  await within(place.root, place.path, (name) =>
    kind === "folder" ? mkdir(onDisk(name)) : open(onDisk(name), "wx").then((file) => file.close()),
  );
  tellWritten(place);
}

export async function moveEntry(grants: Grants, owner: Owner, from: string, to: string) {
  // Both ends are checked before anything moves. Only the source must be movable, as the target
  // merely has to lie in an opened place.
  const [old, next] = [await findMovable(grants, owner, from), await findOpen(grants.findEntry(owner, to))];
  await within(old.root, old.path, (source) =>
    within(next.root, next.path, (target) =>
      move(onDisk(source), onDisk(target), isOtherCase(old.path, next.path)),
    ),
  );
  tellWritten(old);
  tellWritten(next);
}

export const trashEntries = (grants: Grants, owner: Owner, paths: readonly string[]) =>
  forEach(paths, async (path) => {
    const place = await findMovable(grants, owner, path);
    await trashAt(place);
    tellWritten(place);
  });

export const deleteEntries = (grants: Grants, owner: Owner, paths: readonly string[]) =>
  forEach(paths, async (path) => {
    const place = await findMovable(grants, owner, path);
    await removeInside(place.root, place.path);
    tellWritten(place);
  });

async function move(source: PathLike, target: PathLike, isOtherCase: boolean) {
  const [moved, inTheWay] = await Promise.all([lstat(source), lstat(target).catch(() => null)]);
  // On a disk that ignores case, renaming "full" to "Full" finds the source itself under the new
  // name. The inode alone would not prove that, because two hard links to one file share it.
  const isItself = isOtherCase && inTheWay?.ino === moved.ino && inTheWay.dev === moved.dev;
  if (inTheWay && !isItself) throw new HostFailure("EEXIST", "Something has that name already.");
  // Folders can't be hard-linked, and linking a file to its own name in other case would fail with
  // EEXIST.
  if (!moved.isFile() || isItself) return rename(source, target);
  // a rename would take the place of what has come there this very moment
  const isLinked = await link(source, target).then(
    () => true,
    (error) => {
      // A name taken since the check must stop the move. After other errors, such as a disk
      // without hard links, a rename does it.
      if (errorCode(error) === "EEXIST") throw error;
      return false;
    },
  );
  if (!isLinked) return rename(source, target);
  // When the old name can't be removed, the new one is taken back, so the file doesn't stay under
  // two names.
  await unlink(source).catch(async (error) => {
    await unlink(target);
    throw error;
  });
}

const isOtherCase = (one: string, other: string) =>
  dirname(one) === dirname(other) && basename(one).toLowerCase() === basename(other).toLowerCase();

async function findOpen(found: Promise<Place | null>): Promise<Place> {
  const place = await found;
  if (!place) throw new HostFailure("EACCES", "This place was not opened in Norvane.");
  return place;
}

async function findMovable(grants: Grants, owner: Owner, path: string): Promise<Place> {
  const place = await findOpen(grants.findEntry(owner, path));
  // Moving a folder that contains an opened one would carry that along, so this is refused as
  // well.
  if ((await grants.foldersOf(owner)).some((folder) => isInside(place.path, folder)))
    throw new HostFailure("EPERM", "This folder is open in Norvane and stays where it is.");
  return place;
}

async function isOpenFolder({ root, path }: Place): Promise<boolean> {
  if (path === root) return true;
  return within(root, path, (name) => lstat(onDisk(name))).then(
    (found) => found.isDirectory(),
    () => false,
  );
}

/**
 * Goes through the paths one after another, and a failure doesn't keep the later ones from being
 * removed.
 */
async function forEach(
  paths: readonly string[],
  remove: (path: string) => Promise<void>,
): Promise<{ failed: FailedEntry[] }> {
  const failed: FailedEntry[] = [];
  for (const path of paths)
    await remove(path).catch((error) => {
      const code = errorCode(error);
      failed.push({ path, error: messageOf(error), ...(code && { code }) });
    });
  return { failed };
}

const tellWritten = ({ root, path }: Place) => written(root, [relative(root, path)]);
