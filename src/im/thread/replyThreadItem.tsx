import { useTranslation } from "react-i18next";
import type { IMMessage } from "../messages.ts";
import { formatIMMessageTime } from "../times.ts";

export function ReplyThreadItem({ message, isRoot = false }: { message: IMMessage; isRoot?: boolean }) {
  const { t, i18n } = useTranslation("kivchat");
  return (
    <article className={isRoot ? "border-b border-line pb-4" : undefined}>
      <header className="flex items-baseline gap-2">
        <strong>{message.sender_name || message.sender_id}</strong>
        <time className="text-xs text-faint">
          {formatIMMessageTime(message.created_at, t, i18n.language)}
        </time>
      </header>
      <p className="break-words whitespace-pre-wrap">{message.content}</p>
    </article>
  );
}
