import { blocksOf } from "#src/chat/runtime/messageBlocks.ts";
import { useChatRuntimeStore } from "#src/chat/runtime/useChatRuntimeStore.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";

/** The id of the loaded message in which an agent has made a call, also while that message is coming in. */
export function messageOfCall(sessionId: string, callId: string): string | undefined {
  const open = useChatRuntimeStore.getState().openMessagesBySessionId[sessionId];
  return useChatStore
    .getState()
    .messagesBySessionId[sessionId]?.find((message) =>
      (open?.[message.id]?.blocks ?? blocksOf(message)).some(
        ({ block }) => !block.type.endsWith("tool_result") && "id" in block && block.id === callId,
      ),
    )?.id;
}
