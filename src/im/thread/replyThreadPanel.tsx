import { use, useRef } from "react";
import { useTranslation } from "react-i18next";
import { Button } from "#src/ui/button.tsx";
import { DialogTitle } from "#src/ui/dialog.tsx";
import { Sheet, SheetContent } from "#src/ui/sheet.tsx";
import { focusField } from "../composer/focusField.ts";
import { getIMMessageKey, type IMMessage } from "../model/messages.ts";
import { MessageHandlersContext } from "../panel/handlers.ts";
import { ReplyThreadItem } from "./replyThreadItem.tsx";
import { useThread } from "./useThread.ts";

interface ReplyThreadPanelProps {
  root: IMMessage | null;
  canWrite: boolean;
  /** The conversation's element, over which the thread lies. */
  container: HTMLElement | null;
  onClose: () => void;
}

/** A message with all its answers. */
export function ReplyThreadPanel({ root, canWrite, container, onClose }: ReplyThreadPanelProps) {
  const { t } = useTranslation("kivchat");
  const { onReply } = use(MessageHandlersContext);
  const isAnswering = useRef(false);
  const reply = (message: IMMessage) => {
    isAnswering.current = true;
    onClose();
    onReply(message);
  };
  return (
    <Sheet open={root !== null} onOpenChange={(isOpen) => !isOpen && onClose()}>
      <SheetContent
        onCloseAutoFocus={() => {
          if (isAnswering.current) focusField();
          isAnswering.current = false;
        }}
        container={container}
        closeLabel={t("replyThread.close", "关闭回复")}
        aria-describedby={undefined}
        className="bg-surface"
      >
        <DialogTitle>{t("replyThread.title", "回复")}</DialogTitle>
        {root && <Thread message={root} onReply={canWrite ? reply : undefined} />}
      </SheetContent>
    </Sheet>
  );
}

interface ThreadProps {
  message: IMMessage;
  /** Missing for whoever may not write here. */
  onReply: ((root: IMMessage) => void) | undefined;
}

function Thread({ message, onReply }: ThreadProps) {
  const { t } = useTranslation("kivchat");
  const { root, replies } = useThread(message);
  return (
    <>
      <div className="-mx-4 min-h-0 flex-1 space-y-4 overflow-y-auto px-4">
        <ReplyThreadItem message={root} isRoot />
        {replies.map((one) => (
          <ReplyThreadItem key={getIMMessageKey(one)} message={one} />
        ))}
        {replies.length === 0 && <p className="text-muted">{t("replyThread.empty", "还没有回复")}</p>}
      </div>
      {onReply && !root.is_deleted && (
        <Button className="self-end" onClick={() => onReply(root)}>
          {t("reply", "回复")}
        </Button>
      )}
    </>
  );
}
