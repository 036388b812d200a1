import { useEffect } from "react";
import { useTranslation } from "react-i18next";
import { useDisplayName } from "#src/accounts/userProfileCache.ts";
import { Button } from "#src/ui/button.tsx";
import { formatSmartTime } from "#src/ui/times.ts";
import { IMMessageActionBar } from "../actions/actionBar.tsx";
import { getIMMessageKey, type IMMessage } from "../messages.ts";
import { useIMStore } from "../useIMStore.ts";

interface IMMessageListProps {
  conversationId: string;
  isInSight: boolean;
}

const NONE: readonly IMMessage[] = [];

export function IMMessageList({ conversationId, isInSight }: IMMessageListProps) {
  const { t } = useTranslation("kivchat");
  const messages = useIMStore((state) => state.messages[conversationId] ?? NONE);
  const hasMore = useIMStore((state) => state.logs[conversationId]?.hasMore);
  const newest = messages.findLast(({ id }) => id > 0)?.id;
  useEffect(() => {
    const read = () => {
      if (newest && isInSight && document.hasFocus())
        useIMStore.getState().markAsRead(conversationId, newest);
    };
    read();
    window.addEventListener("focus", read);
    return () => window.removeEventListener("focus", read);
  }, [conversationId, isInSight, newest]);
  return (
    // the last one stands at the lower edge, and stays there
    <div className="flex min-h-0 flex-1 flex-col-reverse overflow-y-auto">
      <div role="log" className="mx-auto flex w-full max-w-190 flex-col gap-3 px-5 py-4">
        {hasMore && (
          <Button
            variant="ghost"
            onClick={() => void useIMStore.getState().loadOlderMessages(conversationId)}
          >
            {t("contentListLoadMore", "加载更多")}
          </Button>
        )}
        {messages.map((message) => (
          <Row key={getIMMessageKey(message)} message={message} />
        ))}
      </div>
    </div>
  );
}

function Row({ message }: { message: IMMessage }) {
  const { t, i18n } = useTranslation("kivchat");
  const known = useDisplayName(message.sender_id);
  const name = message.sender_name || known;
  return (
    <article className="group relative">
      <p className="flex gap-2 text-sm text-muted">
        <strong className="text-foreground">{name}</strong>
        {message._failed
          ? t("sendFailed", "发送失败")
          : message._optimistic
            ? t("sending", "发送中…")
            : formatSmartTime(message.created_at, i18n.language)}
      </p>
      <p className="break-words whitespace-pre-wrap">
        {message.is_deleted
          ? t("messageRecalled", "{{name}} 撤回了一条消息", { name })
          : message.metadata.file_name || message.content}
      </p>
      <IMMessageActionBar message={message} />
    </article>
  );
}
