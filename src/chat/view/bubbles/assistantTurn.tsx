import { Bot } from "lucide-react";
import { useMemo } from "react";
import { useShallow } from "zustand/react/shallow";
import { useTranslation } from "react-i18next";
import { blocksOf } from "#src/chat/runtime/messageBlocks.ts";
import { useSessionBusy } from "#src/chat/runtime/runState.ts";
import type { ChatMessage } from "#src/chat/runtime/types.ts";
import { useChatRuntimeStore } from "#src/chat/runtime/useChatRuntimeStore.ts";
import { useAgentStore } from "#src/spaces/useAgentStore.ts";
import { BlockTimeline } from "./blockTimeline.tsx";

export interface AssistantTurnProps {
  /** One for each of the agent's steps. */
  messages: readonly ChatMessage[];
  /** Its beginning stands above, with the agent's name. */
  continues: boolean;
  sessionId: string;
  tabScopeKey: string | null;
  /** Nothing stands below it in the conversation. */
  isLast: boolean;
}

/** All that an agent did and said until the person's next word. */
export function AssistantTurn({ messages, continues, sessionId, tabScopeKey, isLast }: AssistantTurnProps) {
  const isBusy = useSessionBusy(sessionId);
  const blocks = useBlocks(sessionId, messages);
  return (
    <div className="flex flex-col gap-2">
      {!continues && <AgentName message={messages[0]!} />}
      <BlockTimeline
        messages={messages}
        blocks={blocks}
        sessionId={sessionId}
        tabScopeKey={tabScopeKey}
        isLive={isBusy && isLast}
      />
    </div>
  );
}

/** Of each message; the lists stay the same while nothing in them changes. */
function useBlocks(sessionId: string, messages: readonly ChatMessage[]) {
  return useChatRuntimeStore(
    useShallow(({ openMessagesBySessionId }) => {
      const open = openMessagesBySessionId[sessionId];
      return messages.map((message) => open?.[message.id]?.blocks ?? blocksOf(message));
    }),
  );
}

function AgentName({ message }: { message: ChatMessage }) {
  const { t } = useTranslation("chat");
  const agent = useAgentStore(({ agents, selectedAgent }) =>
    message.agent_id ? (agents[message.agent_id] ?? selectedAgent) : selectedAgent,
  );
  const name = useMemo(
    () => message.agent_name || agent?.name || t("message.assistant", "AI 助手"),
    [message, agent, t],
  );
  return (
    <div className="flex items-center gap-2">
      <span className="flex size-8 items-center justify-center rounded-full bg-primary/18 text-primary">
        <Bot size={20} strokeWidth={1.6} aria-hidden />
      </span>
      <b className="font-semibold">{name}</b>
    </div>
  );
}
