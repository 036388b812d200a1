import { create } from "zustand";
import { persist } from "zustand/middleware";
import type { ChatSession } from "#protocol/api/chat.ts";
import { type ById, keepEntries, without } from "#src/services/byId.ts";
import { createLogger } from "#src/services/log.ts";
import { PERSIST_KEYS, withPersistSafety } from "#src/services/persist.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { lastActivity } from "./sessionOrder.ts";
import { stopAgents } from "./stopAgents.ts";
import { type MessagesSlice, messagesSlice } from "./store/messages.ts";
import { type NavigationSlice, navigationSlice } from "./store/navigation.ts";
import { keepPlaces, readPlaces } from "./store/places.ts";
import { type QuestionsSlice, questionsSlice } from "./store/questions.ts";
import { type SendingSlice, sendingSlice } from "./store/sending.ts";
import { type SessionsSlice, sessionsSlice } from "./store/sessions.ts";
import { evictSessionBatch } from "./useChatRuntimeStore.ts";

export interface ChatState
  extends SessionsSlice, MessagesSlice, QuestionsSlice, SendingSlice, NavigationSlice {
  /** Drops everything about these sessions. */
  forgetSessions(sessionIds: readonly string[]): void;
  /** Drops what is kept for an organisation: the named spaces, and all others whose sessions are its own. */
  purgeOrganizationSpaces(organizationId: string, spaceIds?: readonly string[]): void;
}

/** What a start shows before the server has answered. */
type Kept = Pick<ChatState, "sessionsBySpaceId">;

/** Sessions that the next start shows before the server has answered. More would only take time and room. */
const KEPT_SESSIONS = 500;
const KEEP_AFTER_MS = 500;

/** The lists that were active last; the same object for the same ones. */
function firstLists(lists: SessionLists): SessionLists {
  if (lists === kept?.of) return kept.lists;
  const latest = (list: readonly ChatSession[]) => (list[0] ? lastActivity(list[0]) : 0);
  const newestFirst = Object.entries(lists).toSorted(([, one], [, other]) => latest(other) - latest(one));
  let room = KEPT_SESSIONS;
  const first = newestFirst.flatMap(([spaceId, list]) => {
    const sessions = list.length > room ? list.slice(0, room) : list;
    room -= sessions.length;
    return sessions.length > 0 || list.length === 0 ? [[spaceId, sessions] as const] : [];
  });
  kept = { of: lists, lists: Object.fromEntries(first) };
  return kept.lists;
}

type SessionLists = ChatState["sessionsBySpaceId"];
let kept: { of: SessionLists; lists: SessionLists } | undefined;

const log = createLogger("Chat");

/**
 * The conversations with agents: their lists, messages, open questions and what is being sent. It holds state and
 * plain writers; loading, selecting and sending are functions of the chat's other rooms.
 */
export const useChatStore = create<ChatState>()(
  persist(
    (set, get) => {
      const access = { get, set };
      return {
        ...sessionsSlice(access),
        ...messagesSlice(access),
        ...questionsSlice(access),
        ...sendingSlice(access),
        ...navigationSlice(access),

        forgetSessions(sessionIds) {
          set((state) => withoutSessions(state, sessionIds));
          evictSessionBatch(sessionIds);
        },

        purgeOrganizationSpaces(organizationId, spaceIds = []) {
          const isLost = (spaceId: string, sessions: ChatState["sessions"]) =>
            spaceIds.includes(spaceId) ||
            (sessions.length > 0 && sessions.every((session) => session.organization_id === organizationId));
          dropSpaces(isLost);
        },
      };
    },
    withPersistSafety<ChatState, Kept>({
      name: PERSIST_KEYS.chat,
      version: 1,
      settleMs: KEEP_AFTER_MS,
      partialize: ({ sessionsBySpaceId }) => ({ sessionsBySpaceId: firstLists(sessionsBySpaceId) }),
      merge: (kept, initial) => ({
        ...initial,
        ...(kept as Partial<Kept>),
        ...readPlaces(),
        sessionsHydrated: true,
      }),
    }),
  ),
);

