/*
 * Divides and closes terminal panes, and keeps the session list, the split layout, the statuses
 * and the host's processes in step while doing so. A split files the session first and takes it
 * back if the layout refuses the pane. A close clears the stores at once, so the screen reacts
 * immediately, and waits for the host to end the processes before the terminal itself is
 * destroyed.
 */
import { createLogger } from "#src/services/log.ts";
import { withTimeout } from "#src/services/flow.ts";
import type { SplitSide } from "#src/shell/splits.ts";
import { destroyTerminalSession, focusTerminal } from "../screen/terminalCache.ts";
import { killPtySessionTree } from "../sessions/killPtySessionTree.ts";
import { newSessionId } from "../sessions/sessionIds.ts";
import { useTerminalPaneStatusStore } from "../sessions/useTerminalPaneStatusStore.ts";
import { useTerminalSessionsStore } from "../sessions/useTerminalSessionsStore.ts";
import { useTerminalSplitLayoutStore } from "./useTerminalSplitLayoutStore.ts";

interface SplitRequest {
  rootSessionId: string;
  targetPaneId: string;
  side: SplitSide;
  /** The scope of the tab. */
  spaceId: string;
  defaultTitle: string;
  /** The new terminal begins in the folder of this one. */
  inheritFromSessionId?: string;
}

/** Divides a terminal's pane. Answers the new one; nothing where there is no room for it. */
export function splitTerminalPane(request: SplitRequest): string | undefined {
  const { rootSessionId, targetPaneId, side, spaceId, defaultTitle, inheritFromSessionId } = request;
  const sessionId = newSessionId("split");
  const sessions = useTerminalSessionsStore.getState();
  // The session to inherit from is looked up in the same scope; if it is not there, the new
  // terminal gets neither folder nor execution space.
  const { cwd, executionSpaceId } =
    sessions.getSessionsBySpace(spaceId).find(({ id }) => id === inheritFromSessionId) ?? {};
  sessions.addSpaceSession(spaceId, sessionId, defaultTitle, "user", cwd, executionSpaceId);
  const paneId = useTerminalSplitLayoutStore
    .getState()
    .splitPane(rootSessionId, targetPaneId, side, sessionId);
  if (!paneId) sessions.removeSpaceSession(spaceId, sessionId);
  return paneId;
}

interface CloseRequest {
  rootSessionId: string;
  paneId: string;
  sessionId: string;
  spaceId: string;
}

/** A host that hangs keeps no terminal on the screen. */
const KILL_LIMIT_MS = 5_000;

const log = createLogger("terminalSplitActions");
/**
 * Sessions whose close is under way. A second request for one returns at once, without waiting for
 * the first.
 */
const closing = new Set<string>();

export async function closeTerminalPane(request: CloseRequest): Promise<void> {
  const { rootSessionId, paneId, sessionId, spaceId } = request;
  if (closing.has(sessionId)) return;
  closing.add(sessionId);
  useTerminalSplitLayoutStore.getState().closePane(rootSessionId, paneId);
  const { panes, activePaneId = "" } = useTerminalSplitLayoutStore.getState().getLayout(rootSessionId) ?? {};
  // After the last pane has closed there is no layout, so nothing is found here and no focus
  // moves.
  const next = panes?.[activePaneId];
  // once it is drawn in the room that it has now
  if (next) requestAnimationFrame(() => focusTerminal(next.sessionId));
  useTerminalPaneStatusStore.getState().removeStatus(sessionId);
  // The entry of the root session is left in place here; only sessions that came from a split are
  // removed.
  if (sessionId !== rootSessionId) useTerminalSessionsStore.getState().removeSpaceSession(spaceId, sessionId);
  await withTimeout(killPtySessionTree(sessionId), KILL_LIMIT_MS, false);
  try {
    destroyTerminalSession(sessionId);
  } catch (error) {
    // The error goes no further, so the id still leaves the closing set; otherwise later requests
    // for it would be ignored.
    log.warn("destroyTerminalSession failed:", sessionId, error);
  }
  closing.delete(sessionId);
}
