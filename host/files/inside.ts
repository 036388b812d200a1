import { constants, type Dirent, existsSync } from "node:fs";
import {
  type FileHandle,
  mkdir,
  open,
  readdir,
  readlink,
  realpath,
  rm,
  rmdir,
  unlink,
} from "node:fs/promises";
import { basename, dirname, join, parse, sep } from "node:path";
import { nameFromBytes } from "#protocol/diskNames.ts";
import { onDisk } from "../core/diskNames.ts";
import { errorCode } from "../core/failure.ts";
import { isInside, writeAtomically } from "../core/files.ts";

/**
 * Reading and writing below a folder while programs may be at work in it. A path that was checked and then used
 * could lead elsewhere by then: one of its folders has become a link. So the folder is opened and held before it is
 * judged, and the next step is taken from the folder in hand; links on the way are refused. Paths are real ones, as the
 * grants answer them.
 */

export const MAX_FILE_BYTES = 50 * 1024 * 1024;

const OUTSIDE = "The path lies outside of the folder.";

/** Linux alone names the files that a program holds open as folders one can go on from. */
const HAS_HELD_FOLDERS = process.platform === "linux" && existsSync("/proc/self/fd");
/**
 * A flag for a folder that is only a place to go on from: those on the way need not be readable. Node has no name for
 * it.
 */
const O_PATH = 0o10000000;
const FOLDER = O_PATH | constants.O_DIRECTORY | constants.O_NOFOLLOW;

/**
 * Calls `work` with a name for `path` that leads nowhere else as long as it runs, whatever happens to the folders
 * above. By `onDisk` it fits every function for files, but those must not follow the last step themselves. `make`
 * creates the folders that are missing.
 */
export async function within<Result>(
  root: string,
  path: string,
  work: (name: string) => Promise<Result>,
  { make = false } = {},
): Promise<Result> {
  if (path === root || !isInside(root, path)) throw new Error(OUTSIDE);
  return inFolder(dirname(path), make, (folder) => work(join(folder, basename(path))));
}

/** A whole regular file; anything else, and what is larger than `maxBytes`, is refused at once. */
export function readInside(root: string, path: string, maxBytes = MAX_FILE_BYTES): Promise<Buffer> {
  return withFile(root, path, async (file, size) => {
    if (size > maxBytes) throw new Error("The file is too large.");
    return file.readFile();
  });
}

/** The first bytes of a regular file, however large it is. */
export function readStart(
  root: string,
  path: string,
  length: number,
): Promise<{ bytes: Buffer; size: number }> {
  return withFile(root, path, async (file, size) => {
    const buffer = Buffer.alloc(Math.min(length, size));
    const { bytesRead } = await file.read(buffer, 0, buffer.length, 0);
    return { bytes: buffer.subarray(0, bytesRead), size };
  });
}

/** Calls `work` with an open regular file. */
export function withFile<Result>(
  root: string,
  path: string,
  work: (file: FileHandle, size: number) => Promise<Result>,
): Promise<Result> {
  return within(root, path, async (name) => {
    // a named pipe would wait for its writer, and with it one of the few threads that all files share
    const file = await open(onDisk(name), constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK);
    try {
      const found = await file.stat();
      if (found.isDirectory()) throw Object.assign(new Error("This is a folder."), { code: "EISDIR" });
      if (!found.isFile()) throw new Error("This is not a regular file.");
      return await work(file, found.size);
    } finally {
      await file.close();
    }
  });
}

/** Replaces the file whole or not at all, and makes the folders on the way. A link there is replaced, not followed. */
export async function writeInside(root: string, path: string, content: string | Uint8Array) {
  await within(root, path, (name) => writeAtomically(name, content), { make: true });
}

/** Removes a file, a link, or a folder with all it holds. */
export function removeInside(root: string, path: string): Promise<void> {
  return within(root, path, remove);
}

export interface Entry {
  name: string;
  kind: "file" | "folder" | "link" | "other";
}

/** What lies directly in a folder, which may be `root` itself. */
export async function listInside(root: string, folder: string): Promise<Entry[]> {
  if (!isInside(root, folder)) throw new Error(OUTSIDE);
  return inFolder(folder, false, async (held) => {
    const entries = await readdir(held, { withFileTypes: true });
    if (!entries.some(({ name }) => name.includes(UNREADABLE)))
      return entries.map((entry) => ({ name: entry.name, kind: kindOf(entry) }));
    const raw = await readdir(held, { withFileTypes: true, encoding: "buffer" });
    return raw.map((entry) => ({ name: nameFromBytes(entry.name), kind: kindOf(entry) }));
  });
}

/** What Node makes of bytes that are no letters. */
const UNREADABLE = "\ufffd";

function kindOf(entry: Dirent | Dirent<Buffer>): Entry["kind"] {
  if (entry.isFile()) return "file";
  if (entry.isDirectory()) return "folder";
  return entry.isSymbolicLink() ? "link" : "other";
}

async function inFolder<Result>(
  folder: string,
  make: boolean,
  work: (held: string) => Promise<Result>,
): Promise<Result> {
  if (!HAS_HELD_FOLDERS) {
    // only narrows the gap
    if (make) await mkdir(folder, { recursive: true });
    if ((await realpath(folder)) !== folder) throw new Error("A folder on the way has become a link.");
    return work(folder);
  }
  const held = (await holdAtOnce(folder)) ?? (await holdByStep(folder, make));
  try {
    return await work(nameOf(held));
  } finally {
    await held.close();
  }
}

/**
 * Opens a folder and asks the system where it lies: under the very name that was asked for, no link led there. Nothing
 * for one that is missing or lies elsewhere.
 */
async function holdAtOnce(folder: string): Promise<FileHandle | undefined> {
  const held = await open(onDisk(folder), FOLDER).catch(() => undefined);
  const place = held && (await readlink(nameOf(held), "buffer").catch(() => undefined));
  if (place && nameFromBytes(place) === folder) return held;
  await held?.close();
  return undefined;
}

async function holdByStep(folder: string, make: boolean): Promise<FileHandle> {
  const { root } = parse(folder);
  let held = await open(root, FOLDER);
  try {
    for (const step of folder.slice(root.length).split(sep).filter(Boolean)) {
      const next = onDisk(join(nameOf(held), step));
      if (make) await makeFolder(next);
      const inner = await open(next, FOLDER);
      await held.close();
      held = inner;
    }
    return held;
  } catch (error) {
    await held.close();
    throw error;
  }
}

const nameOf = ({ fd }: FileHandle) => `/proc/self/fd/${fd}`;

async function makeFolder(path: string | Buffer) {
  await mkdir(path).catch((error) => {
    if (errorCode(error) !== "EEXIST") throw error;
  });
}

/** Step by step like everything here: removing a whole tree by its path could be led into another one. */
async function remove(name: string): Promise<void> {
  if (!HAS_HELD_FOLDERS) return rm(name, { recursive: true });
  const path = onDisk(name);
  const isWholeFolder = await unlink(path).then(
    () => false,
    (error) => {
      if (errorCode(error) === "EISDIR") return true;
      throw error;
    },
  );
  if (!isWholeFolder) return;
  const held = await open(path, FOLDER);
  try {
    for (const inner of await readdir(nameOf(held), "buffer"))
      await remove(join(nameOf(held), nameFromBytes(inner)));
  } finally {
    await held.close();
  }
  await rmdir(path);
}
