import { followAgentTerminals } from "./agents/followAgentTerminals.ts";
import { guardPrograms } from "./guardPrograms.ts";
import { registerTerminalTabs } from "./registerTerminalTabs.ts";
import { destroyTerminalSession, listCachedTerminalSessions } from "./screen/terminalCache.ts";
import { initPaneStatusListener } from "./sessions/useTerminalPaneStatusStore.ts";
import { useTerminalSessionsStore } from "./sessions/useTerminalSessionsStore.ts";
import { initSnapshotManager } from "./snapshotManager.ts";

/** Called once, when the window starts. */
export function start(): void {
  registerTerminalTabs();
  initPaneStatusListener();
  initSnapshotManager();
  followAgentTerminals();
  followSessions();
  guardPrograms();
}

/** A terminal that was closed in another window, or whose account has ended, leaves no screen here. */
function followSessions(): void {
  useTerminalSessionsStore.subscribe(({ getSessionEntry }) => {
    for (const id of listCachedTerminalSessions()) if (!getSessionEntry(id)) destroyTerminalSession(id);
  });
}
