import type { FailedOutcome, Outcome } from "./envelope.ts";

/**
 * Git for the folders that people open. Looking at a repository runs nothing that it brings along and writes nothing
 * into it. Paths of files are relative to the folder that the caller names, with slashes.
 */
export interface GitOperations {
  /** Whether a folder is a repository, or lies within one. */
  isGitRepo(folder: string): Promise<{ success: boolean; isRepo: boolean }>;
  fullStatus(root: string): Promise<Outcome<FullStatus>>;
  getStatus(root: string): Promise<Outcome<{ entries: StatusEntries }>>;
  getBranchMeta(root: string): Promise<Outcome<{ meta: BranchMeta }>>;
  /**
   * Takes "--cached", "--name-only", "--name-status", "--numstat", "HEAD" and whole ids of commits, then "--" and
   * paths. `isCut` above 2 MB.
   */
  rawDiff(root: string, args: readonly string[]): Promise<Outcome<{ diff: string; isCut?: true }>>;
  getFileAtHead(root: string, path: string): Promise<FileAtRevision>;
  getFileAtStaged(root: string, path: string): Promise<FileAtRevision>;
  getFileAtCommit(root: string, request: FileAtCommitRequest): Promise<FileAtRevision>;
  /** The last used ones first. */
  listBranches(root: string): Promise<Outcome<{ localBranches: GitBranch[] }>>;
  listWorktrees(root: string): Promise<Outcome<{ worktrees: GitWorktree[] }>>;
  /** Lists commits, the newest first, 100 at a time. */
  listCommits(
    root: string,
    options?: { skip?: number; path?: string },
  ): Promise<Outcome<{ commits: GitCommit[] }>>;

  /** Marks changes for the next commit. Folders stand for all that changed below them. */
  stage(root: string, paths: readonly string[]): Promise<GitActionOutcome<PathsTaken>>;
  unstage(root: string, paths: readonly string[]): Promise<GitActionOutcome<PathsTaken>>;
  /** Back to what is staged. What stood there lies in the system's trash. */
  discard(root: string, paths: readonly string[]): Promise<GitActionOutcome<PathsTaken>>;
  /** "WORKING_TREE_DIRTY" where files have changed, unless `allowDirty`: git then refuses by itself what would get lost. */
  checkoutBranch(root: string, request: CheckoutBranchRequest): Promise<GitActionOutcome>;
  stash(
    root: string,
    action: "save",
    options: { message: string; includeUntracked?: boolean },
  ): Promise<GitActionOutcome>;
  createWorktree(root: string, request: CreateWorktreeRequest): Promise<GitActionOutcome>;
  /** Removes a worktree, but never one with changes in it. */
  removeWorktree(root: string, path: string): Promise<GitActionOutcome>;
}

export type FullStatus =
  | { isRepo: false }
  | {
      isRepo: true;
      status: { entries: StatusEntries };
      branch: string | null;
      branchMeta: BranchMeta;
      /** Lines since the last commit; missing where it would take too long to count them. */
      diffStat?: { total: { changed: number; added: number; deleted: number } };
      /** Whether only the first 10,000 changed files are listed. */
      isCut?: true;
    };

/** The letters of git's short status for index and folder, by the file's path. */
export type StatusEntries = Record<
  string,
  {
    x: string;
    y: string;
    /** The former name of a renamed file. */
    from?: string;
    /** Whether this is no file, but another repository within this one. */
    isRepository?: true;
  }
>;

export interface BranchMeta {
  /** The branch at work; null without one, when a single commit is checked out. */
  branch: string | null;
  upstream: string | null;
  ahead: number;
  behind: number;
  /** The commit that is checked out; null before the first one. */
  head: string | null;
  isDetached: boolean;
  /** The action of git that waits for the person to end it. */
  state: "none" | "merge" | "rebase" | "cherry-pick" | "revert" | "bisect";
}

export type FileAtRevision =
  | {
      success: true;
      content: string;
      /** Whether there is no such file in that state. */
      isMissing?: true;
      /** Whether the file is no text; `content` is empty. */
      isBinary?: true;
    }
  | (FailedOutcome & { reason?: "too_large" });

export interface FileAtCommitRequest {
  filePath: string;
  commitHash: string;
  /** Whether to read the state before that commit. */
  parent?: boolean;
}

export interface GitBranch {
  name: string;
  isCurrent: boolean;
  upstream: string | null;
  /** The folder in which the branch is checked out. */
  worktreePath?: string;
}

export interface GitWorktree {
  path: string;
  branch: string | null;
  head: string | null;
  isMain: boolean;
  isCurrent: boolean;
  isLocked: boolean;
  /** Whether the worktree's folder isn't there any more. */
  isGone: boolean;
}

export interface GitCommit {
  hash: string;
  shortHash: string;
  subject: string;
  authorName: string;
  /** ISO 8601. */
  authoredAt: string;
  refs: { name: string }[];
  parents: string[];
}

export interface PathsTaken {
  skippedCount: number;
  skippedPaths: string[];
}

export interface CheckoutBranchRequest {
  branch: string;
  create?: boolean;
  /** The commit from which a new branch starts; the current one when it is missing. */
  startPoint?: string;
  allowDirty?: boolean;
}

export interface CreateWorktreeRequest {
  path: string;
  branch?: string;
  createBranch?: boolean;
  baseBranch?: string;
}

/**
 * Actions run programs that a repository names. Where nobody has answered about these yet, the bridge's script asks the
 * person and tries again; pages hear only how it ended.
 */
export type GitActionOutcome<Data extends object = object> =
  | ({ success: true } & Data)
  | (FailedOutcome & { unknownPrograms?: RepositoryProgram[] });

export interface RepositoryProgram {
  /** The hook's name, or the setting's. */
  what: string;
  command: string;
}

/** What the bridge's script tells about the question above. */
export interface ProgramAnswerOperations {
  /** Holds for exactly these programs, as long as neither they nor the scripts that they start change. */
  answer(root: string, isAllowed: boolean): Promise<void>;
}
