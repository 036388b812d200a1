import { useTranslation } from "react-i18next";
import { text } from "#src/bridge/values.ts";
import { useSessionShareStore } from "#src/chat/runtime/useSessionShareStore.ts";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { useLastGiven } from "#src/ui/useLastGiven.ts";
import { focusField } from "../composer/focusField.ts";
import type { IMMessage } from "../model/messages.ts";
import type { MessageQuestion } from "../panel/handlers.ts";
import { IMAskAgentDialog } from "./askAgentDialog.tsx";
import { recallMessage } from "./change.ts";
import { IMForwardDialog } from "./forwardDialog.tsx";

interface MessageQuestionDialogProps {
  question: MessageQuestion | null;
  onClose: () => void;
}

/** Asks about a message. The question outlasts the message's row, which may go out of sight. */
export function MessageQuestionDialog({ question, onClose }: MessageQuestionDialogProps) {
  const { t } = useTranslation("kivchat");
  const message = useLastGiven(question)?.message;
  if (!message) return null;
  return (
    <>
      <IMForwardDialog isOpen={question?.kind === "forward"} onClose={onClose} message={message} />
      <IMAskAgentDialog isOpen={question?.kind === "askAgent"} onClose={onClose} message={message} />
      <ConfirmDialog
        open={question?.kind === "recall"}
        onOpenChange={(isOpen) => !isOpen && onClose()}
        title={t("recallConfirm", "撤回此消息？")}
        description={<Loss message={message} />}
        confirmText={t("recallMessage", "撤回")}
        variant="destructive"
        onRestoreFocus={focusField}
        onConfirm={() => recallMessage(message)}
      />
    </>
  );
}

/** What goes with a message that is taken back: its file, or the share that stands behind its card. */
function Loss({ message: { id, metadata } }: { message: IMMessage }) {
  const { t } = useTranslation("kivchat");
  const shareId = text(metadata.card?.["object_id"]) ?? "";
  const share = useSessionShareStore(({ sessionShares }) => sessionShares[shareId]?.detail);
  if (metadata.file_id)
    return t("recallConfirmDescription", "所有人都将无法再看到它，其中的文件也会被删除。");
  // a task that was shared twice has two cards, and goes with the later one
  if (share?.message_id === id) return t("recallConfirmTask", "所有人都将无法再看到它，任务也不再共享。");
  return t("recallConfirmWords", "所有人都将无法再看到它。");
}
