import type { FailedOutcome } from "./envelope.ts";

/** The folder in which the agent of a conversation works, where it isn't the workspace's own. Kept on this device. */
export interface CodeRoot {
  rootPath: string;
  tabKey?: string;
  branch?: string;
  title?: string;
}

export interface CodeRootOperations {
  /** Has the agent work in this folder from its next run on. */
  bindSessionCodeRoot(request: BindCodeRootRequest): Promise<CodeRootBound>;
  /** Those that are no longer there stand apart: their agents work in the workspace's folder again. */
  listSessionCodeRoots(request: { sessionIds: readonly string[] }): Promise<{
    success: boolean;
    bindings?: Record<string, CodeRoot>;
    gone?: Record<string, CodeRoot>;
  }>;
}

export interface BindCodeRootRequest extends CodeRoot {
  sessionId: string;
  /** The last one that the caller knows of; the answer's is higher. */
  revision?: number;
}

export type CodeRootBound =
  | { success: true; rootPath: string; revision: number }
  | (FailedOutcome & { reason: CodeRootRefusal });

export type CodeRootRefusal =
  | "invalid_session_id"
  | "invalid_root_path"
  | "not_found"
  | "not_a_directory"
  | "not_git_worktree"
  | "session_busy";
