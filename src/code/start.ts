import { initSnapshotManager } from "./snapshotManager.ts";
import { initPaneStatusListener } from "./terminalPaneStatusStore.ts";

/** Once a window. */
export function start(): void {
  initPaneStatusListener();
  initSnapshotManager();
}
