import { createLogger } from "#src/services/log.ts";
import { type TerminalSnapshot, terminalHost } from "./terminalHost.ts";

/** Keeps the terminals' last output with the host, so that it shows again after a restart. */

const SAVE_INTERVAL_MS = 15_000;
/** What a closing window has time for. */
const SAVED_AT_UNLOAD = 5;

const log = createLogger("SnapshotManager");
let takeChanged: () => TerminalSnapshot[] = () => [];
let isRunning = false;

/** The terminals say what has changed since they were last asked. */
export function setTerminalSnapshotSource(source: () => TerminalSnapshot[]): void {
  takeChanged = source;
}

export function initSnapshotManager(): void {
  if (isRunning) return;
  isRunning = true;
  setInterval(() => void saveChanged(), SAVE_INTERVAL_MS);
  window.addEventListener("beforeunload", () => {
    const save = terminalHost().snapshotSaveSync;
    const snapshots = save ? takeChanged() : [];
    if (snapshots.length > 0) save?.(snapshots.slice(0, SAVED_AT_UNLOAD));
  });
}

async function saveChanged(): Promise<void> {
  const save = terminalHost().snapshotSave;
  const snapshots = save ? takeChanged() : [];
  if (!save || snapshots.length === 0) return;
  try {
    await save(snapshots);
  } catch (error) {
    log.warn("保存快照失败:", error);
  }
}
