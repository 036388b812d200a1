import { ArrowUp, CornerRightUp, Square } from "lucide-react";
import { useTranslation } from "react-i18next";
import { Button, IconButton } from "#src/ui/button.tsx";

export interface ComposerSendBarProps {
  /** Whether there is something to send, and nothing in its way. */
  canSend: boolean;
  isSending: boolean;
  /** Whether an agent is at work. */
  isBusy: boolean;
  onSend: () => void;
  onStop: () => void;
  /** Sends what waits; absent while nothing waits, or while something is written. */
  onSendWaiting?: (() => void) | undefined;
}

export function ComposerSendBar(props: ComposerSendBarProps) {
  const { canSend, isSending, isBusy, onSend, onStop, onSendWaiting } = props;
  const { t } = useTranslation("chat");
  const hasMessage = canSend || isSending;
  const sendLabel = isBusy ? t("queue.enqueue", "加入队列") : t("input.sendTitle", "发送（Enter）");
  // with nobody at work, what waits is sent like any message
  const onSendHeld = hasMessage || isBusy ? undefined : onSendWaiting;
  const canPress = hasMessage || onSendHeld !== undefined;
  return (
    <>
      {onSendWaiting && isBusy && (
        <Button icon={<CornerRightUp size={14} />} title={t("queue.interruptSend")} onClick={onSendWaiting}>
          {t("queue.interrupt", "插队")}
        </Button>
      )}
      {(hasMessage || !isBusy) && (
        <IconButton
          label={
            isSending
              ? t("input.sending", "发送中")
              : onSendHeld
                ? t("queue.sendHeld", "发送等待中的第一条（Enter）")
                : sendLabel
          }
          variant={canPress ? "primary" : "ghost"}
          className={canPress ? undefined : "bg-hover"}
          loading={isSending}
          disabled={!canPress}
          onClick={onSendHeld ?? onSend}
        >
          <ArrowUp size={16} />
        </IconButton>
      )}
      {isBusy && (
        <IconButton
          label={t("input.stopTitle", "停止 Agent")}
          className="bg-selected text-foreground"
          // it has come to where the button was that sends: a double click there means that one
          onClick={({ detail }) => {
            if (detail < 2) onStop();
          }}
        >
          <Square size={12} fill="currentColor" />
        </IconButton>
      )}
    </>
  );
}