useChatStore.subscribe((state, before) => {
  const isSame =
    state.currentSessionIdBySpaceId === before.currentSessionIdBySpaceId &&
    state.draftSessionBySpaceId === before.draftSessionBySpaceId;
  if (!isSame) keepPlaces(state);
});

/** One list for all spaces without sessions, so that nobody is told of a change where there is none. */
const NO_SESSIONS: readonly ChatSession[] = [];

function showSelectedList(): void {
  const { selectedSpace } = useSpaceStore.getState();
  const { sessions, sessionsBySpaceId } = useChatStore.getState();
  const selected = (selectedSpace && sessionsBySpaceId[selectedSpace.id]) ?? NO_SESSIONS;
  if (selected !== sessions) useChatStore.setState({ sessions: selected });
}
useChatStore.subscribe(showSelectedList);
useSpaceStore.subscribe(showSelectedList);

// nothing is stored of the next person: their lists count as read back at once
registerResetAction("chat", "reset", () => {
  useChatStore.setState({ ...useChatStore.getInitialState(), sessionsHydrated: true }, true);
});
registerResetAction("chat", "organizationLost", (organizationId) =>
  useChatStore.getState().purgeOrganizationSpaces(organizationId),
);
registerResetAction("chat", "spaceGone", async (spaceId) => {
  // whoever is in there first goes on elsewhere, and takes along what they were writing
  await Promise.resolve();
  dropSpaces((id) => id === spaceId);
});

function dropSpaces(isGone: (spaceId: string, sessions: ChatState["sessions"]) => boolean): void {
  const { sessionsBySpaceId, forgetSessions } = useChatStore.getState();
  const gone = Object.entries(sessionsBySpaceId).filter(([spaceId, sessions]) => isGone(spaceId, sessions));
  if (gone.length === 0) return;

  const sessionIds = gone.flatMap(([, sessions]) => sessions.map(({ id }) => id));
  stopAgents(sessionIds);
  const withoutGone = <Value>(map: ById<Value>) =>
    gone.reduce((rest, [spaceId]) => without(rest, spaceId), map);
  useChatStore.setState((state) => ({
    sessionsBySpaceId: withoutGone(state.sessionsBySpaceId),
    hasMoreSessionsBySpaceId: withoutGone(state.hasMoreSessionsBySpaceId),
    currentSessionIdBySpaceId: withoutGone(state.currentSessionIdBySpaceId),
    draftSessionBySpaceId: withoutGone(state.draftSessionBySpaceId),
  }));
  forgetSessions(sessionIds);
  log.info("Dropped the conversations of spaces that are gone", {
    spaces: gone.length,
    sessions: sessionIds.length,
  });
}

/** Everything that the store keeps by session: the compiler asks for whatever is missing here. */
const MAPS_BY_SESSION: Record<Extract<keyof ChatState, `${string}BySessionId`>, true> = {
  messagesBySessionId: true,
  hasMoreBySessionId: true,
  isLoadingMoreBySessionId: true,
  pendingApprovalBySessionId: true,
  approvalSubmittingBySessionId: true,
  pendingAskUserBySessionId: true,
  askUserSubmittingBySessionId: true,
  sendInFlightBySessionId: true,
  hostPendingSendsBySessionId: true,
  lastContextSyncFingerprintBySessionId: true,
};

function withoutSessions(state: ChatState, sessionIds: readonly string[]): Partial<ChatState> {
  const ids = new Set(sessionIds);
  const isKept = (id: string) => !ids.has(id);
  const names = Object.keys(MAPS_BY_SESSION) as (keyof typeof MAPS_BY_SESSION)[];
  const maps = Object.fromEntries(
    names.map((name) => [name, keepEntries<unknown>(state[name], isKept)]),
  ) as Partial<ChatState>;
  return {
    ...maps,
    ...(state.currentSessionId && !isKept(state.currentSessionId) && { currentSessionId: null }),
  };
}
