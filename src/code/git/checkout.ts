import type { GitActionOutcome } from "#protocol/host/git.ts";
import { isRecord } from "#src/bridge/values.ts";
import { norvane } from "#src/bridge/host.ts";
import i18n from "#src/services/i18n.ts";
import { formatCheckoutError, formatGitError, localizeGitErrorText, markLocalized } from "./gitErrors.ts";

/** What somebody writes as the name of a new branch, in which git takes no blanks. */
export const newBranchName = (written: string) => written.trim().replaceAll(/\s+/g, "-");

interface ChangeCounts {
  stagedCount: number;
  /** The number of unstaged changes, with those that git doesn't know yet. */
  unstagedCount: number;
  dirtyFileCount?: number;
  untrackedCount?: number;
  /** Files that a merge has left for the person to solve: git neither leaves them nor puts them away. */
  conflictCount?: number;
}

export interface CheckoutRequest extends ChangeCounts {
  rootPath: string;
  branch: string;
  /** Whether the person wants their changes put away first. */
  confirmedStash: boolean;
}

export type CheckoutResult =
  | { success: true }
  /** The branch wasn't changed yet; the person has to be asked. */
  | { success: false; needsStashConfirm: true }
  | {
      success: false;
      needsStashConfirm?: false;
      phase: "checkout" | "stash" | "checkout-after-stash";
      /** Whether the changes lie in git's stash now, and stay there. */
      stashed: boolean;
      /** What went wrong, for the person. */
      error: string;
    };

const dirtyCount = ({ dirtyFileCount, stagedCount, unstagedCount }: ChangeCounts) =>
  dirtyFileCount ?? stagedCount + unstagedCount;

/** New files go along to another branch, as long as that has none of their names. */
function isUntrackedOnlyDirty(counts: ChangeCounts): boolean {
  const { stagedCount, unstagedCount, untrackedCount = 0 } = counts;
  const dirty = dirtyCount(counts);
  return dirty > 0 && dirty === untrackedCount && stagedCount === 0 && unstagedCount === untrackedCount;
}

const DIRTY_WORDS = [
  "local changes would be overwritten",
  "would be overwritten by checkout",
  "working tree has uncommitted changes",
  "please commit your changes or stash them",
  "please commit or stash",
];

/** Whether a branch wasn't changed because git, or the host, didn't want to lose the person's changes. */
function isDirtyCheckoutError(error: unknown): boolean {
  const words = isRecord(error) ? (error["error"] ?? error["message"]) : error;
  const text = String(words ?? "").toLowerCase();
  return DIRTY_WORDS.some((part) => text.includes(part));
}

/** Goes to another branch. What isn't committed is put into git's stash first, once the person has agreed. */
export async function checkoutSessionBranch(request: CheckoutRequest): Promise<CheckoutResult> {
  const { rootPath, confirmedStash } = request;
  const branch = request.branch.trim();
  if (!branch) {
    const error = markLocalized(localizeGitErrorText("branch is required"));
    return { success: false, phase: "checkout", stashed: false, error };
  }
  if (request.conflictCount) {
    const error = markLocalized(formatGitError({ code: "MERGE_CONFLICT" }));
    return { success: false, phase: "checkout", stashed: false, error };
  }
  const isDirty = dirtyCount(request) > 0;
  const hasOnlyNew = isUntrackedOnlyDirty(request);
  if (isDirty && !confirmedStash && !hasOnlyNew) return { success: false, needsStashConfirm: true };

  const stashed = confirmedStash;
  if (confirmedStash) {
    const message = i18n.t("kivcode:gitFlow.stashMessage", "切换到 {{branch}} 之前的更改", { branch });
    const saved = await settled(() =>
      norvane()?.git?.stash?.(rootPath, "save", { message, includeUntracked: true }),
    );
    if (!saved.success)
      return { success: false, phase: "stash", stashed: false, error: markLocalized(formatGitError(saved)) };
  }
  const allowDirty = stashed || hasOnlyNew;
  const switched = await settled(() =>
    norvane()?.git?.checkoutBranch?.(rootPath, { branch, ...(allowDirty && { allowDirty }) }),
  );
  if (switched.success) return { success: true };
  // an agent may have written since somebody looked
  if (!stashed && isDirtyCheckoutError(switched)) return { success: false, needsStashConfirm: true };
  return {
    success: false,
    phase: stashed ? "checkout-after-stash" : "checkout",
    stashed,
    error: formatCheckoutError(switched, { afterStash: stashed }),
  };
}

/** A host that fails answers, too. */
export async function settled<Data extends object>(
  act: () => Promise<GitActionOutcome<Data>> | undefined,
): Promise<GitActionOutcome<Data>> {
  try {
    return (await act()) ?? { success: false, code: "RUNTIME_UNAVAILABLE", error: "" };
  } catch (error) {
    return { success: false, error: error instanceof Error ? error.message : String(error) };
  }
}
