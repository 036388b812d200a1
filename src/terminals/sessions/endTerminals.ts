import { createLogger } from "#src/services/log.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { onScopeCleared } from "#src/shell/useSpaceContextTabsStore.ts";
import { destroyTerminalSession, listCachedTerminalSessions } from "../screen/terminalCache.ts";
import { killPtySessionTree } from "./killPtySessionTree.ts";
import type { TerminalSessionEntry } from "./readSessions.ts";
import { isAgentSessionId } from "./sessionIds.ts";
import { useTerminalPaneStatusStore } from "./useTerminalPaneStatusStore.ts";
import { useTerminalSessionsStore } from "./useTerminalSessionsStore.ts";
import { useTerminalSplitLayoutStore } from "../splits/useTerminalSplitLayoutStore.ts";

const log = createLogger("Terminals");

/** Terminals that no tab shows any more. */
export function endTerminals(sessionIds: readonly string[]): void {
  const { getSessionEntry, removeSpaceSession } = useTerminalSessionsStore.getState();
  for (const sessionId of sessionIds) {
    const scopeKey = getSessionEntry(sessionId)?.key;
    if (scopeKey) removeSpaceSession(scopeKey, sessionId);
    destroyTerminalSession(sessionId);
    useTerminalPaneStatusStore.getState().removeStatus(sessionId);
    // an agent's command goes on without the tab; and nobody waits for programs that tidy up
    if (isAgentSessionId(sessionId)) continue;
    killPtySessionTree(sessionId).catch((error) => log.warn("killPtySession failed:", error));
  }
}

/** Ends terminals with the conversation or workspace in which they were opened, and their screens with the account. */
export function endWithTheirPlace(): void {
  onScopeCleared((scopeKey) => {
    endWhere(({ spaceId }) => spaceId === scopeKey);
    useTerminalSplitLayoutStore.getState().clearSpaceLayouts(scopeKey);
  });
  registerResetAction("terminals", "spaceGone", (gone) =>
    endWhere(({ executionSpaceId }) => executionSpaceId === gone),
  );
  // also when another window has closed one
  useTerminalSessionsStore.subscribe(({ getSessionEntry }) => {
    for (const id of listCachedTerminalSessions()) if (!getSessionEntry(id)) destroyTerminalSession(id);
  });
}

function endWhere(isMeant: (session: TerminalSessionEntry) => boolean): void {
  const all = Object.values(useTerminalSessionsStore.getState().sessionsBySpace).flat();
  endTerminals(all.filter(isMeant).map(({ id }) => id));
}
