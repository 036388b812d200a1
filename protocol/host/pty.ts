import type { Outcome, Unsubscribe } from "./envelope.ts";

/** A shell at its prompt is idle; while a program has the terminal, it is running. */
export type TerminalStatus = "idle" | "running" | "exited";

/**
 * The terminals of the person, and what agents' commands print. The host owns their output: whoever shows a terminal
 * attaches to it, for the first time, after a reload or in another window.
 */
export interface PtyOperations {
  /** Has the page hear of the terminal from now on, which gets a shell unless one runs or has ended in it. */
  attach(request: TerminalAttachRequest): Promise<Outcome<TerminalAttached>>;
  detach(sessionId: string): Promise<void>;
  /** What the page has drawn; the host lets programs print no faster than that. */
  taken(sessionId: string, position: number): Promise<void>;
  /** Writes into a terminal what was typed. Agents' terminals take none. */
  write(sessionId: string, data: string): Promise<Outcome>;
  /** The page that says its size is the one in use; the others show the terminal in that size. */
  resize(sessionId: string, cols: number, rows: number): Promise<Outcome>;
  /** Ends the shell and forgets what was printed. */
  kill(sessionId: string): Promise<Outcome>;

  list(): Promise<{ sessions: string[] }>;
  listWithStatus(): Promise<{ sessions: TerminalSessionInfo[] }>;
  has(sessionId: string): Promise<{ exists: boolean }>;
  getPaneStatuses(): Promise<{ success: boolean; statuses: Record<string, TerminalStatus> }>;

  /** Replaces what the host keeps of these terminals for their next start. */
  snapshotSave(snapshots: readonly TerminalSnapshot[]): Promise<void>;
  /** Saves snapshots for a window that closes: the message is on its way when the call returns. */
  snapshotSaveSync(snapshots: readonly TerminalSnapshot[]): void;
  /**
   * Where a dropped file or folder lies, so that programs can be given its path. Of what has none, as a pasted picture, and
   * of a file that isn't found, a copy is kept for some days, if its content came along.
   */
  pasteImage(request: PastedFile): Promise<Outcome<{ filePath: string; isCopy?: true }>>;

  onOutput(listener: (output: TerminalOutput) => void): Unsubscribe;
  onExit(listener: (exit: { sessionId: string; exitCode: number }) => void): Unsubscribe;
  /** Hears that another page uses the terminal now, in this size. */
  onUsedElsewhere(listener: (size: TerminalSize & { sessionId: string }) => void): Unsubscribe;
  onPaneStatus(listener: (change: TerminalStatusChange) => void): Unsubscribe;
  onAgentSessionCreated: SpaceSubscription<AgentSessionCreated>;
  onAgentSessionClosed: SpaceSubscription<{ spaceId: string; sessionId: string }>;
  onAutoRespondTriggered: SpaceSubscription<{ spaceId: string; sessionId: string }>;
}

export interface TerminalSize {
  cols: number;
  rows: number;
}

export interface TerminalAttachRequest extends TerminalSize {
  sessionId: string;
  /** Where a new shell begins. */
  cwd?: string;
  /** The workspace for which the terminal works. */
  spaceId?: string;
  /** How far a page that showed the terminal before has drawn it: it gets what came since. */
  position?: number;
  /** Whether to start a new shell also where the last one has ended. */
  isRestart?: boolean;
  /** Whether the person isn't in this window: the terminal keeps the size that another one gives it. */
  isBehind?: boolean;
}

export interface TerminalAttached extends TerminalSize {
  /** What the terminal shows; missing when `output` goes on behind the position of the request. */
  snapshot?: Pick<TerminalSnapshot, "ansiOutput" | "cols" | "rows">;
  output: string;
  /** The end of `output`. */
  position: number;
  /** Whether `output` goes on where the page was. */
  isContinued: boolean;
  /** Whether a shell was started. */
  isNew: boolean;
  isRunning: boolean;
  isReadOnly: boolean;
  cwd: string;
  /** The folder in which the shell should have begun, which isn't there. */
  missingCwd?: string;
  exitCode?: number;
  /** Whether another window says how large the terminal is. */
  isUsedElsewhere?: boolean;
}

/** The next piece. When `position` less its length isn't what the page has, something is missing: it attaches anew. */
export interface TerminalOutput {
  sessionId: string;
  data: string;
  /** Where the output ends. */
  position: number;
}

export interface TerminalStatusChange {
  sessionId: string;
  status: TerminalStatus;
  exitCode?: number;
  /** The folder in which the terminal's shell is now. */
  cwd?: string;
}

export interface TerminalSessionInfo {
  id: string;
  cwd: string;
  status: TerminalStatus;
  isReadOnly: boolean;
}

export interface TerminalSnapshot extends TerminalSize {
  sessionId: string;
  /** What the terminal shows and has shown, with its colours, as text. */
  ansiOutput: string;
  cwd: string;
  scrollbackLines: number;
  capturedAt: number;
  /** What the screen had drawn; missing for a command whose terminal has gone. */
  position?: number;
}

export interface PastedFile {
  /** The file's content. Without it only its place is looked for. */
  bytes?: Uint8Array;
  mimeType: string;
  /** The name of a dropped file. */
  name?: string;
  spaceId?: string;
  /** When a dropped file was changed, in milliseconds. */
  modifiedAt?: number;
  size?: number;
  /** The names of what is in a dropped folder. */
  entries?: string[];
}

export interface AgentSessionCreated {
  spaceId: string;
  sessionId: string;
  command?: string;
  description?: string;
  cwd?: string;
}

/** Each listener may be preceded by the id of the space it wants to hear of. */
type SpaceSubscription<Payload> = {
  (listener: (payload: Payload) => void): Unsubscribe;
  (spaceId: string, listener: (payload: Payload) => void): Unsubscribe;
};
