import { isActiveRun, type RunState, type RunStatus } from "#protocol/api/chat.ts";
import type { RunProjection } from "#src/chat/runtime/types.ts";

/** What a session's row says of its agent; "none" says nothing. */
export type SessionIconStatus =
  | "working"
  | "suspended"
  | "waiting"
  | "paused"
  | "failed"
  | "unread"
  | "draft"
  | "none";

/** What the person can do something about comes first. */
const STRONGEST_FIRST: readonly SessionIconStatus[] = [
  "waiting",
  "failed",
  "paused",
  "unread",
  "suspended",
  "working",
];

/** The most important of several sessions' states, for a place that has room for one sign. */
export const strongestOf = (statuses: readonly SessionIconStatus[]): SessionIconStatus =>
  STRONGEST_FIRST.find((status) => statuses.includes(status)) ?? "none";

export interface SessionSignals {
  /** The status of the latest run, as this computer or the server knows it. */
  runStatus?: RunStatus | null | undefined;
  isBusy: boolean;
  /** Whether the session's news don't reach this window for the moment. */
  isSuspended: boolean;
  /** Whether an approval or a question is open. */
  isWaiting: boolean;
  isUnread: boolean;
  /** Whether the last run was cut off, and nobody has looked since. */
  isCutOff: boolean;
  hasMessages: boolean;
}

export function deriveSessionListStatus({
  runStatus,
  isBusy,
  isSuspended,
  isWaiting,
  isUnread,
  isCutOff,
  hasMessages,
}: SessionSignals): SessionIconStatus {
  const done = isUnread ? "unread" : "none";
  const working = isSuspended ? "suspended" : "working";
  switch (runStatus) {
    case "queued":
    case "running":
    case "cancelling":
      return isWaiting ? "waiting" : working;
    case "waiting_user":
      return "waiting";
    case "paused":
      return isWaiting ? "waiting" : "paused";
    case "failed":
      return "failed";
    case "interrupted":
      return isCutOff ? "paused" : "none";
    case "cancelled":
      return "none";
    case "completed":
      return done;
    default:
      if (isBusy || isSuspended) return working;
      if (isWaiting) return "waiting";
      return hasMessages ? done : "draft";
  }
}

type KnownRun = Pick<RunProjection, "localStatus" | "localRunId" | "authoritativeRunState">;

/** How a session's run stands. This computer's engine says first that a run is over, and the server how it ended. */
export function runStatusOf(run: KnownRun | undefined, recorded: RunState | null | undefined) {
  const told = run?.authoritativeRunState ?? recorded;
  if (!run?.localStatus) return told?.status;
  const isItsEnd =
    run.localStatus === "completed" &&
    told?.run_id === run.localRunId &&
    !isActiveRun(told) &&
    // of a device that only slept
    told.status !== "interrupted";
  return isItsEnd ? told.status : run.localStatus;
}
