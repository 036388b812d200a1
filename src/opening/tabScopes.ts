import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { conversationScopeKey, draftSpaceId, tabScopeKeyOf } from "#src/shell/conversationScopes.ts";

/** Where a space's tabs open: beside the conversation that it shows, or beside the one named. */
export function resolveSpaceTabScopeKey(spaceId: string, sessionId?: string | null): string {
  const { currentSessionIdBySpaceId, draftSessionBySpaceId } = useChatStore.getState();
  const shown = sessionId === undefined ? currentSessionIdBySpaceId[spaceId] : sessionId;
  return (!shown && draftSessionBySpaceId[spaceId]?.draftScopeKey) || tabScopeKeyOf(spaceId, shown);
}

/** The space to which a scope belongs; nothing for a conversation that this window doesn't know. */
export function resolveTabScopeSpaceId(scopeKey: string): string | null {
  const { sessionsBySpaceId } = useChatStore.getState();
  const spaces = Object.entries(sessionsBySpaceId);
  const listed = spaces.find(([, sessions]) =>
    sessions.some(({ id }) => conversationScopeKey(id) === scopeKey),
  );
  return listed?.[0] ?? draftSpaceId(scopeKey);
}
