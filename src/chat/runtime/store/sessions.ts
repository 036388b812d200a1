import type { ChatSession } from "#protocol/api/chat.ts";
import type { ById } from "#src/services/byId.ts";
import { inSessionOrder } from "../sessionOrder.ts";
import { mergeSessionRecord } from "../sessionRecord.ts";
import type { SliceAccess } from "./slice.ts";

interface SessionPage {
  sessions: readonly ChatSession[];
  /** Whether older sessions exist than these. */
  hasMore: boolean;
}

export interface SessionsSlice {
  /** The list of the space that the person is in. Whoever changes that one below, or the space, needn't care. */
  sessions: readonly ChatSession[];
  /** A space that was never loaded has no entry. */
  sessionsBySpaceId: ById<readonly ChatSession[]>;
  /** Whether older sessions exist than those that a space's list has. */
  hasMoreSessionsBySpaceId: ById<boolean>;
  /** The session on screen; null for a new task. */
  currentSessionId: string | null;
  currentSessionIdBySpaceId: ById<string | null>;
  /** Spaces that show a new task: the scope of its draft. */
  draftSessionBySpaceId: ById<{ draftScopeKey: string }>;
  /** Whether the lists of the last time are back from storage. */
  sessionsHydrated: boolean;
  isLoading: boolean;

  /** Sets the sessions of many spaces at once, so that nobody hears of each alone. */
  setSessionPages(pages: ById<SessionPage>): void;
  /** Puts a session into a space's list, or its newer record over the one that stands there. */
  upsertSessionInSpace(spaceId: string, session: ChatSession): void;
  removeSessionFromSpace(spaceId: string, sessionId: string): void;
  /** Changes the session wherever it is listed. */
  updateSessionInCaches(sessionId: string, patch: Partial<ChatSession>): void;
  updateSessionTitleInCaches(sessionId: string, title: string, patch?: Partial<ChatSession>): void;
  setCurrentSessionForSpace(spaceId: string, sessionId: string | null, isForeground: boolean): void;
  setDraftForSpace(spaceId: string, draftScopeKey: string | null): void;
  getSessionById(sessionId: string): ChatSession | undefined;
}

export function sessionsSlice({ get, set }: SliceAccess): SessionsSlice {
  const writeList = (spaceId: string, change: (list: readonly ChatSession[]) => readonly ChatSession[]) =>
    set((state) => {
      const before = state.sessionsBySpaceId[spaceId] ?? [];
      const after = change(before);
      if (after === before) return state;
      return { sessionsBySpaceId: { ...state.sessionsBySpaceId, [spaceId]: after } };
    });

  return {
    sessions: [],
    sessionsBySpaceId: {},
    hasMoreSessionsBySpaceId: {},
    currentSessionId: null,
    currentSessionIdBySpaceId: {},
    draftSessionBySpaceId: {},
    sessionsHydrated: false,
    isLoading: false,

    setSessionPages: (pages) =>
      set((state) => {
        const lists = Object.entries(pages).map(([spaceId, { sessions }]) => [spaceId, sessions] as const);
        const rests = Object.entries(pages).map(([spaceId, { hasMore }]) => [spaceId, hasMore] as const);
        return {
          sessionsBySpaceId: { ...state.sessionsBySpaceId, ...Object.fromEntries(lists) },
          hasMoreSessionsBySpaceId: { ...state.hasMoreSessionsBySpaceId, ...Object.fromEntries(rests) },
        };
      }),

    upsertSessionInSpace: (spaceId, session) =>
      writeList(spaceId, (list) => {
        const others = list.filter(({ id }) => id !== session.id);
        const known = list.find(({ id }) => id === session.id);
        return inSessionOrder([...others, mergeSessionRecord(known, session)]);
      }),

    removeSessionFromSpace: (spaceId, sessionId) =>
      writeList(spaceId, (list) =>
        list.some(({ id }) => id === sessionId) ? list.filter(({ id }) => id !== sessionId) : list,
      ),

    updateSessionInCaches(sessionId, patch) {
      for (const spaceId of Object.keys(get().sessionsBySpaceId))
        writeList(spaceId, (list) => withPatch(list, sessionId, patch));
    },

    updateSessionTitleInCaches: (sessionId, title, patch) =>
      get().updateSessionInCaches(sessionId, { ...patch, title }),

    setCurrentSessionForSpace: (spaceId, sessionId, isForeground) =>
      set((state) => ({
        currentSessionIdBySpaceId: { ...state.currentSessionIdBySpaceId, [spaceId]: sessionId },
        ...(isForeground && { currentSessionId: sessionId }),
      })),

    setDraftForSpace: (spaceId, draftScopeKey) =>
      set(({ draftSessionBySpaceId: { [spaceId]: _before, ...others } }) => ({
        draftSessionBySpaceId: draftScopeKey ? { ...others, [spaceId]: { draftScopeKey } } : others,
      })),

    getSessionById(sessionId) {
      const { sessions, sessionsBySpaceId } = get();
      const isIt = ({ id }: ChatSession) => id === sessionId;
      return sessions.find(isIt) ?? Object.values(sessionsBySpaceId).flat().find(isIt);
    },
  };
}

function withPatch(
  list: readonly ChatSession[],
  sessionId: string,
  patch: Partial<ChatSession>,
): readonly ChatSession[] {
  const known = list.find(({ id }) => id === sessionId);
  const isNew =
    known && Object.entries(patch).some(([name, value]) => known[name as keyof ChatSession] !== value);
  if (!isNew) return list;
  const changed = list.map((session) => (session === known ? { ...session, ...patch } : session));
  return "last_message_at" in patch ? inSessionOrder(changed) : changed;
}
