import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { cx } from "#src/ui/className.ts";

export interface ReplyQuotePreviewProps {
  sessionId: string;
  /** Whose words they are is known as long as it is loaded. */
  messageId: string | undefined;
  preview: string;
  /** Behind the words. */
  children?: ReactNode;
  className?: string;
}

/** A line of the message that another one answers. */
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
  return (
    <div
      className={cx(
        "flex items-center gap-1.5 border-l-2 border-line-strong pl-2 text-sm text-muted",
        className,
      )}
    >
      {role && (
        <span className="shrink-0 font-semibold">
          {role === "assistant" ? t("reply.roleAssistant", "AI") : t("reply.roleUser", "用户")}
        </span>
      )}
      <span className="min-w-0 flex-1 truncate">{preview}</span>
      {children}
    </div>
  );
}
