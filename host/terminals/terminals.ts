/*
 * Holds the host's terminals in one map by id and carries out what windows ask of them. Attaching
 * finds the session, or opens one with what storage has of it, and starts a shell where one is
 * due; the shell then prints into the session, which tells the pages. Attaching and killing wait
 * their turn for each id, while writing and resizing go straight to the session. Sessions of
 * several accounts can share the map, so requests compare the owner or rely on the page having
 * attached. Closing the host stores sessions for the next start, whereas signing out removes them.
 */
import type { AuthChange } from "#protocol/host/auth.ts";
import type { Outcome } from "#protocol/host/envelope.ts";
import type {
  PtyOperations,
  TerminalAttached,
  TerminalAttachRequest,
  TerminalSize,
  TerminalSnapshot,
} from "#protocol/host/pty.ts";
import type { ConnectedPages, Page } from "../bridge/connectedPages.ts";
import { attempt, HostFailure } from "../core/failure.ts";
import { createQueues } from "../core/queue.ts";
import { findDropped, findDroppedFile } from "../files/findDropped.ts";
import { watchAgentCommands } from "./agentCommands.ts";
import { createSession, type Session, type SessionEvents, type SessionOptions } from "./session.ts";
import { startShell } from "./shell.ts";
import { createTerminalStorage } from "./storage.ts";

/**
 * Account and environment are functions because both can change while the host runs: they are
 * asked again at each request and each start of a shell.
 */
export interface TerminalsOptions {
  /** The folder below which each account has its own. */
  accounts: string;
  pages: ConnectedPages;
  /** The person whose windows these are; empty while nobody is signed in. */
  accountId(): Promise<string>;
  /** What the person's own shell sets, and nothing of Norvane. */
  environment(): Promise<Readonly<Record<string, string>>>;
}

/** The host's part of the namespace `pty`, without its events. */
type TerminalOperations = {
  /**
   * Mapping a name to never drops it, so names that begin with "on" go and the calls that windows
   * make stay.
   */
  [Name in keyof PtyOperations as Name extends `on${string}` ? never : Name]: PtyOperations[Name];
};

/**
 * Sizes are rounded down and held between these two: 5 columns become 20 and 90.7 become 90. Zero
 * or NaN first becomes 80 columns or 24 rows.
 */
const SMALLEST: TerminalSize = { cols: 20, rows: 4 };
const LARGEST: TerminalSize = { cols: 1_000, rows: 500 };
/**
 * Limits copies only; a file found on this computer is answered by its path, whatever its size.
 */
const MAX_FILE_BYTES = 50 * 1024 * 1024;

