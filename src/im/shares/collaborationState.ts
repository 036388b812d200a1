/*
 * Reduces what is known of a share to one phase, and that phase with the person's role to the one
 * command a card offers. Both functions are pure.
 */
import type { SharePhase, ShareRole } from "#protocol/api/sessionShare.ts";
import type { SessionShareEntry } from "#src/chat/runtime/useSessionShareStore.ts";

/** "sending" while the share is read first. */
export type CollaborationPhase = SharePhase | "sending" | "detailError";

export function getCollaborationCardPhase(entry: SessionShareEntry | undefined): CollaborationPhase {
  // Denial outranks a detail that may still be held from an earlier read.
  if (entry?.accessDenied) return "ineligible";
  // A held detail wins over a failed later read, so the card keeps its last known phase.
  if (entry?.detail) return entry.detail.phase;
  return entry?.loadState === "error" ? "detailError" : "sending";
}

export type CollaborationCommand = "join" | "open" | "withdraw" | "shareAgain" | "reload";

/** What this person can do with a shared task now. */
export function getCollaborationCardAction(
  phase: CollaborationPhase,
  role: ShareRole | undefined,
): CollaborationCommand | null {
  switch (phase) {
    case "detailError":
      return "reload";
    case "awaitingJoin":
      return role === "owner" ? "withdraw" : "join";
    case "activeView":
    case "activeCollaborate":
      return "open";
    case "stopped":
      return role === "owner" ? "shareAgain" : null;
    // Among others "sending" and "ineligible" end here: nothing can be done until the share is
    // read, or without access.
    default:
      return null;
  }
}
