import { lstat, readFile } from "node:fs/promises";
import { dirname, join, relative, resolve, sep } from "node:path";
import { HostFailure } from "../core/failure.ts";
import { isFolder, isInside, realPath } from "../core/files.ts";
import type { Grants, Owner } from "../files/grants.ts";
import { findRepository } from "../files/repository.ts";

/** A working tree, or a folder in one, and where its history lies. All paths without links in them. */
export interface Repository {
  /** The folder in which git works, and where the paths of its answers begin. */
  root: string;
  top: string;
  /** The way from the top to the root, with slashes, and one at its end; empty where they are the same. */
  prefix: string;
  /** The working tree's own: a linked one shares the history of another. */
  gitFolder: string;
  history: string;
}

/**
 * Finds the repository of an opened folder. Git itself never searches: what lies in a folder may say that it belongs to
 * any repository.
 */
export async function findRepositoryOf(
  grants: Grants,
  owner: Owner,
  folder: string,
): Promise<Repository | null> {
  const place = await grants.find(owner, folder);
  if (!place) throw new HostFailure("EACCES", "This place was not opened in Norvane.");
  const root = place.path;
  if (!(await isFolder(root))) throw new HostFailure("ENOENT", "There is no such folder.");
  const top = await findTop(root);
  if (!top) return null;

  const mark = join(top, ".git");
  const known = (await findRepository(root, place.root)) ?? (await grants.repositoryAround(owner, root));
  const isWhole = (await lstat(mark)).isDirectory();
  if (isWhole && top !== root && known?.gitFolder !== mark) return null;
  const gitFolder = isWhole ? mark : await readGitFile(top);
  const history = isWhole ? mark : known?.gitFolder;
  if (!gitFolder || !history || !isInside(history, gitFolder)) return null;
  const way = relative(top, root);
  return { root, top, prefix: way && `${way.split(sep).join("/")}/`, gitFolder, history };
}

async function findTop(folder: string): Promise<string | null> {
  const isTop = await lstat(join(folder, ".git")).then(
    (found) => found.isDirectory() || found.isFile(),
    () => false,
  );
  if (isTop) return folder;
  return dirname(folder) === folder ? null : findTop(dirname(folder));
}

/** A linked working tree and a submodule name their folder in a file. */
export async function readGitFile(top: string): Promise<string | null> {
  const text = await readFile(join(top, ".git"), "utf8").catch(() => "");
  const named = /^gitdir: (.+)$/m.exec(text)?.[1];
  return named ? realPath(resolve(top, named.trim())) : null;
}
