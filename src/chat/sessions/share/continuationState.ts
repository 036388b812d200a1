/*
 * Reduces a hand-over's record to one phase, and a phase with a role to the one command on offer.
 * Both functions work by the first check that matches, so the order of their lines is part of the
 * rules. Neither keeps state.
 */
import type { SessionContinuationDetail } from "#protocol/api/sessionShare.ts";
import type { SessionContinuationEntry } from "#src/chat/runtime/useSessionShareStore.ts";

export type ContinuationPhase =
  | "invalid"
  | "created"
  | "creating"
  | "createFailed"
  | "sending"
  | "empty"
  | "truncated"
  | "partial"
  | "pending"
  | "detailError";

/** How far a task is that was handed on. */
export function getContinuationCardPhase(
  detail: SessionContinuationDetail | null | undefined,
  loadState: SessionContinuationEntry["loadState"] | undefined,
  isInvalid = detail?.status === "withdrawn",
): ContinuationPhase {
  // Comes before the check for a missing detail, so a caller that passes `isInvalid` as true gets
  // "invalid" even when nothing is loaded.
  if (isInvalid) return "invalid";
  if (!detail) return loadState === "error" ? "detailError" : "sending";
  const { role, eligibility, creation_status: creation, transfer } = detail;
  if (creation === "created") return "created";
  // Applies to a recipient once the transfer is ready. While it is still "preparing", `can_create:
  // false` reads as "sending" instead.
  if (!eligibility.can_create && role === "recipient" && transfer.status === "ready") return "invalid";
  if (transfer.status === "restoring") return "creating";
  if (transfer.status === "failed" || transfer.status === "paused") return "createFailed";
  if (transfer.status !== "ready") return "sending";
  // Looked at after the transfer, so a failed creation shows as "sending" while files are on their
  // way again.
  if (creation === "failed") return "createFailed";
  // The context goes before the files: "truncated" together with partial files gives "truncated".
  if (detail.context_status !== "complete") return detail.context_status;
  return detail.resource_status === "complete" ? "pending" : "partial";
}

export type ContinuationCommand = "continue" | "open" | "withdraw" | "sendAgain" | "reload";

/** What this person can do now with a task that was handed on. */
export function getContinuationCardAction(
  phase: ContinuationPhase,
  role: SessionContinuationDetail["role"] | undefined,
): ContinuationCommand | null {
  if (phase === "detailError") return "reload";
  if (role === "owner") {
    if (phase === "createFailed") return "sendAgain";
    return ["invalid", "created", "creating"].includes(phase) ? null : "withdraw";
  }
  // An undefined role ends up here as well and is treated like a recipient.
  if (phase === "created") return "open";
  return ["pending", "truncated", "partial", "createFailed"].includes(phase) ? "continue" : null;
}
