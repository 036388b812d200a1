import { Lightbulb, Wrench } from "lucide-react";
import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import { isBlock } from "#protocol/agent/messages.ts";
import { cx } from "#src/ui/className.ts";
import { ChatMarkdown } from "../chatMarkdown.tsx";
import { type EntryViewProps, registerEntryView } from "../entryViews.ts";

registerEntryView("text", TextView);
registerEntryView("thinking", ThinkingView);
registerEntryView("tool_use", ToolCallView);

function TextView({ entry: { block } }: EntryViewProps) {
  return isBlock(block, "text") && block.text.trim() ? <ChatMarkdown text={block.text} /> : null;
}

function ThinkingView({ entry: { finalized, startedAt, stoppedAt } }: EntryViewProps) {
  const { t } = useTranslation("chat");
  const seconds = startedAt && stoppedAt ? Math.round((stoppedAt - startedAt) / 1000) : 0;
  return (
    <Step icon={<Lightbulb size={16} aria-hidden />}>
      {!finalized ? (
        <span className="text-running">{t("blockTimeline.thinking.streaming", "思考中…")}</span>
      ) : seconds > 0 ? (
        t("blockTimeline.thinking.thoughtForSeconds", "已思考 {{seconds}} 秒", { seconds })
      ) : (
        t("blockTimeline.thinking.thought", "已思考")
      )}
    </Step>
  );
}

function ToolCallView({ entry: { block }, result, isLive }: EntryViewProps) {
  const { t } = useTranslation("chat");
  if (!isBlock(block, "tool_use")) return null;
  return (
    <Step icon={<Wrench size={16} aria-hidden />}>
      <span className={cx(result?.is_error && "text-danger")}>{block.name}</span>
      {isLive && !result && (
        <span className="text-running">{t("blockTimeline.toolUse.executing", "正在执行…")}</span>
      )}
    </Step>
  );
}

function Step({ icon, children }: { icon: ReactNode; children: ReactNode }) {
  return (
    <div className="flex h-6 items-center gap-2 text-muted [&>svg]:text-faint">
      {icon}
      {children}
    </div>
  );
}
