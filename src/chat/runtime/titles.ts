import { CHAT } from "#protocol/api/chat.ts";
import { type ApiError, apiService } from "#src/services/api.ts";
import { createLogger } from "#src/services/log.ts";
import { registerResetAction } from "#src/services/resets.ts";

/** A session that gets several messages at its start is named once. */
const ONE_TITLE_MS = 60_000;

const log = createLogger("TitleGen");
const asked = new Map<string, { userMessage: string; timer: ReturnType<typeof setTimeout> }>();
registerResetAction("titles", "reset", () => {
  for (const sessionId of asked.keys()) forgetTitleWish(sessionId);
});
// a server that was away has forgotten what it was asked
registerResetAction("titles", "reconnected", () => {
  for (const [sessionId, { userMessage }] of asked) request(sessionId, userMessage);
});

interface TitleWish {
  sessionId: string;
  userMessage: string;
}

/**
 * Asks the server to name a session that has no name yet after what the person wrote. The name follows by the gateway.
 * False when nothing was asked.
 */
export function triggerTitleGeneration({ sessionId, userMessage }: TitleWish): boolean {
  const user_message = userMessage.trim();
  if (!user_message || asked.has(sessionId)) return false;
  const timer = setTimeout(() => forgetTitleWish(sessionId), ONE_TITLE_MS);
  asked.set(sessionId, { userMessage: user_message, timer });
  request(sessionId, user_message);
  return true;
}

function request(sessionId: string, user_message: string): void {
  apiService
    .call(CHAT.GENERATE_TITLE(sessionId), { body: { user_message } })
    .then(({ accepted }) => {
      if (!accepted) forgetTitleWish(sessionId);
    })
    .catch((error: ApiError) => {
      log.warn("a session could not be named", sessionId.slice(0, 8), error);
      // without an answer it is asked again as soon as the server is back
      if (error.status !== 0) forgetTitleWish(sessionId);
    });
}

/** What the session was to be named after has been taken back: the next message may name it at once. */
export function forgetTitleWish(sessionId: string): void {
  clearTimeout(asked.get(sessionId)?.timer);
  asked.delete(sessionId);
}
