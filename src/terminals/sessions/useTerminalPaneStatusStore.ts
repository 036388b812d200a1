/*
 * Holds the last known status of the program in each terminal, in memory and by session id.
 * Reports reach it through initPaneStatusListener, which subscribes to the host's events and then
 * asks once for the statuses that exist already; both ways end in setStatus. A session without an
 * entry reads as "idle".
 */
import { create } from "zustand";
import type { TerminalStatus, TerminalStatusChange } from "#protocol/host/pty.ts";
import type { Unsubscribe } from "#protocol/host/envelope.ts";
import { norvane } from "#src/bridge/host.ts";
import { type ById, without } from "#src/services/byId.ts";
import { registerStoreReset } from "#src/services/resets.ts";

type TerminalPaneStatus = Omit<TerminalStatusChange, "sessionId">;

interface PaneStatusState {
  statuses: ById<TerminalPaneStatus>;
  setStatus(sessionId: string, status: TerminalStatus, exitCode?: number): void;
  removeStatus(sessionId: string): void;
  getStatus(sessionId: string): TerminalStatus;
  getAggregatedStatus(sessionIds: readonly string[]): TerminalStatus;
}

/** Whether the program of each terminal waits, runs or has ended. */
export const useTerminalPaneStatusStore = create<PaneStatusState>()((set, get) => ({
  statuses: {},
  // The entry is replaced, not merged, so an old exit code does not linger: exited with 1 and then
  // running leaves just the running status.
  setStatus: (sessionId, status, exitCode) =>
    set(({ statuses }) => ({
      statuses: { ...statuses, [sessionId]: { status, ...(exitCode !== undefined && { exitCode }) } },
    })),
  removeStatus: (sessionId) => set(({ statuses }) => ({ statuses: without(statuses, sessionId) })),
  getStatus: (sessionId) => get().statuses[sessionId]?.status ?? "idle",
  getAggregatedStatus(sessionIds) {
    const known = sessionIds.map((id) => get().statuses[id]?.status);
    // The order of this list is the precedence: one running terminal outweighs any number of
    // exited ones.
    return (["running", "exited"] as const).find((status) => known.includes(status)) ?? "idle";
  },
}));

registerStoreReset("terminal-pane-status", useTerminalPaneStatusStore);

let stopListening: Unsubscribe | undefined;

export function initPaneStatusListener(): void {
  const { onPaneStatus, getPaneStatuses } = norvane()?.pty ?? {};
  // Without a bridge nothing is remembered, so a later call can still subscribe; after a
  // subscription further calls do nothing.
  if (stopListening || !onPaneStatus) return;
  const { setStatus } = useTerminalPaneStatusStore.getState();
  stopListening = onPaneStatus(({ sessionId, status, exitCode }) => setStatus(sessionId, status, exitCode));
  getPaneStatuses?.()
    .then(({ statuses }) => {
      // an event that came meanwhile is newer than this answer
      const { statuses: known } = useTerminalPaneStatusStore.getState();
      for (const [id, status] of Object.entries(statuses)) if (!known[id]) setStatus(id, status);
    })
    .catch(() => {
      // the next event of each session brings its status
    });
}
