import type {
  TerminalAttachRequest,
  TerminalAttached,
  TerminalSize,
  TerminalSnapshot,
  TerminalStatus,
  TerminalStatusChange,
} from "#protocol/host/pty.ts";
import type { Page } from "../bridge/connectedPages.ts";
import { gatherPieces } from "./gather.ts";
import { createKeptOutput } from "./keptOutput.ts";
import type { Program } from "./program.ts";

/** How far a program may be ahead of the window in which people look at it, and when it goes on. */
const PAUSE_AHEAD = 128 * 1024;
const RESUME_AHEAD = 48 * 1024;
/** How often a terminal is looked at: soon enough for people, and seldom enough for a long build. */
const LOOK_MS = 500;

/**
 * Leaves what the last program may have switched on: its own screen, scrolling areas and styles, the mouse, reports of
 * the focus and marks around pasted text. Leaving a screen puts the caret where it was saved last: without a program's
 * own screen, that is where it stands.
 */
const LEAVE_MODES = "\x1b7\x1b[?1049l\x1b[!p\x1b[?1000;1002;1003;1004;1005;1006;1015;2004l";

/** What was kept of a terminal from an earlier life of the host. */
export interface StoredTerminal {
  snapshot?: TerminalSnapshot;
  /** What was printed after the snapshot. */
  output: string;
  cwd: string;
  exitCode?: number;
}

export interface SessionOptions extends TerminalSize, SessionEvents {
  id: string;
  accountId: string;
  cwd: string;
  isReadOnly: boolean;
  stored?: StoredTerminal | undefined;
}

export interface SessionEvents {
  tell: TellPage;
  /** Tells all pages that what the terminal does, or where, has changed. */
  onStatus(change: Omit<TerminalStatusChange, "sessionId">): void;
  /** An agent's command has ended, and nobody looks at what it printed. */
  onForgotten(): void;
}

type TellPage = (
  page: Page,
  event: "pty:onOutput" | "pty:onExit" | "pty:onUsedElsewhere",
  payload: { sessionId: string } & Record<string, unknown>,
) => void;

/** A page that shows the terminal. */
interface Viewer {
  sent: number;
  taken: number;
}

