import { CHAT } from "#protocol/api/chat.ts";
import { apiService } from "#src/services/api.ts";
import { createLogger } from "#src/services/log.ts";
import { registerResetAction } from "#src/services/resets.ts";

/** A session that gets several messages at its start is named once. */
const ONE_TITLE_MS = 60_000;

const log = createLogger("TitleGen");
const asked = new Map<string, ReturnType<typeof setTimeout>>();
registerResetAction("titles", "reset", () => {
  for (const sessionId of asked.keys()) forget(sessionId);
});

/**
 * Asks the server to name a session after what the person wrote. The name follows by the gateway. `force` also
 * replaces one that the session has. False when nothing was asked.
 */
export function triggerTitleGeneration({
  sessionId,
  userMessage,
  force = false,
}: {
  sessionId: string;
  userMessage: string;
  force?: boolean;
}): boolean {
  const user_message = userMessage.trim();
  if (!user_message || (!force && asked.has(sessionId))) return false;
  if (!force)
    asked.set(
      sessionId,
      setTimeout(() => forget(sessionId), ONE_TITLE_MS),
    );
  apiService
    .call(CHAT.GENERATE_TITLE(sessionId), { body: { user_message, force } })
    .then(({ accepted }) => {
      if (!accepted && !force) forget(sessionId);
    })
    .catch((error) => {
      log.warn("a session could not be named", sessionId.slice(0, 8), error);
      if (!force) forget(sessionId);
    });
  return true;
}

function forget(sessionId: string): void {
  clearTimeout(asked.get(sessionId));
  asked.delete(sessionId);
}
