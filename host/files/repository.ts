import { lstat, readFile } from "node:fs/promises";
import { basename, dirname, join, resolve } from "node:path";
import { isFolder, isInside, realPath } from "../core/files.ts";

/** The git repository that a folder belongs to, where it isn't one by itself. */
export interface Repository {
  folder: string;
  /** The folder with the repository's history, which a commit changes. */
  gitFolder: string;
}

/** Finds the repository around a folder, no higher than `top`. Both without links in them. */
export async function findRepository(folder: string, top: string): Promise<Repository | null> {
  for (let at = folder; isInside(top, at); at = dirname(at)) {
    const mark = join(at, ".git");
    const found = await lstat(mark).catch(() => null);
    if (found?.isDirectory()) {
      if (at === folder || !(await isHistory(mark))) return null;
      return { folder: at, gitFolder: mark };
    }
    if (found?.isFile()) return findLinked(at, mark);
    // a link may have been put there by anybody
    if (found || dirname(at) === at) return null;
  }
  return null;
}

/**
 * A working tree or submodule says in a file where its history lies. Such a file may come from anywhere and name any
 * place, so it counts only where that history knows this folder as well.
 */
async function findLinked(folder: string, mark: string): Promise<Repository | null> {
  const named = /^gitdir: (.+)$/m.exec(await read(mark))?.[1];
  if (!named) return null;
  const own = await realPath(resolve(folder, named.trim()));
  const common = await realPath(resolve(own, (await read(join(own, "commondir"))).trim() || "."));
  if (!isInside(common, own) || !(await isHistory(common))) return null;

  const back = (await read(join(own, "gitdir"))).trim();
  const worktree = /^\s*worktree\s*=\s*(.+)$/m.exec(await read(join(own, "config")))?.[1];
  const knownFolder = back ? dirname(resolve(own, back)) : worktree && resolve(own, worktree.trim());
  if (!knownFolder || (await realPath(knownFolder)) !== folder) return null;
  return { folder: basename(common) === ".git" ? dirname(common) : folder, gitFolder: common };
}

async function isHistory(folder: string): Promise<boolean> {
  const parts = await Promise.all(["objects", "refs"].map((name) => isFolder(join(folder, name))));
  return parts.every(Boolean);
}

const read = (file: string) => readFile(file, "utf8").catch(() => "");