/** One terminal: what it has printed, who looks at it, and the programs that run in it one after the other. */
export function createSession(options: SessionOptions) {
  const { id, accountId, isReadOnly, stored, tell, onStatus, onForgotten } = options;
  let { cwd, cols, rows } = options;
  // no place of an earlier life is one of this life
  const start = Date.now() * 4096;
  const output = createKeptOutput(start);
  const viewers = new Map<Page, Viewer>();
  const known = new WeakSet<Page>();
  /** Where the person was last: only this page holds back the program. */
  let inUse: Page | undefined;
  let snapshot = stored?.snapshot && { ...stored.snapshot, position: start };
  let program: Program | undefined;
  let exitCode = stored?.exitCode;
  let status: TerminalStatus = "exited";
  let isPaused = false;
  let looking: NodeJS.Timeout | undefined;
  if (stored) output.add(`${stored.output}${LEAVE_MODES}\r\n`);

  const pieces = gatherPieces((text) => {
    output.add(text);
    for (const page of viewers.keys()) feed(page);
    holdBack();
  });

  function feed(page: Page) {
    const viewer = viewers.get(page);
    if (!viewer) return;
    while (viewer.sent < output.end() && viewer.sent - viewer.taken < PAUSE_AHEAD) {
      const data = output.next(viewer.sent);
      // it was too slow, and sees by the place that something is missing
      if (data === undefined) viewers.delete(page);
      viewer.sent = data === undefined ? output.end() : viewer.sent + data.length;
      tell(page, "pty:onOutput", { sessionId: id, data: data ?? "", position: viewer.sent });
    }
  }

  /** A program waits for the screen that its person looks at, and for no other. */
  function holdBack() {
    const viewer = inUse && viewers.get(inUse);
    const ahead = viewer ? output.end() - viewer.taken : 0;
    if (!isPaused && ahead > PAUSE_AHEAD) {
      isPaused = true;
      program?.pause();
    } else if (isPaused && ahead < RESUME_AHEAD) {
      isPaused = false;
      program?.resume();
    }
  }

  /** Looks soon at what runs, only where something was typed or printed: a quiet terminal costs nothing. */
  function lookSoon() {
    looking ??= setTimeout(async () => {
      // what is printed while this one looks, is looked at once more
      looking = undefined;
      const at = program;
      const found = await at?.look().catch(() => undefined);
      if (!found || at !== program) return;
      become(found.isBusy ? "running" : "idle", found.cwd);
    }, LOOK_MS).unref();
  }

  function become(next: TerminalStatus, nextCwd = cwd) {
    if (next === status && nextCwd === cwd) return;
    [status, cwd] = [next, nextCwd];
    onStatus({ status, cwd, ...(exitCode !== undefined && { exitCode }) });
  }

  function leave(page: Page) {
    viewers.delete(page);
    if (inUse === page) inUse = undefined;
    holdBack();
    forgetWhenDone();
  }

  function forgetWhenDone() {
    if (isReadOnly && !program && viewers.size === 0) onForgotten();
  }

  return {
    id,
    accountId,
    isReadOnly,
    isRunning: () => program !== undefined,
    describe: () => ({ id, cwd, status, isReadOnly }),

    /** What prints here from now on. */
    run(next: Program, from: string, firstStatus: TerminalStatus = "idle") {
      program = next;
      cwd = from;
      exitCode = undefined;
      isPaused = false;
      become(firstStatus);
      holdBack();
    },

    print(text: string) {
      pieces.add(text);
      if (!isReadOnly) lookSoon();
    },

    ended(code: number) {
      // the next shell must not find the screen of an editor that was ended
      if (!isReadOnly) pieces.add(LEAVE_MODES);
      pieces.end();
      program = undefined;
      exitCode = code;
      clearTimeout(looking);
      looking = undefined;
      become("exited");
      for (const page of viewers.keys()) tell(page, "pty:onExit", { sessionId: id, exitCode: code });
      forgetWhenDone();
    },

    attach(
      page: Page,
      { position, isBehind, ...size }: TerminalSize & Pick<TerminalAttachRequest, "position" | "isBehind">,
    ): Omit<TerminalAttached, "isNew"> {
      const isUsedElsewhere = isBehind && inUse !== undefined && inUse !== page;
      if (!isUsedElsewhere) this.use(page, size);
      const continued = position === undefined ? undefined : output.since(position);
      const isSnapshotUseful = snapshot !== undefined && snapshot.position >= output.begin();
      const shown = continued === undefined && isSnapshotUseful ? snapshot : undefined;
      const place = output.end();
      if (!known.has(page)) page.signal.addEventListener("abort", () => leave(page), { once: true });
      known.add(page);
      viewers.set(page, { sent: place, taken: place });
      return {
        ...(shown && {
          snapshot: { ansiOutput: shown.ansiOutput, cols: shown.cols, rows: shown.rows },
        }),
        output: continued ?? (shown ? output.since(shown.position)! : output.rest()),
        position: place,
        isContinued: continued !== undefined,
        isRunning: program !== undefined,
        isReadOnly,
        cwd,
        cols,
        rows,
        ...(exitCode !== undefined && { exitCode }),
        ...(isUsedElsewhere && { isUsedElsewhere }),
      };
    },

    leave,

    taken(page: Page, position: number) {
      const viewer = viewers.get(page);
      if (!viewer) return;
      viewer.taken = Math.min(Math.max(viewer.taken, position), viewer.sent);
      feed(page);
      holdBack();
    },

    /** Writes into a terminal; false for a page that doesn't show it, and where nobody can type. */
    write(page: Page, data: string): boolean {
      if (!viewers.has(page) || !program?.write) return false;
      program.write(data);
      lookSoon();
      return true;
    },

    /** The page in which the person is now gives the terminal its size. */
    use(page: Page, size: TerminalSize) {
      const isOther = size.cols !== cols || size.rows !== rows;
      if (inUse === page && !isOther) return;
      inUse = page;
      holdBack();
      ({ cols, rows } = size);
      if (isOther) program?.resize(cols, rows);
      for (const other of viewers.keys())
        if (other !== page) tell(other, "pty:onUsedElsewhere", { sessionId: id, cols, rows });
    },

    shows: (page: Page) => viewers.has(page),

    /** Keeps a terminal's screen; of several windows the one that has seen most counts. */
    keep(taken: TerminalSnapshot): boolean {
      const { position } = taken;
      if (position === undefined || position > output.end() || position < (snapshot?.position ?? start))
        return false;
      snapshot = { ...taken, position };
      return true;
    },

    stored(): StoredTerminal {
      pieces.end();
      const after = snapshot && output.since(snapshot.position);
      return {
        ...(snapshot && after !== undefined && { snapshot }),
        output: after ?? output.rest(),
        cwd,
        ...(exitCode !== undefined && { exitCode }),
      };
    },

    async end() {
      clearTimeout(looking);
      await program?.end();
    },
  };
}

export type Session = ReturnType<typeof createSession>;
