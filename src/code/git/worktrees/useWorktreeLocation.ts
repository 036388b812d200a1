/*
 * Works out the parent folder and folder name of a new worktree from a suggestion and from what
 * the person has changed. Only the changes are state; the suggestion is computed in each render,
 * so an untouched part goes on following the branch while a changed one stays.
 */
import { useState } from "react";
import { fileNameOf, normalizeSlashPath } from "#src/services/paths.ts";
import { cleanFolderName, joinPath, parentOf, suggestWorktreePath } from "./location.ts";

interface WorktreeLocationOptions {
  repoRoot: string;
  branch: string;
  existingPaths: readonly string[];
  /** With another one of these, the form begins anew. */
  resetKey: unknown;
}

interface Choice {
  resetKey: unknown;
  parent?: string;
  folderName?: string;
  isOpen?: boolean;
}

/** The folder of a new worktree: it follows the branch's name until the person chooses another one. */
export function useWorktreeLocation({ repoRoot, branch, existingPaths, resetKey }: WorktreeLocationOptions) {
  const [kept, setChoice] = useState<Choice>({ resetKey });
  // A choice made under another key is passed over in this very render, without an effect; the
  // next setter call replaces it.
  const choice = kept.resetKey === resetKey ? kept : { resetKey };
  const suggested = suggestWorktreePath(repoRoot, branch, existingPaths);
  const parent = choice.parent ?? parentOf(suggested);
  const folderName = choice.folderName ?? fileNameOf(suggested);
  return {
    parent,
    folderName,
    fullPath: joinPath(parent, folderName),
    locationOpen: choice.isOpen ?? false,
    setLocationOpen: (isOpen: boolean) => setChoice({ ...choice, isOpen }),
    followsSuggestion: choice.parent === undefined && choice.folderName === undefined,
    // An emptied name still counts as a choice, since only undefined brings the suggestion back.
    setFolderName: (name: string) => setChoice({ ...choice, folderName: cleanFolderName(name) }),
    setParent: (path: string) => setChoice({ ...choice, parent: normalizeSlashPath(path) }),
  };
}

export type WorktreeLocation = ReturnType<typeof useWorktreeLocation>;
