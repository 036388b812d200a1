/*
 * Turns failures of git into `HostFailure`s with a code that callers can act on, by testing git's
 * complaint against an ordered table of patterns. Errors of other kinds pass through unchanged.
 */
import { GitFailure, GitMissing } from "../checkpoints/git.ts";
import { HostFailure } from "../core/failure.ts";

/** The failures that git's sentences mean, in this order: some of them hold the words of others. */
const CODES: [string, RegExp][] = [
  ["GIT_BUSY", /\.lock': File exists|Another git process seems to be running/i],
  [
    "MERGE_CONFLICT",
    /unmerged|needs merge|CONFLICT|while (merging|rebasing|cherry-picking|reverting)|resolve your current index/,
  ],
  [
    "WORKING_TREE_DIRTY",
    /would be overwritten|commit your changes or stash them|has uncommitted changes|not uptodate/i,
  ],
  ["WORKTREE_LOCKED", /locked working tree|is locked/i],
  ["MAIN_WORKTREE", /is a main working tree/i],
  ["WORKTREE_REMOVE_BLOCKED", /contains modified or untracked files/i],
  ["WORKTREE_IN_USE", /already (checked out|used by worktree) at/i],
  ["WORKTREE_NOT_FOUND", /is not a working tree/i],
  ["ALREADY_EXISTS", /already exists/i],
  ["INVALID_BRANCH_NAME", /not a valid branch name/i],
  [
    "HEAD_MISSING",
    /does not have any commits|have the initial commit|(reference|object name|argument):? '?HEAD/i,
  ],
  ["BASE_BRANCH_MISSING", /invalid reference|not a valid object name|Needed a single revision/i],
  ["PERMISSION_DENIED", /Permission denied|Operation not permitted/i],
  ["DISK_FULL", /No space left on device/i],
  ["INVALID_REPOSITORY", /not a git repository|bad config|unknown repository extension/i],
];

/** Git's own words, with a code that says what they are about. */
export function explainFailure(error: unknown): unknown {
  if (error instanceof GitMissing) return new HostFailure("CLI_MISSING", error.message);
  // Also keeps a `HostFailure` thrown earlier, with the code it already has.
  if (!(error instanceof GitFailure)) return error;
  const { complaint, message } = error;
  // The first match wins: `invalid reference: HEAD` gives HEAD_MISSING, though the later pattern
  // for BASE_BRANCH_MISSING fits too, while `invalid reference: topic` reaches that one. Without a
  // match the code is GENERIC, which switching branches and adding worktrees check before they
  // pass over a failure.
  const code = CODES.find(([, words]) => words.test(complaint))?.[0] ?? "GENERIC";
  // An empty complaint matches no pattern, so the error's own message stands in for it.
  return new HostFailure(code, complaint || message);
}
