import { useTranslation } from "react-i18next";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { useLastGiven } from "#src/ui/useLastGiven.ts";
import { focusField } from "../composer/focusField.ts";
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
        description={t("recallConfirmDescription", "所有人都将无法再看到它，其中的文件也会被删除。")}
        confirmText={t("recallMessage", "撤回")}
        variant="destructive"
        onRestoreFocus={focusField}
        onConfirm={() => recallMessage(message)}
      />
    </>
  );
}
