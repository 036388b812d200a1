import { fileNameOf, isSamePath, normalizeSlashPath } from "#src/services/paths.ts";
import { newBranchName } from "../checkout.ts";

/** Where a new worktree goes: beside the repository, in a folder with the branch's name that nothing uses yet. */
export function suggestWorktreePath(
  repoRoot: string,
  branch: string,
  existingPaths: readonly string[],
): string {
  const root = normalizeSlashPath(repoRoot);
  const folder = `${root}-worktrees`;
  const name = cleanFolderName(newBranchName(branch)) || "worktree";
  const isTaken = (path: string) => existingPaths.some((existing) => isSamePath(existing, path));
  let path = `${folder}/${name}`;
  for (let count = 2; isTaken(path); count++) path = `${folder}/${name}-${count}`;
  return path;
}

/** A name that every system takes for one folder. */
export const cleanFolderName = (name: string): string =>
  name
    .trim()
    // oxlint-disable-next-line no-control-regex -- names mustn't hold them
    .replace(/[\\/:*?"<>|\u0000-\u001f]+/g, "-")
    .replace(/^[.\s-]+|[.\s-]+$/g, "");

export const parentOf = (path: string) => {
  const name = fileNameOf(path);
  return normalizeSlashPath(path).slice(0, -name.length - 1) || "/";
};

export const joinPath = (parent: string, name: string) => `${parent.replace(/\/$/, "")}/${name}`;
