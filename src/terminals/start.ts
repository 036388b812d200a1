import { followAgentTerminals } from "./agents/followAgentTerminals.ts";
import { endWithTheirPlace } from "./endTerminals.ts";
import { guardPrograms } from "./guardPrograms.ts";
import { registerTerminalTabs } from "./registerTerminalTabs.ts";
import { initPaneStatusListener } from "./sessions/useTerminalPaneStatusStore.ts";
import { initSnapshotManager } from "./snapshotManager.ts";

/** Called once, when the window starts. */
export function start(): void {
  registerTerminalTabs();
  initPaneStatusListener();
  initSnapshotManager();
  followAgentTerminals();
  endWithTheirPlace();
  guardPrograms();
}
