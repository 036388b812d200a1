import type { ShareStatus } from "#protocol/api/sessionShare.ts";

/** What a colleague may do in somebody's task: follow it, copy it, too, or speak to its agent. */
export type ShareTier = "view" | "fork" | "control";

export const permissionsOfTier = (tier: ShareTier): { canFork: boolean; canChat: boolean } => ({
  canFork: tier === "fork",
  canChat: tier === "control",
});

/** The one that allows more, where a share has both rights. */
export const tierOf = (canFork: boolean, canChat: boolean): ShareTier =>
  canChat ? "control" : canFork ? "fork" : "view";

/** What a row of a list shows of a share, and which buttons. */
export function getShareStatusPresentation(status: ShareStatus) {
  const isActive = status === "active";
  return {
    showCurrentPeer: isActive,
    showTier: isActive,
    canRevoke: status !== "revoked",
    canResume: status === "revoked",
    statusLabel: isActive ? null : status,
  };
}

/** Nobody has joined yet, or nobody can bring it back: then there is nothing to choose. */
export function getShareTierControlState(status: ShareStatus, canResume: boolean) {
  const { showTier, statusLabel } = getShareStatusPresentation(status);
  return { disabled: status === "pending" || (status === "revoked" && !canResume), showTier, statusLabel };
}
