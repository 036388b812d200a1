import { lstat, readdir } from "node:fs/promises";
import { homedir } from "node:os";
import { basename, join } from "node:path";
import type { DroppedFolder } from "#protocol/host/folders.ts";

/** How many folders deep a dropped one is looked for: deeper than most people's own, and few enough for a moment. */
const DEPTH = 4;
const MAX_FOLDERS = 4_000;

/**
 * Where a folder lies that was dropped on a page: browsers tell its name and what is in it, not its place. Nothing when
 * several look like it.
 */
export const findDropped = ({ name, entries }: DroppedFolder, within?: readonly string[]) =>
  findOnly(within, async ({ path, names }) =>
    basename(path) === name && entries.every((entry) => names.has(entry)) ? path : null,
  );

/** What browsers tell of a dropped file. */
export interface DroppedFile {
  name: string;
  size: number;
  /** When the file was changed, in milliseconds. */
  modifiedAt: number;
}

export const findDroppedFile = ({ name, size, modifiedAt }: DroppedFile, within?: readonly string[]) =>
  findOnly(within, async ({ path, names }) => {
    const found = names.has(name) ? await lstat(join(path, name)).catch(() => null) : null;
    const isIt = found?.isFile() && found.size === size && Math.abs(found.mtimeMs - modifiedAt) <= 1;
    return isIt ? join(path, name) : null;
  });

type Contents = Awaited<ReturnType<typeof lookInto>>;

async function findOnly(
  within: readonly string[] = [homedir()],
  judge: (contents: Contents) => Promise<string | null>,
): Promise<string | null> {
  const found: string[] = [];
  let level = [...within];
  let seen = 0;
  for (let depth = 0; depth <= DEPTH && level.length > 0 && seen < MAX_FOLDERS; depth++) {
    const folders = level.slice(0, MAX_FOLDERS - seen);
    seen += folders.length;
    const contents = await Promise.all(folders.map(lookInto));
    found.push(...(await Promise.all(contents.map(judge))).filter((path) => path !== null));
    level = contents.flatMap(({ folders: below }) => below);
  }
  return found.length === 1 ? found[0]! : null;
}

async function lookInto(path: string) {
  const entries = await readdir(path, { withFileTypes: true }).catch(() => []);
  const folders = entries.filter((entry) => entry.isDirectory() && !isOfPrograms(entry.name));
  return {
    path,
    names: new Set(entries.map((entry) => entry.name)),
    folders: folders.map((entry) => join(path, entry.name)),
  };
}

const isOfPrograms = (name: string) => name.startsWith(".") || name === "node_modules";
