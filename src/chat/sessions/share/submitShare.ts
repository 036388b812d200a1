import type {
  OversizedFile,
  SessionContinuationDetail,
  SessionShareDetail,
} from "#protocol/api/sessionShare.ts";
import { setSessionShare } from "#src/chat/runtime/sessionShares.ts";
import {
  buildShareIntentKey,
  clearPendingShareIntent,
  resolveShareClientRequestId,
  savePendingShareIntent,
  type ShareIntent,
} from "#src/chat/runtime/shareIntents.ts";
import {
  createSessionContinuation,
  createSessionShare,
  oversizedFileIn,
} from "#src/chat/runtime/shareRequests.ts";
import { useSessionShareStore } from "#src/chat/runtime/useSessionShareStore.ts";
import { type ShareIntentTier, TIER_PERMISSIONS } from "../shareTiers.tsx";

export interface ShareChoice {
  organizationId: string;
  sessionId: string;
  recipientUserId: string;
  /** The conversation of the two people; the server finds it by itself. */
  conversationId?: string;
  tier: ShareIntentTier;
}

export type ShareOutcome =
  | { kind: "shared"; detail: SessionShareDetail }
  | { kind: "handedOver"; detail: SessionContinuationDetail }
  /** Nothing has gone yet: the person says whether the rest shall go without it. */
  | { kind: "tooLarge"; file: OversizedFile };

/** The last share that was sent. Where the window's storage can't be written, the next try still finds its id here. */
let lastIntent: ShareIntent | null = null;

/**
 * Shares a session. Fails like the request. The same choice again then sends the same id, and the server makes one of
 * them.
 */
export async function submitShare(
  choice: ShareChoice,
  { skipOversizedFiles = false } = {},
): Promise<ShareOutcome> {
  const { organizationId, sessionId, recipientUserId, conversationId, tier } = choice;
  const key = buildShareIntentKey({
    organizationId,
    sessionId,
    granteeUserId: recipientUserId,
    tier: tier === "continue" ? "continuation" : tier,
  });
  const clientRequestId = resolveShareClientRequestId({ intentKey: key, memoryIntent: lastIntent });
  lastIntent = { key, clientRequestId };
  savePendingShareIntent(key, clientRequestId);
  const outcome = await send();
  if (outcome.kind !== "tooLarge") {
    clearPendingShareIntent(key);
    lastIntent = null;
  }
  return outcome;

  async function send(): Promise<ShareOutcome> {
    if (tier !== "continue") {
      const detail = await createSessionShare({
        sessionId,
        granteeUserId: recipientUserId,
        ...TIER_PERMISSIONS[tier],
        conversationId,
        clientRequestId,
      });
      setSessionShare(detail);
      return { kind: "shared", detail };
    }
    try {
      const detail = await createSessionContinuation({
        sourceSessionId: sessionId,
        recipientUserId,
        conversationId,
        clientRequestId,
        skipOversizedFiles,
      });
      useSessionShareStore.getState().setSessionContinuation(detail);
      return { kind: "handedOver", detail };
    } catch (error) {
      const file = oversizedFileIn(error);
      if (!file) throw error;
      return { kind: "tooLarge", file };
    }
  }
}
