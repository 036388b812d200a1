import { useTranslation } from "react-i18next";
import { enterChatSession } from "#src/chat/sessions/enterSession.ts";
import { Button } from "#src/ui/button.tsx";
import type { IMMessage } from "../messages.ts";
import { useConversation } from "../useConversations.ts";

export const isTaskUpdate = ({ metadata }: IMMessage): boolean =>
  metadata.team_space_agent_update === true && Boolean(metadata.session_id);

/** How an agent's work on a task of the project went on, and the way there. */
export function TaskUpdate({ message }: { message: IMMessage }) {
  const { t } = useTranslation("kivchat");
  const spaceId = useConversation(message.conversation_id)?.space_id ?? null;
  const open = () =>
    void enterChatSession(spaceId, message.metadata.session_id!, {
      verifySessionExists: true,
      sessionNotFoundMessage: t("agentTaskOpenFailed", "打开任务线程失败"),
      sessionFailureMessage: t("agentTaskOpenFailed", "打开任务线程失败"),
    });
  return (
    <>
      <p dir="auto" className="[overflow-wrap:anywhere] whitespace-pre-wrap">
        {message.content}
      </p>
      <Button size="small" className="mt-1" onClick={open}>
        {t("openAgentTaskThread", "打开任务线程")}
      </Button>
    </>
  );
}
