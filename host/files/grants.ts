import { realpath } from "node:fs/promises";
import { basename, dirname, join, resolve } from "node:path";
import { isInside, readJson, writePrivately } from "../core/files.ts";

/**
 * Where the pages may write: files and folders that the user chose, the folders of agents, and the folder of
 * the space that is open. Names in messages and downloads come from others and must not lead anywhere else.
 */
export function createGrants(file: string, agentFolders: string) {
  const files = new Set<string>();
  const spaceFolders = new Map<object, string>();
  let chosenFolders: Promise<string[]> | undefined;
  const readChosen = () => (chosenFolders ??= readJson<string[]>(file).then((folders) => folders ?? []));

  return {
    /** For this run: a file is written soon after it was chosen. */
    allowFile: async (path: string) => void files.add(await realPath(path)),

    /** For good: projects stay where they were opened. */
    async allowFolder(path: string) {
      const folder = await realPath(path);
      const known = await readChosen();
      if (known.includes(folder)) return;
      chosenFolders = Promise.resolve([...known, folder]);
      await writePrivately(file, [...known, folder]);
    },

    /** The folder of the space that a window shows, in place of its last one. */
    setSpaceFolder(window: object, folder: string | null) {
      if (folder) spaceFolders.set(window, folder);
      else spaceFolders.delete(window);
    },

    /** The real path behind `path` when it may be written, else nothing. */
    async resolve(path: string): Promise<string | null> {
      const target = await realPath(path);
      const folders = [agentFolders, ...spaceFolders.values(), ...(await readChosen())];
      const real = await Promise.all(folders.map(realPath));
      return files.has(target) || real.some((folder) => isInside(folder, target)) ? target : null;
    },

    /** As `resolve`, for a file that must lie below `folder`. */
    async resolveBelow(folder: string, path: string): Promise<string | null> {
      const target = await this.resolve(path);
      return target && isInside(await realPath(folder), target) ? target : null;
    },
  };
}

export type Grants = ReturnType<typeof createGrants>;

/** Follows links, also for a file that does not exist yet. */
async function realPath(path: string): Promise<string> {
  const full = resolve(path);
  const known = await realpath(full).catch(() => null);
  if (known) return known;
  const parent = dirname(full);
  return parent === full ? full : join(await realPath(parent), basename(full));
}
