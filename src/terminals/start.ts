/*
 * Sets up the terminals for a window by running their registrations and listeners one after
 * another, beginning with the tabs; nothing is awaited, so work that they start may still be going
 * on afterwards.
 */
import { followAgentTerminals } from "./agents/followAgentTerminals.ts";
import { endWithTheirPlace } from "./sessions/endTerminals.ts";
import { guardPrograms } from "./guardPrograms.ts";
import { registerTerminalTabs } from "./pane/registerTerminalTabs.ts";
import { initPaneStatusListener } from "./sessions/useTerminalPaneStatusStore.ts";
import { initSnapshotManager } from "./sessions/snapshotManager.ts";

/** Makes this room ready. Called once, when the window starts. */
export function start(): void {
  registerTerminalTabs();
  initPaneStatusListener();
  initSnapshotManager();
  followAgentTerminals();
  endWithTheirPlace();
  guardPrograms();
}
