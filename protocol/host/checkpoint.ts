/**
 * Snapshots of a working folder, kept in a git repository beside it. Every answer is a plain record with
 * `success`, and on failure `error`.
 */
export interface CheckpointResult {
  success: boolean;
  error?: string;
}

export interface CheckpointPolicy {
  kind: string;
  trigger?: string;
  /** Whether to commit even when no file changed; otherwise such a commit answers without a hash. */
  allowEmpty?: boolean;
  /** Whether `listCommits` shows the checkpoint. */
  visibleInHistory?: boolean;
  anchor?: Record<string, unknown>;
}

export interface CheckpointFileSummary {
  file: string;
  insertions: number;
  deletions: number;
  binary: boolean;
  status: "added" | "modified" | "deleted";
}

export interface CheckpointCommit {
  hash: string;
  /** When the commit was made, in milliseconds since 1970. */
  timestamp: number;
  policy: CheckpointPolicy;
}

export interface CheckpointRestore {
  /** The state before, to go back to. */
  previousHash?: string;
  /** What was changed or deleted since and could not be brought back; a whole folder ends with "/". */
  notRestored?: string[];
}

export interface CheckpointOperations {
  init(folder: string): Promise<CheckpointResult>;
  commit(folder: string, policy: CheckpointPolicy): Promise<CheckpointResult & { commitHash?: string }>;
  /**
   * A state without a commit. With paths, relative to the folder, it holds these alone. `leftOut` was too large or
   * couldn't be read.
   */
  writeTree(
    folder: string,
    paths?: readonly string[],
  ): Promise<CheckpointResult & { treeHash?: string; leftOut?: string[] }>;
  /** The first snapshot of the folder. */
  initial(folder: string): Promise<CheckpointResult & { commitHash?: string }>;
  /**
   * Removes only what the checkpoint would have held: files that the folder ignored then, or that were too
   * large, stay as they are.
   */
  restore(
    folder: string,
    commitHash: string,
    paths?: string[],
  ): Promise<CheckpointResult & CheckpointRestore>;
  diff(
    folder: string,
    commitHash: string,
    baselineHash?: string,
  ): Promise<CheckpointResult & { diffs?: { relativePath: string; before?: string; after?: string }[] }>;
  /** The changes between two states. Without a baseline the commit is compared with its parent. */
  diffSummary(
    folder: string,
    commitHash: string,
    baselineHash?: string,
  ): Promise<
    CheckpointResult & {
      summary?: { changed: number; insertions: number; deletions: number };
      files?: CheckpointFileSummary[];
    }
  >;
  listCommits(
    folder: string,
    options?: { limit?: number; includeHidden?: boolean },
  ): Promise<CheckpointResult & { commits?: CheckpointCommit[] }>;
  gc(folder: string): Promise<CheckpointResult>;
  destroy(folder: string): Promise<CheckpointResult>;
  diskUsage(folder: string): Promise<CheckpointResult & { bytes?: number }>;
}
