/*
 * Shows who a conversation was handed to and opens the messages with that person. It draws nothing
 * unless one of the conversation's continuations is open, and the title depends on whether the
 * recipient's own task has been created yet.
 */
import { Forward } from "lucide-react";
import { useTranslation } from "react-i18next";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { useCanShareSession } from "#src/chat/sessions/shareSession.tsx";
import { useSessionContinuations } from "#src/chat/sessions/useSessionShares.ts";
import { workbench } from "#src/shell/workbenchPort.ts";
import { Button } from "#src/ui/button.tsx";
import { StatusNotice } from "#src/ui/notices.tsx";

/** A task that was handed over stays where it is, and says who has it now. */
export function HandedOverNotice({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation("kivchat");
  const session = useChatStore((state) => state.getSessionById(sessionId));
  const canShare = useCanShareSession(session);
  // The query is told whether the person may share this conversation. Until there is data the list
  // is empty, so no notice appears.
  const { data = [] } = useSessionContinuations(sessionId, { isWanted: canShare });
  // Takes the first open entry in the order in which the list arrives; nothing is sorted here.
  const latest = data.find(({ status }) => status === "open");
  if (!latest) return null;
  const { recipient_display_name: name, conversation_id: conversationId } = latest;
  return (
    <StatusNotice
      icon={<Forward size={16} aria-hidden />}
      title={
        latest.creation_status === "created"
          ? t("sharedTaskCard.continuedBy", "{{name}} 已接着做这个任务", { name })
          : t("sharedTaskCard.handedTo", "已交给 {{name}}，等待对方继续", { name })
      }
      actions={
        <Button size="small" onClick={() => void workbench().openMessages(conversationId)}>
          {t("sharedTaskCard.viewInMessages", "在消息中查看")}
        </Button>
      }
    />
  );
}