/** The terminals of this computer's person. They belong to an account, and end with it; windows only show them. */
export function createTerminals(options: TerminalsOptions) {
  const { accounts, pages, accountId, environment } = options;
  const sessions = new Map<string, Session>();
  const storage = createTerminalStorage(accounts);
  const inTurn = createQueues();

  return {
    /** Shows the commands that agents run. */
    watchCommand: watchAgentCommands({ pages, open }),

    operationsFor: (page: Page): TerminalOperations => ({
      // In turn, because attaching waits several times between looking for a session and running
      // its shell. Two windows that ask for the same new id at once would otherwise each start
      // one.
      attach: (request) => attempt(() => inTurn(request.sessionId, () => attach(page, request))) as never,
      detach: async (id) => sessions.get(id)?.leave(page),
      taken: async (id, position) => sessions.get(id)?.taken(page, position),
      write: async (id, data) => told(sessions.get(id)?.write(page, data)),
      async resize(id, cols, rows) {
        const session = sessions.get(id);
        // A window that doesn't show the terminal must not change its size; for one that does,
        // resizing also makes it the window in use.
        if (session?.shows(page)) session.use(page, within({ cols, rows }));
        return told(session?.shows(page));
      },
      kill: (id) => inTurn(id, () => kill(id)),

      list: async () => ({ sessions: (await own()).map(({ id }) => id) }),
      listWithStatus: async () => ({ sessions: (await own()).map((session) => session.describe()) }),
      has: async (id) => ({ exists: (await own()).some((session) => session.id === id) }),
      getPaneStatuses: async () => ({
        success: true,
        statuses: Object.fromEntries((await own()).map((session) => [session.id, session.describe().status])),
      }),

      snapshotSave: keep,
      snapshotSaveSync: keep,
      pasteImage: (file) =>
        attempt(async () => {
          // The default for size reads bytes, so bytes has to come first in this pattern.
          const { name, bytes, size = bytes?.length, modifiedAt, entries } = file;
          // A picture without a name has no original to look for. A folder is sought by its
          // entries, a file by size and time, and with either of these missing the search is
          // skipped.
          const original = !name
            ? null
            : entries
              ? await findDropped({ name, entries })
              : size !== undefined && modifiedAt !== undefined
                ? await findDroppedFile({ name, size, modifiedAt })
                : null;
          // whoever edits a copy would lose their work
          if (original) return { filePath: original };
          if (!bytes) throw new HostFailure("NOT_FOUND", "Nothing like it was found.");
          if (bytes.length > MAX_FILE_BYTES) throw new HostFailure("TOO_LARGE", "The file is too large.");
          return { filePath: await storage.keepFile(await accountId(), { ...file, bytes }), isCopy: true };
        }) as never,
    }),

    /** Ends the shells of somebody who signs out, with all that they have printed. */
    followAccount(change: AuthChange) {
      // whose sign-in has run out will be back
      if (change.kind === "signed-out" && change.reason === "token_refresh_failed") return;
      // Attaching refuses an empty account, so after a sign-out "" matches no session opened that
      // way, and all of those end.
      const current = change.kind === "signed-out" ? "" : change.user?.id;
      const others = [...sessions.values()].filter((session) => session.accountId !== current);
      for (const session of others) {
        // Leaves the map before it ends, so that no request reaches a shell that is on its way
        // out.
        sessions.delete(session.id);
        void session.end();
      }
      const owners = new Set(others.map((session) => session.accountId));
      // When another person takes over without a sign-out, the earlier one's shells end but their
      // stored terminals stay.
      if (change.kind === "signed-out") for (const owner of owners) void storage.removeAll(owner);
    },

    /** What was printed shows again at the next start. */
    async close() {
      await Promise.all([...sessions.values()].map(leaveBehind));
    },
  };

  async function own(): Promise<Session[]> {
    const current = await accountId();
    return [...sessions.values()].filter((session) => session.accountId === current);
  }

  async function attach(page: Page, request: TerminalAttachRequest): Promise<TerminalAttached> {
    const { sessionId, position, isRestart = false, isBehind = false } = request;
    const current = await accountId();
    if (!current) throw new HostFailure("SIGNED_OUT", "Nobody is signed in.");
    const size = within(request);
    const known = sessions.get(sessionId);
    if (known && known.accountId !== current)
      throw new HostFailure("PERMISSION_DENIED", "This terminal belongs to somebody else.");

    const isOfAgent = sessionId.startsWith("agent-");
    const session =
      known ?? (await comeBack(sessionId, current, { ...size, cwd: request.cwd ?? "" }, isOfAgent));
    // An unknown terminal gets a shell at once. A known one whose shell has ended gets another
    // only on isRestart, so a reloaded window doesn't revive it, and one that runs is left alone.
    // Agents' terminals never get a shell.
    const isNew = !isOfAgent && !session.isRunning() && (!known || isRestart);
    // Runs before the session is attached, so that the answer already describes the new shell.
    const missingCwd = isNew ? await runShell(session, request, size) : undefined;
    return {
      ...session.attach(page, { ...size, isBehind, ...(position !== undefined && { position }) }),
      isNew,
      ...(missingCwd && { missingCwd }),
    };
  }

  /** A terminal that this host doesn't know yet, with what an earlier one has left of it. */
  async function comeBack(
    id: string,
    owner: string,
    at: TerminalSize & { cwd: string },
    isReadOnly: boolean,
  ) {
    const stored = (await storage.read(owner, id)) ?? undefined;
    // The stored folder wins over the requested one; || rather than ?? lets an empty one give way
    // too.
    return open({ id, accountId: owner, ...at, cwd: stored?.cwd || at.cwd, isReadOnly, stored });
  }

  function open(about: Omit<SessionOptions, keyof SessionEvents>): Session {
    const session = createSession({
      ...about,
      tell: pages.emitTo,
      onForgotten: () => void sessions.delete(about.id),
      onStatus: (change) => pages.emit("pty:onPaneStatus", { sessionId: about.id, ...change }),
    });
    // Replaces whatever had this id, so attach comes here only for ids that the map doesn't hold.
    sessions.set(about.id, session);
    return session;
  }

  /** Runs a shell, and answers the folder in which it should have begun, where that isn't there. */
  async function runShell(session: Session, request: TerminalAttachRequest, size: TerminalSize) {
    const shell = await startShell({
      ...size,
      cwd: session.describe().cwd || request.cwd,
      environment: await environment(),
      onOutput: session.print,
      onExit: session.ended,
    });
    // Passes on the folder that the shell really got, which is the home folder where the wanted
    // one is missing.
    session.run(shell, shell.cwd);
    return shell.missingCwd;
  }

  async function kill(id: string): Promise<Outcome> {
    const session = sessions.get(id);
    const current = await accountId();
    if (session && session.accountId !== current) return told(false);
    // Taken out before the wait for its end, which can last as long as the shell's grace.
    sessions.delete(id);
    await session?.end();
    // Also done for an id without a session: a terminal stored by an earlier host loses its file,
    // though the answer is then a refusal.
    await storage.remove(current, id);
    return told(session !== undefined);
  }

  async function leaveBehind(session: Session) {
    const { id, accountId: owner } = session;
    sessions.delete(id);
    // Taken before the session ends, so the stored state is that of the terminal as it was left.
    const stored = session.stored();
    // of agents' commands only what people have looked at
    const isWanted = !session.isReadOnly || stored.snapshot;
    const written = isWanted ? storage.write(owner, id, stored) : undefined;
    await Promise.all([written, session.end()]);
  }

  // Three cases: a session of this person is stored if it accepts the snapshot, an agent's
  // terminal that is no longer in the map is stored from the snapshot alone, and anything else is
  // passed over without an error.
  async function keep(snapshots: readonly TerminalSnapshot[]) {
    const current = await accountId();
    for (const snapshot of snapshots) {
      const { sessionId, ansiOutput, cwd } = snapshot;
      const session = sessions.get(sessionId);
      if (session) {
        const isKept = session.accountId === current && session.keep(snapshot);
        if (isKept) await storage.write(current, sessionId, session.stored());
      } else if (sessionId.startsWith("agent-") && current) {
        await storage.write(current, sessionId, { output: ansiOutput, cwd });
      }
    }
  }
}

/** A window may be too small for any program while it is being made. */
const within = ({ cols, rows }: TerminalSize): TerminalSize => ({
  cols: Math.min(Math.max(Math.floor(cols) || 80, SMALLEST.cols), LARGEST.cols),
  rows: Math.min(Math.max(Math.floor(rows) || 24, SMALLEST.rows), LARGEST.rows),
});

/**
 * An undefined answer, as from an id without a session, counts as a refusal.
 */
const told = (isDone: boolean | undefined): Outcome =>
  isDone ? { success: true } : { success: false, error: "No terminal takes this here." };
