/*
 * Draws the buttons at the end of the composer from the state it is given, and holds none itself.
 * Up to three can stand side by side: one for what waits, one to send and one to stop.
 */
import { ArrowUp, CornerRightUp, Square } from "lucide-react";
import { useTranslation } from "react-i18next";
import { Button, IconButton } from "#src/ui/button.tsx";

export interface SendButtonsProps {
  /** There is something to send, and nothing in its way. */
  canSend: boolean;
  isSending: boolean;
  /** An agent is at work. */
  isBusy: boolean;
  onSend: () => void;
  onStop: () => void;
  /** Sends what waits; absent while nothing waits, or while something is written. */
  onSendWaiting?: (() => void) | undefined;
}

export function SendButtons(props: SendButtonsProps) {
  const { canSend, isSending, isBusy, onSend, onStop, onSendWaiting } = props;
  const { t } = useTranslation("chat");
  // A message under way counts as well, so the button keeps its look and shows its loading state
  // even if `canSend` turns false meanwhile. With nothing to send, the button remains as a
  // disabled placeholder only while no agent works and nothing waits.
  const hasMessage = canSend || isSending;
  // While an agent works, the label speaks of the queue instead of sending; the handler is
  // `onSend` in both cases.
  const sendLabel = isBusy ? t("queue.enqueue", "加入队列") : t("input.sendTitle", "发送（Enter）");
  return (
    <>
      {onSendWaiting && (
        <Button icon={<CornerRightUp size={14} />} title={t("queue.interruptSend")} onClick={onSendWaiting}>
          {t("queue.interrupt", "插队")}
        </Button>
      )}
      {(hasMessage || (!isBusy && !onSendWaiting)) && (
        <IconButton
          label={isSending ? t("input.sending", "发送中") : sendLabel}
          variant={hasMessage ? "primary" : "ghost"}
          className={hasMessage ? undefined : "bg-hover"}
          loading={isSending}
          disabled={!hasMessage}
          onClick={onSend}
        >
          <ArrowUp size={16} />
        </IconButton>
      )}
      {isBusy && (
        <IconButton
          label={t("input.stopTitle", "停止 Agent")}
          className="bg-selected text-foreground"
          onClick={onStop}
        >
          <Square size={12} fill="currentColor" />
        </IconButton>
      )}
    </>
  );
}
