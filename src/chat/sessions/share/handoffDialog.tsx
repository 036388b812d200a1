/*
 * Shows the progress card of one hand-over in a dialog, with ways to share again, to close, or to
 * go to the conversation in the messages. The caller owns `open`; the dialog asks for a change
 * through `onOpenChange`. Its own state covers just the attempt to open the messages.
 */
import { Forward } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { SessionContinuationDetail } from "#protocol/api/sessionShare.ts";
import { workbench } from "#src/shell/workbenchPort.ts";
import { Button } from "#src/ui/button.tsx";
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from "#src/ui/dialog.tsx";
import { SessionContinuationCard } from "../continuationCard.tsx";

interface SharedTaskHandoffDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  /**
   * Two of its fields are read here: `id`, by which the card is told what to show, and
   * `conversation_id`, for opening the messages.
   */
  submission: SessionContinuationDetail;
  onShareAgain: () => void;
}

/** How a hand-over gets on. It goes on without the dialog, and its card stays among the messages. */
export function SharedTaskHandoffDialog({
  open,
  onOpenChange,
  submission,
  onShareAgain,
}: SharedTaskHandoffDialogProps) {
  const { t } = useTranslation("kivchat");
  const [isOpening, setOpening] = useState(false);
  const [hasFailed, setFailed] = useState(false);
  const openMessages = async () => {
    // While this is set, the primary button shows as loading and sharing again is disabled.
    // Closing by "view later" stays possible.
    setOpening(true);
    // Takes an earlier alert away before the next try, so a second failure puts a new one on the
    // page and can be announced again.
    setFailed(false);
    const isThere = await workbench().openMessages(submission.conversation_id);
    setOpening(false);
    // The dialog closes once the messages are open. Otherwise it stays, so the card can still be
    // followed here beside the alert.
    if (isThere) onOpenChange(false);
    else setFailed(true);
  };
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent className="flex flex-col gap-4">
        <DialogHeader icon={<Forward />}>
          <DialogTitle>{t("sharedTaskCard.progressTitle", "任务交接进度")}</DialogTitle>
          <DialogDescription>
            {t(
              "sharedTaskCard.progressHint",
              "交接卡已保存在你与同事的消息中，可随时查看进度、失败原因和重试。关闭此窗口不会取消传输。",
            )}
          </DialogDescription>
        </DialogHeader>
        <SessionContinuationCard continuationId={submission.id} />
        {hasFailed && (
          <p role="alert" className="text-danger">
            {t("sharedTaskCard.openMessagesFailed", "暂时无法打开消息，可在此继续查看交接进度。")}
          </p>
        )}
        <DialogFooter>
          <Button disabled={isOpening} onClick={onShareAgain}>
            {t("sharedTaskCard.shareAgain", "再次共享")}
          </Button>
          <Button onClick={() => onOpenChange(false)}>{t("sharedTaskCard.viewLater", "稍后查看")}</Button>
          <Button variant="primary" loading={isOpening} onClick={() => void openMessages()}>
            {t("sharedTaskCard.viewInMessages", "在消息中查看")}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
