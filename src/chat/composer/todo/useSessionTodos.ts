import { useMemo } from "react";
import { useShallow } from "zustand/react/shallow";
import { type ContentBlock, isBlock } from "#protocol/agent/messages.ts";
import { deriveTodoState, type TodoItem } from "#protocol/agent/todo.ts";
import type { ChatMessage } from "#src/chat/runtime/types.ts";
import { useChatRuntimeStore } from "#src/chat/runtime/useChatRuntimeStore.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";

const NO_MESSAGES: readonly ChatMessage[] = [];

/** The agent's open list of tasks, with the changes of the answer that is coming in. */
export function useSessionTodos(sessionId: string): readonly TodoItem[] {
  const messages = useChatStore((state) => state.messagesBySessionId[sessionId] ?? NO_MESSAGES);
  const coming = useChatRuntimeStore(
    useShallow(({ openMessagesBySessionId }) =>
      Object.values(openMessagesBySessionId[sessionId] ?? {}).flatMap(({ message, blocks }) =>
        message.subagent_run_id
          ? []
          : blocks.flatMap(({ finalized, block }) => (finalized && concernsTodos(block) ? [block] : [])),
      ),
    ),
  );
  return useMemo(
    () =>
      deriveTodoState([
        ...messages,
        { id: "", role: "assistant", created_at: "", content_blocks_json: coming },
      ]).activeTodos,
    [messages, coming],
  );
}

/** Whether a block says something of the to-dos. Results count, too: a call that failed has changed nothing. */
const concernsTodos = (block: ContentBlock) =>
  isBlock(block, "tool_result") || (isBlock(block, "tool_use") && block.name === "todo");
