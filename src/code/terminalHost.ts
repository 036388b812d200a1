import type { Unsubscribe } from "#protocol/host/envelope.ts";
import { norvane } from "#src/bridge/host.ts";

export type PaneStatus = "idle" | "running" | "exited";

export interface TerminalSnapshot {
  sessionId: string;
  /** Screen and scrollback with their colours, as text. */
  ansiOutput: string;
  cwd: string;
  cols: number;
  rows: number;
  scrollbackLines: number;
  capturedAt: number;
}

interface TerminalOperations {
  onPaneStatus(
    listener: (change: { sessionId: string; status: PaneStatus; exitCode?: number }) => void,
  ): Unsubscribe;
  getPaneStatuses(): Promise<{ success: boolean; statuses?: Record<string, PaneStatus> }>;
  snapshotSave(snapshots: TerminalSnapshot[]): Promise<unknown>;
  /** Has stored them when it returns. */
  snapshotSaveSync(snapshots: TerminalSnapshot[]): void;
}

/** What a host that runs terminals offers; any of it may be missing. */
export const terminalHost = (): Partial<TerminalOperations> =>
  (norvane()?.pty ?? {}) as Partial<TerminalOperations>;
