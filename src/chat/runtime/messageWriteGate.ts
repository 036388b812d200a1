import { createLogger } from "#src/services/log.ts";
import { useChatStore } from "./useChatStore.ts";

/**
 * Keeps an answer of the server from bringing back what was taken out of a conversation while it was on its way:
 * whoever reads notes the session's number before, and writes only if it is still the same.
 */

const log = createLogger("MessageWriteGate");
const epochs = new Map<string, number>();

export const getMessagesEpoch = (sessionId: string): number => epochs.get(sessionId) ?? 0;

/** Takes messages out of a conversation, for good. */
export function removeMessages(sessionId: string, messageIds: readonly string[], reason: string): void {
  epochs.set(sessionId, getMessagesEpoch(sessionId) + 1);
  log.info(`messages were taken out of a conversation: ${reason}`, sessionId.slice(0, 8));
  useChatStore
    .getState()
    .updateSessionMessages(sessionId, (messages) =>
      messages.some(({ id }) => messageIds.includes(id))
        ? messages.filter(({ id }) => !messageIds.includes(id))
        : messages,
    );
}

export function commitServerMerge(
  sessionId: string,
  epoch: number,
  apply: () => void,
): "committed" | "stale-epoch" {
  if (epoch !== getMessagesEpoch(sessionId)) {
    log.warn(`server merge dropped (stale epoch) sid=${sessionId.slice(0, 8)}`);
    return "stale-epoch";
  }
  apply();
  return "committed";
}
