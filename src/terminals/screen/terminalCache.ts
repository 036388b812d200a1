import type { FitAddon } from "@xterm/addon-fit";
import type { SearchAddon } from "@xterm/addon-search";
import type { SerializeAddon } from "@xterm/addon-serialize";
import type { Terminal } from "@xterm/xterm";
import type { TerminalSize } from "#protocol/host/pty.ts";
import type { Unsubscribe } from "#protocol/host/envelope.ts";
import type { TerminalConnection } from "./connectTerminal.ts";

/** What a pane does for the screen in it. */
export interface TerminalSurroundings {
  /** A new shell has begun below old output. */
  onRestored: () => void;
  openLink: (address: string, isOutside: boolean) => void;
}

/**
 * The screens of this window's terminals. Each lives from the first look at it until its terminal is closed; the panes
 * that show it come and go, and only take its element in. What draws them loads with the first pane.
 */
export interface TerminalCacheEntry extends Partial<TerminalSurroundings> {
  terminal: Terminal;
  fitAddon: FitAddon;
  searchAddon: SearchAddon;
  serializeAddon: SerializeAddon;
  /** The element that holds the screen, and moves from pane to pane with it. */
  element: HTMLElement;
  connection: TerminalConnection;
  cleanup: Unsubscribe[];
  /** Whether there is something new since the last snapshot. */
  dirtyForSnapshot: boolean;
  lastOutputAt: number;
  createdAt: number;
  /** What the host knows. */
  lastSyncedPtySize?: TerminalSize | undefined;
}

const entries = new Map<string, TerminalCacheEntry>();
const scrolledUp = new Set<string>();
const scrollListeners = new Map<string, Set<() => void>>();

export const getTerminalEntry = (sessionId: string) => entries.get(sessionId);
export const setTerminalEntry = (sessionId: string, entry: TerminalCacheEntry) =>
  void entries.set(sessionId, entry);
export const listCachedTerminalSessions = () => [...entries.keys()];
export const isTerminalSnapshotDirty = (sessionId: string) =>
  entries.get(sessionId)?.dirtyForSnapshot === true;

export function destroyTerminalSession(sessionId: string): void {
  const entry = entries.get(sessionId);
  entries.delete(sessionId);
  scrolledUp.delete(sessionId);
  for (const undo of entry?.cleanup ?? []) undo();
  entry?.terminal.dispose();
  entry?.element.remove();
}

export function setTerminalAtBottom(sessionId: string, isAtBottom: boolean): void {
  if (isAtBottom !== scrolledUp.has(sessionId)) return;
  if (isAtBottom) scrolledUp.delete(sessionId);
  else scrolledUp.add(sessionId);
  for (const listener of scrollListeners.get(sessionId) ?? []) listener();
}

export const isTerminalAtBottom = (sessionId: string) => !scrolledUp.has(sessionId);

export function subscribeTerminalAtBottom(sessionId: string, listener: () => void): Unsubscribe {
  const listeners = scrollListeners.get(sessionId) ?? new Set();
  scrollListeners.set(sessionId, listeners.add(listener));
  return () => {
    listeners.delete(listener);
    if (listeners.size === 0) scrollListeners.delete(sessionId);
  };
}

export const scrollTerminalToBottom = (sessionId: string) =>
  entries.get(sessionId)?.terminal.scrollToBottom();
/** What scrolled away and what stands above the prompt, which stays. */
export const clearTerminal = (sessionId: string) => entries.get(sessionId)?.terminal.clear();
export const focusTerminal = (sessionId: string) => entries.get(sessionId)?.terminal.focus();
export const getTerminalSelection = (sessionId: string) =>
  entries.get(sessionId)?.terminal.getSelection() ?? "";
export const getTerminalSearchAddon = (sessionId: string) => entries.get(sessionId)?.searchAddon;
