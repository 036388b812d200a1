import { norvane } from "#src/bridge/host.ts";
import { createLogger } from "#src/services/log.ts";

const log = createLogger("Chat");

/**
 * Stops the agents of conversations that their person doesn't see any more: an agent that went on there would work
 * unwatched.
 */
export function stopAgents(sessionIds: readonly string[]): void {
  for (const sessionId of sessionIds)
    norvane()
      ?.agentEngine?.abortRun?.(sessionId, { entirely: true })
      .catch((error) => log.warn("an agent that nobody sees did not stop:", error));
}
