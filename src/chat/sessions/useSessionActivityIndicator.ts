import { isNobodysWord } from "#protocol/agent/messages.ts";
import type { ChatSession } from "#protocol/api/chat.ts";
import type { ChatMessage } from "#src/chat/runtime/types.ts";
import { useChatRuntimeStore } from "#src/chat/runtime/useChatRuntimeStore.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { useSessionStatus } from "./sessionStatusIcon.tsx";

/** How a conversation is doing, for a place that doesn't show it. The time is that of the last look, in milliseconds. */
export function useSessionActivityIndicator(session: ChatSession, seenUntilTs: number) {
  const { id } = session;
  const status = useSessionStatus(session);
  const completedToolCalls = useChatRuntimeStore(
    ({ runStateBySessionId }) => runStateBySessionId[id]?.completedToolCalls ?? 0,
  );
  const queuedCount = useChatRuntimeStore(
    ({ runProjectionBySessionId }) => runProjectionBySessionId[id]?.queuedRunIds.length ?? 0,
  );
  const unreadCount = useChatStore(({ messagesBySessionId }) =>
    countAnswers(messagesBySessionId[id] ?? [], seenUntilTs),
  );
  return { status, completedToolCalls, queuedCount, unreadCount };
}

/** An agent's turn may have many messages, of which people read the whole. What makes it go on isn't theirs. */
export function countAnswers(messages: readonly ChatMessage[], sinceTs: number): number {
  return messages
    .filter((message) => !isNobodysWord(message))
    .filter(
      ({ role, created_at }, place, seen) =>
        role === "assistant" &&
        seen[place + 1]?.role !== "assistant" &&
        new Date(created_at).getTime() > sinceTs,
    ).length;
}
