import { conversationOf } from "#src/chat/runtime/subagents.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";

/** Whether the subagent that was started with this call waits for the person's leave. */
export const useIsSubagentAsking = (sessionId: string, callId: string | undefined): boolean =>
  useChatStore(
    ({ pendingApprovalBySessionId }) =>
      pendingApprovalBySessionId[conversationOf(sessionId)]?.actionRequests.some(
        ({ subagent_context: asker }) => asker && asker.parentToolCallId === callId,
      ) === true,
  );
