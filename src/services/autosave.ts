/*
 * Saves a draft once its edits have settled, runs one save at a time and retries after failures.
 * Marking the draft dirty counts the edit and restarts the timer; the timer starts an attempt, and
 * a failed attempt leads to a later retry, to the conflict handler or to giving up. These steps
 * share the flags, the retry count, the single timer and the list of waiting flushes held in the
 * closure. Cancelling is final, while suspending keeps the draft dirty until it is resumed.
 */
import type { createLogger } from "./log.ts";

export interface AutosaveResult {
  version: number;
  revisionId?: string;
  /** When it was saved, in milliseconds. */
  savedAt?: number;
}

/** "blocked" stops saving until somebody calls `resume`. */
export type ConflictAction = "retry" | "resolved" | "blocked";

export interface AutosaveOptions<Result extends AutosaveResult> {
  /** Saves what there is at that moment. */
  save(): Promise<Result>;
  onSaved?(result: Required<Pick<AutosaveResult, "savedAt">> & Result): void;
  isConflict(error: Error): boolean;
  /** Called when somebody else has saved in between. */
  onConflict?(): Promise<{ action?: ConflictAction } | void>;
  onError?(error: Error): void;
  debounceMs?: number;
  retryDelayMs?: number;
  maxRetryCount?: number;
  now?(): number;
  log: ReturnType<typeof createLogger>;
}

const CONFLICT_RETRY_MS = 200;

/** Saves what somebody writes, a moment after their last key, and goes on trying while it fails. */
export function createAutosave<Result extends AutosaveResult>(options: AutosaveOptions<Result>) {
  const { save, isConflict, onSaved, onConflict, onError, now = Date.now } = options;
  // Negative settings count as 0, and a debounce of 0 starts the save within `markDirty` itself.
  const debounceMs = Math.max(0, options.debounceMs ?? 1_000);
  const retryDelayMs = Math.max(0, options.retryDelayMs ?? 5_000);
  const maxRetryCount = Math.max(0, options.maxRetryCount ?? 3);

  let [isDirty, isSaving, isCancelled, isSuspended] = [false, false, false, false];
  let lastError: Error | null = null;
  let retryCount = 0;
  // Compared before and after a save to see whether somebody wrote meanwhile: 3 at the start and 4
  // at the end leaves the draft dirty.
  let edits = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let waiting: (() => void)[] = [];

  const clearTimer = () => {
    clearTimeout(timer);
    timer = undefined;
  };
  const attemptIn = (ms: number) => {
    clearTimer();
    timer = setTimeout(() => {
      // Emptied before the attempt, because an undefined timer is read elsewhere as "nothing is
      // planned".
      timer = undefined;
      if (!isSuspended) void attempt();
    }, ms);
  };
  const schedule = () => {
    if (isCancelled || isSuspended) return;
    clearTimer();
    if (debounceMs === 0) void attempt();
    else attemptIn(debounceMs);
  };
  // Answers whether a flush was waiting. Such a flush makes the next attempt itself, so the caller
  // then plans none.
  const releaseWaiting = () => {
    const released = waiting;
    waiting = [];
    for (const release of released) release();
    return released.length > 0;
  };

  async function attempt(): Promise<void> {
    if (!isDirty || isSaving || isCancelled) return;
    isSaving = true;
    lastError = null;
    const [editsBefore, startedAt] = [edits, now()];
    let isSaved = false;
    try {
      const result = await save();
      isSaved = true;
      retryCount = 0;
      isDirty = !isCancelled && edits !== editsBefore;
      options.log.debug("save.success", { version: result.version, durationMs: now() - startedAt });
      if (!isCancelled) onSaved?.({ ...result, savedAt: result.savedAt ?? now() });
    } catch (error) {
      await fail(error instanceof Error ? error : new Error(String(error)), editsBefore);
    }
    isSaving = false;
    if (releaseWaiting()) return;
    // An edit's timer may have fired during the save and done nothing, as only one save runs at a
    // time. That edit is picked up here, unless a timer or a retry is already going to see to it.
    const isIdle = !isCancelled && !isSuspended && timer === undefined && retryCount === 0;
    if (isSaved && isDirty && isIdle) schedule();
  }

  async function fail(error: Error, editsBefore: number): Promise<void> {
    lastError = error;
    if (isCancelled) return;
    isDirty = true;
    // With the default of 3 retries there are four attempts in all: the count goes from 0 to 3,
    // and the fourth failure is reported without a new timer. A conflict that comes after the last
    // retry is treated like any other error.
    if (!onConflict || !isConflict(error) || retryCount >= maxRetryCount) {
      report(error);
      if (retryCount >= maxRetryCount) return;
      retryCount += 1;
      return attemptIn(retryDelayMs);
    }
    retryCount += 1;
    try {
      // A handler that answers nothing, or names no action, asks for a retry.
      const { action = "retry" } = (await onConflict()) ?? {};
      if (isCancelled) return;
      options.log.debug(`save.conflict_${action}`);
      if (action === "retry") attemptIn(CONFLICT_RETRY_MS);
      if (action === "blocked") isSuspended = true;
      if (action !== "resolved") return;
      // The handler has settled the text that was being saved; only edits made since that save
      // began still count as unsaved.
      isDirty = edits !== editsBefore;
      retryCount = 0;
      lastError = null;
    } catch (failure) {
      if (!isCancelled) report(failure instanceof Error ? failure : new Error(String(failure)));
    }
  }

  function report(error: Error) {
    options.log.warn("save failed:", error);
    onError?.(error);
  }

  /** Back on the network, there is a new chance for what was given up. */
  const takeChance = () => {
    const isGivenUp = isDirty && retryCount >= maxRetryCount && timer === undefined;
    if (!isGivenUp || isSaving || isCancelled) return;
    retryCount = 0;
    schedule();
  };
  // Stays registered until `cancel`, so whoever creates an autosave has to cancel it in the end.
  globalThis.addEventListener?.("online", takeChance);

  return {
    markDirty() {
      if (isCancelled) return;
      isDirty = true;
      // Each edit grants a full set of retries again, also after saving was given up.
      retryCount = 0;
      edits += 1;
      schedule();
    },
    /** Saves now, also while suspended. It resolves when the attempt has failed, too: `isDirty` tells. */
    async flush() {
      clearTimer();
      if (isSaving) await new Promise<void>((resolve) => waiting.push(resolve));
      // Cleared a second time, because an edit or a failed save may have set a new timer during
      // the wait, and the attempt below covers it.
      clearTimer();
      await attempt();
    },
    cancel() {
      clearTimer();
      isDirty = false;
      isCancelled = true;
      // Without this a waiting flush would hang if the running save never settled; its own attempt
      // then returns at once, because the draft is cancelled.
      releaseWaiting();
      globalThis.removeEventListener?.("online", takeChance);
    },
    suspend() {
      isSuspended = true;
      clearTimer();
    },
    resume() {
      isSuspended = false;
      if (isDirty && !isSaving && timer === undefined) schedule();
    },
    /** The server's text has taken the draft's place. */
    discardPendingDraft() {
      clearTimer();
      [isDirty, isSuspended] = [false, false];
      retryCount = 0;
      lastError = null;
    },
    isDirty: () => isDirty,
    isSaving: () => isSaving,
    getLastError: () => lastError,
  };
}
