/*
 * Reports to the server how far a session's answers were seen, and holds on to what could not be
 * delivered. A position goes from the chat store through report to the server, whose answer is
 * written back to the store's session. A failed one waits in a map, which the reconnect action
 * sends again and the reset action empties.
 */
import { CHAT, type ReadPosition } from "#protocol/api/chat.ts";
import { onAttention } from "#src/accounts/connectionRecovery.ts";
import { unseenEndOf } from "#src/chat/runtime/sessionRecord.ts";
import { onSessionInView, sessionInView } from "#src/chat/runtime/sessionInView.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { notificationEmitter } from "#src/notifications/notificationEmitter.ts";
import { apiService } from "#src/services/api.ts";
import { singleFlight } from "#src/services/flow.ts";
import { createLogger } from "#src/services/log.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { watchAccount } from "#src/services/watchAccount.ts";
import { isUnauthorizedSessionError } from "./forgetSession.ts";

const log = createLogger("SessionRead");
const requests = singleFlight<void>();

/** Tells the server, and by it the person's other windows, that the latest answer was seen. Never fails. */
export function markSessionRead(sessionId: string): Promise<void> {
  const session = useChatStore.getState().getSessionById(sessionId);
  // Runs also for a session that the store doesn't know or that has nothing unseen; only the
  // report needs a position.
  notificationEmitter.agentEndIsOld(sessionId);
  const position = session && unseenEndOf(session);
  return position ? report(sessionId, position) : Promise.resolve();
}

/** What was seen while the server was away, by session. */
const unreported = new Map<string, ReadPosition>();
registerResetAction("session-read", "reset", () => unreported.clear());
registerResetAction("session-read", "reconnected", async () => {
  await Promise.all(Array.from(unreported, ([sessionId, position]) => report(sessionId, position)));
});

function report(sessionId: string, position: ReadPosition): Promise<void> {
  return requests.run(sessionId, async () => {
    const isSameAccount = watchAccount();
    try {
      const answer = await apiService.call(CHAT.READ(sessionId), { method: "PUT", body: position });
      // After a change of account the answer belongs to nobody here, so neither the map nor the
      // store is touched.
      if (!isSameAccount()) return;
      unreported.delete(sessionId);
      useChatStore.getState().updateSessionInCaches(sessionId, answer);
    } catch (error) {
      log.warn("a read answer could not be reported", sessionId.slice(0, 8), error);
      // A refusal of the session itself isn't kept for another try. Otherwise the newest failed
      // position replaces an earlier one.
      if (isSameAccount() && !isUnauthorizedSessionError(error)) unreported.set(sessionId, position);
    }
  });
}

/** An answer counts as read once its session is on screen and somebody looks at the window. */
export function followReading(): void {
  const readShown = () => {
    const sessionId = sessionInView();
    // A session shown in a window without focus stays unread until one of the signals below finds
    // the window focused.
    if (sessionId && document.hasFocus()) void markSessionRead(sessionId);
  };
  onSessionInView(readShown);
  useChatStore.subscribe((state, before) => {
    // Compared by reference, so store changes that leave the sessions alone, such as new messages,
    // don't ask.
    if (state.sessions !== before.sessions) readShown();
  });
  onAttention(readShown);
}
