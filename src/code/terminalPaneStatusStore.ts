import { create } from "zustand";
import { registerStoreReset } from "#src/services/resets.ts";
import { type PaneStatus, terminalHost } from "./terminalHost.ts";

interface PaneStatusRecord {
  status: PaneStatus;
  exitCode?: number;
}

/** Whether the process of each terminal session waits, runs or has ended. */
export const useTerminalPaneStatusStore = create<{ statuses: Readonly<Record<string, PaneStatusRecord>> }>()(
  () => ({ statuses: {} }),
);

registerStoreReset("terminal-pane-status", useTerminalPaneStatusStore);

let isListening = false;

export function initPaneStatusListener(): void {
  const { onPaneStatus, getPaneStatuses } = terminalHost();
  if (isListening || !onPaneStatus) return;
  isListening = true;
  onPaneStatus(({ sessionId, status, exitCode }) => setStatuses({ [sessionId]: { status, exitCode } }));
  getPaneStatuses?.()
    .then(({ statuses = {} }) => {
      // an event that came meanwhile is newer than this answer
      const { statuses: known } = useTerminalPaneStatusStore.getState();
      const seeds = Object.entries(statuses).filter(([sessionId]) => !known[sessionId]);
      setStatuses(Object.fromEntries(seeds.map(([sessionId, status]) => [sessionId, { status }])));
    })
    .catch(() => {
      // the next event of each session brings its status
    });
}

function setStatuses(changes: Record<string, PaneStatusRecord>): void {
  useTerminalPaneStatusStore.setState(({ statuses }) => ({ statuses: { ...statuses, ...changes } }));
}
