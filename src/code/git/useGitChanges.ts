/*
 * Reads a folder's changed files with their line counts, and in full mode its branches and
 * worktrees, through the host's git bridge, and keeps the last answer in React state. An effect
 * hands requests to a loader that lives as long as the component; it runs one read at a time for a
 * folder and merges what is asked for meanwhile into one more. Rendering uses stored data only if
 * it belongs to the current folder.
 */
import { useEffect, useEffectEvent, useMemo, useRef, useState } from "react";
import type { BranchMeta, GitBranch, GitWorktree } from "#protocol/host/git.ts";
import { norvane } from "#src/bridge/host.ts";
import { createLogger } from "#src/services/log.ts";
import { DEFAULT_BRANCH_META } from "./gitStatus.ts";
import { buildGitChangeFiles, type GitChangeFile, groupGitChangeFiles, parseNumstat } from "./changeFiles.ts";

export interface GitChangesOptions {
  rootPath: string;
  /** The branch at work, where it is known before git has answered. */
  currentBranch?: string | null;
  enabled?: boolean;
  /** With another number, the changes are read again. */
  refreshToken?: number;
  /** "files": branches and worktrees only for whoever asks. */
  mode?: "full" | "files";
}

interface LoadOptions {
  includeBranchContext?: boolean;
}

interface BranchContext {
  branchMeta: BranchMeta;
  branches: readonly GitBranch[];
  worktrees: readonly GitWorktree[];
}

interface Loaded extends BranchContext {
  rootPath: string;
  files: readonly GitChangeFile[] | undefined;
  /** Why the files couldn't be read the last time; those from before stay. */
  error?: unknown;
}

const NO_CONTEXT: BranchContext = { branchMeta: DEFAULT_BRANCH_META, branches: [], worktrees: [] };
const NO_FILES: readonly GitChangeFile[] = [];

const log = createLogger("GitChanges");

/** The changed files of a folder with their lines, its branches and worktrees. */
export function useGitChanges({
  rootPath,
  currentBranch,
  enabled = true,
  refreshToken = 0,
  mode = "full",
}: GitChangesOptions) {
  const [kept, setLoaded] = useState<Loaded>();
  const [isLoading, setLoading] = useState(false);
  // Only the first render's loader is kept, and it must be, since it remembers the folder, the
  // running read and the waiting request between effects.
  const load = useRef(createLoader());
  // nothing of another folder shows
  const loaded = kept?.rootPath === rootPath ? kept : { ...NO_CONTEXT, files: undefined, error: undefined };

  const read = useEffectEvent(async (options: LoadOptions, isWanted: () => boolean) => {
    const { includeBranchContext = mode === "full" } = options;
    setLoading(true);
    try {
      // A failed file read is turned into a value so that Promise.all still gives the branch
      // context read beside it.
      const [found, context] = await Promise.all([
        readFiles(rootPath).then(
          (files) => ({ files, error: undefined }),
          (error: unknown) => ({ error }),
        ),
        includeBranchContext ? readBranchContext(rootPath) : undefined,
      ]);
      if (!isWanted()) return;
      // Later spreads win: what was known of this folder, then a context if one was read, then the
      // outcome. A failure carries no files key, so the earlier files stay; a success carries
      // error: undefined and so clears the earlier error.
      setLoaded((before) => ({
        files: undefined,
        ...(before?.rootPath === rootPath ? before : NO_CONTEXT),
        ...context,
        rootPath,
        ...found,
      }));
    } finally {
      if (isWanted()) setLoading(false);
    }
  });
  // The new object's identity starts the effect: raising refreshToken from 0 to 1 reads the same
  // folder again, though the loader gets only the path.
  const request = useMemo(
    () => ({ rootPath, mode, currentBranch, refreshToken }),
    [rootPath, mode, currentBranch, refreshToken],
  );
  useEffect(() => {
    if (enabled && request.rootPath)
      load
        .current(request.rootPath, {}, read)
        .catch((error: unknown) => log.warn("the changes can't be read:", error));
  }, [enabled, request]);

  const files = loaded.files ?? NO_FILES;
  const groups = useMemo(() => groupGitChangeFiles(files), [files]);
  return {
    isLoading,
    /** Whether something is known already. */
    isLoaded: loaded.files !== undefined,
    error: loaded.error,
    branchMeta: loaded.branchMeta,
    branches: loaded.branches,
    worktrees: loaded.worktrees,
    files,
    groups,
    currentBranchName: loaded.branchMeta.branch ?? currentBranch ?? "",
  };
}

type Read = (options: LoadOptions, isWanted: () => boolean) => Promise<void>;

/**
 * Loads changes, once at a time; whatever is asked for meanwhile becomes one more. Another folder makes earlier answers
 * void.
 */
function createLoader() {
  let root: string | undefined;
  let running: Promise<void> | undefined;
  let pending: LoadOptions | undefined;
  return (rootPath: string, options: LoadOptions, read: Read): Promise<void> => {
    // Forgetting the running read lets the new folder start at once instead of waiting for the old
    // one.
    if (root !== rootPath) [root, running, pending] = [rootPath, undefined, undefined];
    const isWanted = () => root === rootPath;
    if (running) {
      // Three requests in a row make two reads: the first runs, the other two merge here, with
      // branches if either asked for them. An empty object leaves that to the mode.
      const includeBranchContext = pending?.includeBranchContext || options.includeBranchContext;
      pending = includeBranchContext ? { includeBranchContext } : {};
      return running;
    }
    const sequence = (async () => {
      for (let next: LoadOptions | undefined = options; next && isWanted();) {
        await read(next, isWanted);
        // After a change of folder pending belongs to the new folder's sequence, so the old one
        // mustn't take it.
        if (isWanted()) [next, pending] = [pending, undefined];
      }
    })().finally(() => {
      // Another folder's sequence may stand here by now and must stay, or a second read could
      // start beside it.
      if (running === sequence) running = undefined;
    });
    running = sequence;
    return sequence;
  };
}

async function readFiles(rootPath: string): Promise<GitChangeFile[]> {
  const git = norvane()?.git;
  const countsOf = async (...args: string[]) => {
    const found = await git?.rawDiff?.(rootPath, [...args, "--numstat"]);
    return found?.success ? parseNumstat(found.diff) : undefined;
  };
  const [status, sinceCommit, sinceStaged] = await Promise.all([
    git?.getStatus?.(rootPath),
    // before the first commit there is only what is staged
    countsOf("HEAD").then(async (counts) => counts ?? (await countsOf("--cached"))),
    countsOf(),
  ]);
  // The host's refusal is thrown as it is and becomes the error in the state; absent counts merely
  // give empty maps.
  if (!status?.success) throw status ?? new Error("no git");
  return buildGitChangeFiles(status.entries, sinceCommit ?? new Map(), sinceStaged ?? new Map());
}

/** What can't be read is missing. */
export async function readBranchContext(rootPath: string): Promise<BranchContext> {
  const git = norvane()?.git;
  const [meta, branches, worktrees] = await Promise.all([
    git?.getBranchMeta?.(rootPath),
    git?.listBranches?.(rootPath),
    git?.listWorktrees?.(rootPath),
  ]);
  return {
    branchMeta: meta?.success ? meta.meta : DEFAULT_BRANCH_META,
    branches: branches?.success ? branches.localBranches : [],
    worktrees: worktrees?.success ? worktrees.worktrees : [],
  };
}
