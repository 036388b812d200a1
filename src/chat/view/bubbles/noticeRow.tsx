/*
 * Draws a message as one centred line: a fixed translated sentence for a compaction summary, whose
 * own content is left out, and the message's content otherwise.
 */
import { useTranslation } from "react-i18next";
import { isCompactionSummary } from "#src/chat/runtime/messageKinds.ts";
import type { ChatMessage } from "#src/chat/runtime/types.ts";

/** Something that nobody said: one quiet line between the turns. */
export function NoticeRow({ message }: { message: ChatMessage }) {
  const { t } = useTranslation("chat");
  return (
    <p className="text-center text-sm text-muted">
      {isCompactionSummary(message)
        ? t("agentSteps.compactionCheckpoint", "以上对话已压缩")
        : message.content}
    </p>
  );
}
