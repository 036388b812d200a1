import { Undo2 } from "lucide-react";
import { useTranslation } from "react-i18next";
import { discardReturned, restoreReturned, useComposerContent } from "#src/chat/runtime/composerState.ts";
import { Button } from "#src/ui/button.tsx";

/** A message came back while something else was being written. */
export function ReturnedNotice({ scopeKey }: { scopeKey: string }) {
  const { t } = useTranslation("chat");
  const message = useComposerContent(scopeKey, ({ returned }) => returned.at(-1));
  if (!message) return null;
  return (
    <div className="flex items-center gap-1 border-b border-line py-1 pr-1 pl-3 text-sm text-muted">
      <span className="min-w-0 flex-1 truncate" title={message.text}>
        {t("input.interruptedMessageSaved", "未发送的消息已为你保留")}
      </span>
      <Button
        size="small"
        variant="ghost"
        icon={<Undo2 size={14} />}
        onClick={() => restoreReturned(scopeKey)}
      >
        {t("input.restoreInterruptedMessage", "恢复")}
      </Button>
      <Button size="small" variant="quiet" onClick={() => discardReturned(scopeKey)}>
        {t("input.discardInterruptedMessage", "丢弃")}
      </Button>
    </div>
  );
}
