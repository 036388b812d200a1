/*
 * Checks the three pure functions that decide a session's sign: the status from its signals, the
 * strongest of several, and the run status agreed between this computer and the server. The tables
 * pair an expected result with the input that leads to it, so a new case is one more row.
 */
import { expect, test } from "vitest";
import type { RunState } from "#protocol/api/chat.ts";
import {
  runStatusOf,
  type SessionSignals,
  type SessionIconStatus,
  deriveSessionListStatus,
  strongestOf,
} from "./deriveSessionListStatus.ts";

/**
 * It has no run status, so a row without one reaches the default branch; `hasMessages` is true
 * because false would turn the quiet state into "draft".
 */
const QUIET: SessionSignals = {
  isBusy: false,
  isSuspended: false,
  isWaiting: false,
  isUnread: false,
  isCutOff: false,
  hasMessages: true,
};

// Each row lists only its difference from `QUIET`. The two "interrupted" rows differ in `isCutOff`
// alone, which separates "paused" from "none".
test.each<[SessionIconStatus, Partial<SessionSignals>]>([
  ["working", { runStatus: "running" }],
  ["working", { runStatus: "cancelling", isUnread: true }],
  ["working", { isBusy: true, isWaiting: true }],
  ["suspended", { runStatus: "running", isSuspended: true }],
  ["waiting", { runStatus: "running", isWaiting: true }],
  ["waiting", { runStatus: "waiting_user" }],
  ["paused", { runStatus: "paused", isUnread: true }],
  ["failed", { runStatus: "failed", isUnread: true }],
  ["none", { runStatus: "cancelled", isUnread: true }],
  ["paused", { runStatus: "interrupted", isCutOff: true }],
  ["none", { runStatus: "interrupted" }],
  ["unread", { runStatus: "completed", isUnread: true }],
  ["none", { runStatus: "completed" }],
  ["unread", { isUnread: true }],
  ["draft", { hasMessages: false }],
])("%s: %o", (status, signals) => {
  expect(deriveSessionListStatus({ ...QUIET, ...signals })).toBe(status);
});

test("of several sessions the one that needs its person most gives the sign", () => {
  expect(strongestOf(["working", "unread", "waiting", "failed"])).toBe("waiting");
  expect(strongestOf(["none", "working", "unread"])).toBe("unread");
  // "draft" has no place in the ranking, so it falls through to "none".
  expect(strongestOf(["none", "draft"])).toBe("none");
});

// The last column is the run the server speaks of. With "earlier" instead of "r" its "failed"
// concerns another run, and the local "completed" stands.
test.each([
  ["running", { localStatus: "running", localRunId: "r" }, "failed", "r"],
  ["failed", { localStatus: "completed", localRunId: "r" }, "failed", "r"],
  ["completed", { localStatus: "completed", localRunId: "r" }, "failed", "earlier"],
  ["completed", { localStatus: "completed", localRunId: "r" }, "running", "r"],
  ["completed", { localStatus: "completed", localRunId: "r" }, "interrupted", "r"],
  ["failed", { localStatus: null, localRunId: null }, "failed", "r"],
  ["failed", undefined, "failed", "r"],
] as const)("a run is %s: here %o, and %s at the server as %s", (status, local, told, run_id) => {
  const recorded = { status: told, run_id } as RunState;
  // `local &&` passes undefined on, which covers a session without any local run; the null makes
  // the recorded state count.
  expect(runStatusOf(local && { ...local, authoritativeRunState: null }, recorded)).toBe(status);
});
