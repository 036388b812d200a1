import { MessagesSquare, X } from "lucide-react";
import { useTranslation } from "react-i18next";
import { IconButton } from "#src/ui/button.tsx";
import { getIMMessageKey, type IMMessage } from "../messages.ts";
import { ReplyThreadItem } from "./replyThreadItem.tsx";
import { useThread } from "./useThread.ts";

/** A message with all its answers, over the conversation. */
export function ReplyThreadPanel({ root, onClose }: { root: IMMessage | null; onClose: () => void }) {
  return root && <OpenThread message={root} onClose={onClose} />;
}

function OpenThread({ message, onClose }: { message: IMMessage; onClose: () => void }) {
  const { t } = useTranslation("kivchat");
  const { root, replies } = useThread(message);
  return (
    <>
      <button
        type="button"
        tabIndex={-1}
        aria-label={t("replyThread.close", "关闭回复")}
        onClick={onClose}
        className="absolute inset-0 z-(--layer-panel) cursor-default bg-overlay"
      />
      <section
        aria-label={t("replyThread.title", "回复")}
        className="absolute inset-y-0 right-0 z-(--layer-panel) flex w-[min(400px,100%)] animate-slide-in flex-col border-l border-line bg-surface shadow-floating [--from:100%_0]"
      >
        <header className="flex h-10 shrink-0 items-center gap-2 border-b border-line pr-2 pl-4">
          <MessagesSquare size={16} aria-hidden className="text-muted" />
          <h2 className="flex-1 text-lg font-semibold">{t("replyThread.title", "回复")}</h2>
          <IconButton label={t("replyThread.close", "关闭回复")} onClick={onClose}>
            <X size={16} />
          </IconButton>
        </header>
        <div className="min-h-0 flex-1 space-y-4 overflow-y-auto p-4">
          <ReplyThreadItem message={root} isRoot />
          {replies.map((reply) => (
            <ReplyThreadItem key={getIMMessageKey(reply)} message={reply} />
          ))}
          {replies.length === 0 && <p className="text-muted">{t("replyThread.empty", "还没有回复")}</p>}
        </div>
      </section>
    </>
  );
}
