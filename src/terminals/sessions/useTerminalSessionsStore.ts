/*
 * Files the terminals of this computer under the scope of their tabs and stores that list across
 * restarts. The actions read the current list of a scope, build a new one and set it; change does
 * so for updates of a single entry and skips the write when nothing differs. Adding and moving
 * both write the scope key into the entry's spaceId as well, so the two have to be changed
 * together. When a scope moves, its terminals are filed anew through rehomeScopeSessions.
 */
import { create } from "zustand";
import { persist } from "zustand/middleware";
import { without } from "#src/services/byId.ts";
import i18n from "#src/services/i18n.ts";
import { PERSIST_KEYS, shareBetweenWindows, withPersistSafety } from "#src/services/persist.ts";
import { traceWorkspaceEvent } from "#src/shell/trace.ts";
import { onScopeMoved } from "#src/shell/useSpaceContextTabsStore.ts";
import { keepForOwner } from "./keepForOwner.ts";
import { readSessions, type SessionsBySpace, type TerminalSessionEntry } from "./readSessions.ts";

interface TerminalSessionsState {
  /** The terminals by the scope of their tabs, in the order in which they were opened. */
  sessionsBySpace: SessionsBySpace;
  addSpaceSession(
    scopeKey: string,
    id: string,
    title?: string,
    source?: TerminalSessionEntry["source"],
    cwd?: string,
    executionSpaceId?: string,
  ): void;
  removeSpaceSession(scopeKey: string, id: string): void;
  markSpaceSessionClosed(scopeKey: string, id: string): void;
  updateSpaceSessionCwd(scopeKey: string, id: string, cwd: string): void;
  /** Answers how many moved. */
  rehomeScopeSessions(fromScopeKey: string, toScopeKey: string): number;
  getSessionsBySpace(scopeKey: string): readonly TerminalSessionEntry[];
  getSessionEntry(id: string): { key: string; session: TerminalSessionEntry } | null;
}

/**
 * One shared list for scopes without terminals. A new array for each call would look like a change
 * to a component that selects it.
 */
const NONE: readonly TerminalSessionEntry[] = [];

export const defaultTerminalTitle = () => i18n.t("context:label.terminal", "终端");

/** Every terminal that has a tab or a pane on this computer. */
export const useTerminalSessionsStore = create<TerminalSessionsState>()(
  persist(
    (set, get) => {
      function change(
        scopeKey: string,
        id: string,
        update: (session: TerminalSessionEntry) => TerminalSessionEntry,
      ): boolean {
        const sessions = get().getSessionsBySpace(scopeKey);
        const next = sessions.map((session) => (session.id === id ? update(session) : session));
        // Compares by identity, so an update signals "no change" by returning the session it was
        // given. An id that is not in the scope ends here too, and subscribers are not woken for
        // nothing.
        if (next.every((session, index) => session === sessions[index])) return false;
        set(({ sessionsBySpace }) => ({ sessionsBySpace: { ...sessionsBySpace, [scopeKey]: next } }));
        return true;
      }

      return {
        sessionsBySpace: {},

        // Only a missing title gets the default; an empty string stays as it is.
        addSpaceSession(scopeKey, id, title, source = "user", cwd, executionSpaceId) {
          const sessions = get().getSessionsBySpace(scopeKey);
          // Adding an id again keeps the first entry with its title and creation time. The check
          // covers this scope alone.
          if (sessions.some((session) => session.id === id)) return;
          const added: TerminalSessionEntry = {
            id,
            spaceId: scopeKey,
            title: title ?? defaultTerminalTitle(),
            createdAt: Date.now(),
            source,
            status: "active",
            ...(cwd && { cwd }),
            ...(executionSpaceId && { executionSpaceId }),
          };
          set(({ sessionsBySpace }) => ({
            sessionsBySpace: { ...sessionsBySpace, [scopeKey]: [...sessions, added] },
          }));
          traceWorkspaceEvent("terminalSessions:add", {
            spaceId: scopeKey,
            sessionId: id,
            title: added.title,
            source,
            cwd: cwd ?? null,
            executionSpaceId: executionSpaceId ?? null,
          });
        },

        removeSpaceSession(scopeKey, id) {
          const sessions = get().getSessionsBySpace(scopeKey);
          const rest = sessions.filter((session) => session.id !== id);
          if (rest.length === sessions.length) return;
          // The key goes with its last terminal, so no empty list stays behind for the scope.
          set(({ sessionsBySpace }) => ({
            sessionsBySpace:
              rest.length > 0 ? { ...sessionsBySpace, [scopeKey]: rest } : without(sessionsBySpace, scopeKey),
          }));
        },

        markSpaceSessionClosed(scopeKey, id) {
          // A session that is closed already is returned untouched, which keeps its first closedAt
          // and writes no second trace.
          const isChanged = change(scopeKey, id, (session) =>
            session.status === "closed" ? session : { ...session, status: "closed", closedAt: Date.now() },
          );
          if (isChanged)
            traceWorkspaceEvent("terminalSessions:markClosed", { spaceId: scopeKey, sessionId: id });
        },

        updateSpaceSessionCwd: (scopeKey, id, cwd) =>
          void change(scopeKey, id, (session) => (session.cwd === cwd ? session : { ...session, cwd })),

        rehomeScopeSessions(from, to) {
          const moving = get().getSessionsBySpace(from);
          if (!from || !to || from === to || moving.length === 0) return 0;
          const there = get().getSessionsBySpace(to);
          // Where both scopes hold an id, the target's entry wins and the other is dropped. Moving
          // [a, b] to [b, c] gives [b, c, a] and answers 1.
          const added = moving.filter(({ id }) => !there.some((session) => session.id === id));
          const moved = added.map((session) => ({ ...session, spaceId: to }));
          set(({ sessionsBySpace }) => ({
            sessionsBySpace: { ...without(sessionsBySpace, from), [to]: [...there, ...moved] },
          }));
          return moved.length;
        },

        getSessionsBySpace: (scopeKey) => get().sessionsBySpace[scopeKey] ?? NONE,

        // Looks through every scope, since the caller knows just the id; the first match wins.
        getSessionEntry(id) {
          for (const [key, sessions] of Object.entries(get().sessionsBySpace)) {
            const session = sessions.find((candidate) => candidate.id === id);
            if (session) return { key, session };
          }
          return null;
        },
      };
    },
    withPersistSafety<TerminalSessionsState, Pick<TerminalSessionsState, "sessionsBySpace">>({
      name: PERSIST_KEYS.terminalSessions,
      partialize: ({ sessionsBySpace }) => ({ sessionsBySpace }),
      // The actions come from the initial state and the terminals from storage. Where readSessions
      // can make nothing of the stored value, the initial list stays.
      merge: (stored, initial) => ({
        ...initial,
        sessionsBySpace: readSessions(stored) ?? initial.sessionsBySpace,
      }),
    }),
  ),
);

shareBetweenWindows(useTerminalSessionsStore);
keepForOwner(PERSIST_KEYS.terminalSessions, useTerminalSessionsStore, ({ sessionsBySpace }) => ({
  sessionsBySpace,
}));
onScopeMoved((from, to) => useTerminalSessionsStore.getState().rehomeScopeSessions(from, to));

/** The terminal that has this id, wherever it is filed. */
export const useTerminalSession = (id: string) =>
  useTerminalSessionsStore((state) => state.getSessionEntry(id)?.session);
