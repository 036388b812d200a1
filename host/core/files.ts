import { randomUUID } from "node:crypto";
import {
  closeSync,
  constants,
  globSync,
  lstatSync,
  openSync,
  readFileSync,
  rmSync,
  statSync,
  type BigIntStats,
} from "node:fs";
import { chmod, lstat, mkdir, open, readdir, readFile, realpath, rename, rm, stat } from "node:fs/promises";
import { basename, dirname, join, relative, resolve, sep } from "node:path";
import { nameFromBytes } from "#protocol/diskNames.ts";
import { onDisk } from "./diskNames.ts";
import { errorCode } from "./failure.ts";
import { isClosedShare } from "./shares.ts";

/** Whether `path` is the folder or lies below it; both without links in them. */
export function isInside(folder: string, path: string): boolean {
  const way = relative(folder, path);
  return way === "" || (way !== ".." && !way.startsWith(`..${sep}`) && resolve(folder, way) === path);
}

/** Follows links, also for a file that does not exist yet. */
export async function realPath(path: string): Promise<string> {
  const full = resolve(path);
  if (isClosedShare(full)) return full;
  const known = await realpath(onDisk(full), "buffer").catch(() => null);
  if (known) return nameFromBytes(known);
  const parent = dirname(full);
  return parent === full ? full : join(await realPath(parent), basename(full));
}

/** What lies there now, at the end of a link; nothing, too, where nobody could look. */
export const statNow = (path: string) => attempt(() => statSync(path, { throwIfNoEntry: false }));
/** The same of the link itself. */
export const lstatNow = (path: string) => attempt(() => lstatSync(path, { throwIfNoEntry: false }));

function attempt<Found>(look: () => Found): Found | undefined {
  try {
    return look();
  } catch {
    return undefined;
  }
}

const MAX_SMALL_BYTES = 1024 * 1024;

/** A small file's text; nothing of what is missing, large or no file. */
export function readSmallNow(file: string): string {
  const found = statNow(file);
  if (!found?.isFile() || found.size > MAX_SMALL_BYTES) return "";
  const held = attempt(() => openSync(file, constants.O_RDONLY | constants.O_NONBLOCK));
  if (held === undefined) return "";
  try {
    // a named pipe that has just taken its place would wait for its writer
    return readFileSync(held, "utf8");
  } finally {
    closeSync(held);
  }
}

export async function isFolder(path: string): Promise<boolean> {
  return stat(onDisk(path)).then(
    (found) => found.isDirectory(),
    () => false,
  );
}

export const draftName = (mark: string) => `.norvane-${mark}.tmp`;

/**
 * Replaces the file whole or not at all, whatever happens meanwhile. Without a mode, it keeps the one it has. Answers
 * what now lies there.
 */
export async function writeAtomically(
  path: string,
  content: string | Uint8Array,
  mode?: number,
): Promise<BigIntStats> {
  // not made from the file's name, which may already be as long as a name can be
  const draft = join(dirname(path), draftName(randomUUID()));
  const rights = mode ?? (await rightsOf(path));
  let found: BigIntStats;
  try {
    const file = await open(draft, "wx", rights);
    try {
      if (rights !== undefined) await file.chmod(rights);
      await file.writeFile(content);
      await file.sync();
      found = await file.stat({ bigint: true });
    } finally {
      await file.close();
    }
    await rename(draft, onDisk(path));
    return found;
  } catch (error) {
    await rm(draft, { force: true });
    throw error;
  }
}

/** When this host started, in milliseconds: nobody writes any more what is older. */
export const HOST_START = Date.now() - performance.now();

/** Removes what a crash left half written, which may hold tokens. Where somebody writes already, only what is older. */
export function removeDrafts(folder: string, { before = Infinity } = {}) {
  for (const draft of globSync(draftName("*"), { cwd: folder }).map((name) => join(folder, name))) {
    // whoever writes at this moment ends at any time
    const found = statSync(draft, { throwIfNoEntry: false });
    if (found && found.mtimeMs < before) rmSync(draft, { force: true });
  }
}

/** Nothing for a file that does not exist yet: the system has its own rule for those. */
async function rightsOf(path: string): Promise<number | undefined> {
  return lstat(onDisk(path)).then(
    (found) => (found.isFile() ? found.mode & 0o777 : undefined),
    () => undefined,
  );
}

/** Writes a file that only this user may read. */
export async function writePrivately(path: string, value: unknown) {
  await makePrivateFolder(dirname(path));
  await writeAtomically(path, JSON.stringify(value), 0o600);
}

async function makePrivateFolder(folder: string) {
  await mkdir(folder, { recursive: true, mode: 0o700 });
  await chmod(folder, 0o700);
}

/** Answers how many files it held; 0 when there is no such folder. */
export async function removeFolder(folder: string): Promise<number> {
  try {
    const entries = await readdir(folder, { recursive: true, withFileTypes: true });
    await rm(folder, { recursive: true, force: true });
    return entries.filter((entry) => entry.isFile()).length;
  } catch (error) {
    if (errorCode(error) === "ENOENT") return 0;
    throw error;
  }
}

/** The parsed JSON file, or nothing when there is none or it is damaged. */
export async function readJson<Value>(path: string): Promise<Value | null> {
  try {
    return JSON.parse(await readFile(path, "utf8")) as Value;
  } catch (error) {
    if (errorCode(error) === "ENOENT") return null;
    if (error instanceof SyntaxError) {
      console.warn(`[host] ${path} is damaged and is not used.`);
      return null;
    }
    throw error;
  }
}
