/*
 * Draws an agent's update on a task: the outcome if there is one, the message's text, and a button
 * that leads on. The conversation gives the space, the metadata gives session, task and owner, and
 * the click decides between the project's task and the chat session.
 */
import { useTranslation } from "react-i18next";
import { useAuthStore } from "#src/accounts/authStore.ts";
import { enterChatSession } from "#src/chat/sessions/enterSession.ts";
import { openProjectTask } from "#src/spaces/useProjectStore.ts";
import { Button } from "#src/ui/button.tsx";
import type { IMMessage } from "../model/messages.ts";
import { useOfConversation } from "../useConversations.ts";

const OUTCOMES = {
  completed: "taskOutcome.completed",
  failed: "taskOutcome.failed",
} as const;

/**
 * TaskUpdate counts on this check: it hands `session_id` on as present, which holds for messages
 * that pass here.
 */
export const isTaskUpdate = ({ metadata }: IMMessage): boolean =>
  metadata.team_space_agent_update === true && Boolean(metadata.session_id);

/**
 * How an agent's work on a task of the project went on, and the way there: to the work itself only for whoever it
 * belongs to.
 */
export function TaskUpdate({ message }: { message: IMMessage }) {
  const { t } = useTranslation("kivchat");
  const spaceId = useOfConversation(message.conversation_id, ({ space_id: id }) => id) ?? null;
  const ownId = useAuthStore((state) => state.user?.id);
  const { session_id: sessionId, task_id: taskId, task_owner_id: ownerId, task_outcome } = message.metadata;
  const open = () => {
    // Needs both ids and an owner other than the signed-in person. With owner "a" and reader "b"
    // the project's task opens; for "a" the session does, checked first for whether it still
    // exists.
    if (spaceId && taskId && ownerId !== ownId) return openProjectTask(spaceId, taskId);
    void enterChatSession(spaceId, sessionId!, {
      verifySessionExists: true,
      sessionNotFoundMessage: t("agentTaskOpenFailed", "打开任务线程失败"),
      sessionFailureMessage: t("agentTaskOpenFailed", "打开任务线程失败"),
    });
  };
  return (
    <>
      {task_outcome && <p className="text-sm text-muted">{t(OUTCOMES[task_outcome])}</p>}
      <p dir="auto" className="[overflow-wrap:anywhere] whitespace-pre-wrap">
        {message.content}
      </p>
      <Button size="small" className="mt-1" onClick={open}>
        {t("openAgentTaskThread", "打开任务线程")}
      </Button>
    </>
  );
}
