import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { scrollToMessage } from "#src/chat/sessions/messageNavigation.ts";
import { cx } from "#src/ui/className.ts";

export interface ReplyQuotePreviewProps {
  sessionId: string;
  /** The message that is quoted: whose words they are is known as long as it is loaded. */
  messageId: string | undefined;
  preview: string;
  /** What stands behind the words. */
  children?: ReactNode;
  className?: string;
}

/** A line of the message that another one answers. A press leads there. */
export function ReplyQuotePreview({
  sessionId,
  messageId,
  preview,
  children,
  className,
}: ReplyQuotePreviewProps) {
  const { t } = useTranslation("chat");
  const role = useChatStore((state) =>
    messageId ? state.messagesBySessionId[sessionId]?.find(({ id }) => id === messageId)?.role : undefined,
  );
  const words = (
    <>
      {role && (
        <span className="shrink-0 font-semibold">
          {role === "assistant" ? t("reply.roleAssistant", "AI") : t("reply.roleUser", "用户")}
        </span>
      )}
      <span className="min-w-0 flex-1 truncate">{preview}</span>
    </>
  );
  return (
    <div
      className={cx(
        "flex items-center gap-1.5 border-l-2 border-line-strong pl-2 text-sm text-muted",
        className,
      )}
    >
      {sessionId && messageId ? (
        <button
          type="button"
          onClick={() => void scrollToMessage(sessionId, messageId)}
          className={cx(WORDS, "text-left hover:text-foreground")}
        >
          {words}
        </button>
      ) : (
        <span className={WORDS}>{words}</span>
      )}
      {children}
    </div>
  );
}

const WORDS = "flex min-w-0 flex-1 items-center gap-1.5";
