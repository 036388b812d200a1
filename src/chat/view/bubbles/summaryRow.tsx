/*
 * Draws a centred button that folds out what the condensing left: the summary as markdown, then
 * the lasting facts, each in a section that appears only if it has a value, and the size figures
 * last. The data comes from the message's content and metadata. Whether the row is open comes from
 * useKeptOpen, under a key made of the message id, so that rows of different messages don't share
 * it. Part and Lines give the sections their form, and compactionDetail turns the stats into one
 * line.
 */
import type { TFunction } from "i18next";
import { ChevronRight } from "lucide-react";
import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import type { CompactionStats, CondensedInto } from "#protocol/agent/compaction.ts";
import type { ChatMessage } from "#src/chat/runtime/types.ts";
import { cx } from "#src/ui/className.ts";
import { MarkdownRenderer } from "../markdownRenderer.tsx";
import { useKeptOpen } from "../kept.ts";
import { TodoProgressList } from "../todoProgressList.tsx";

export interface SummaryRowProps {
  message: ChatMessage;
  tabScopeKey: string | null;
}

/** Earlier messages were condensed for the agent. On a press: to what. */
export function SummaryRow({ message, tabScopeKey }: SummaryRowProps) {
  const { t } = useTranslation("chat");
  const [isOpen, setOpen] = useKeptOpen(`summary:${message.id}`);
  // The cast checks nothing at run time, so each field is treated as possibly missing. The default
  // for lasting covers undefined; without it, reading lasting.latest_request would throw for a
  // message that has no such field.
  const { stats, lasting = {}, focus } = (message.metadata ?? {}) as Partial<CondensedInto>;
  const detail = stats && compactionDetail(stats, t);
  return (
    <div>
      <button
        type="button"
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
        className="mx-auto flex items-center gap-1 rounded-control px-2 text-sm text-muted hover:text-foreground"
      >
        {t("agentSteps.compactionCheckpoint", "以上对话已压缩")}
        <ChevronRight size={12} aria-hidden className={cx(isOpen && "rotate-90")} />
      </button>
      {isOpen && (
        <div className="mt-2 flex flex-col gap-3 rounded-card border border-line px-3 py-2.5">
          {focus && <p className="text-muted">/compact {focus}</p>}
          <MarkdownRenderer text={message.content ?? ""} tabScopeKey={tabScopeKey} />
          {lasting.latest_request && (
            <Part title={t("compact.latestRequest", "截至当时你最近的要求")}>
              <p className="line-clamp-6 whitespace-pre-wrap">{lasting.latest_request}</p>
            </Part>
          )}
          {lasting.open_tasks && (
            <Part title={t("card.todo", "待办事项")}>
              <TodoProgressList todos={lasting.open_tasks} isRunning={false} />
            </Part>
          )}
          {lasting.changed_files && (
            <Part title={t("compact.changedFiles", "改动过的文件")}>
              <Lines lines={lasting.changed_files} />
            </Part>
          )}
          {lasting.at_work && (
            <Part title={t("compact.atWork", "仍在后台运行")}>
              <Lines lines={lasting.at_work} />
            </Part>
          )}
          {detail && <p className="text-sm text-muted tabular-nums">{detail}</p>}
        </div>
      )}
    </div>
  );
}

const Part = ({ title, children }: { title: string; children: ReactNode }) => (
  <section>
    <h3 className="mb-1 text-sm font-semibold">{title}</h3>
    {children}
  </section>
);

/**
 * A line is its own key, so the list counts on its lines being distinct. The title gives the full
 * text where the line is cut.
 */
const Lines = ({ lines }: { lines: readonly string[] }) => (
  <ul className="font-mono text-sm">
    {lines.map((line) => (
      <li key={line} className="truncate" title={line}>
        {line}
      </li>
    ))}
  </ul>
);

/** How much shorter the conversation became when it was condensed. */
function compactionDetail(stats: CompactionStats, t: TFunction<"chat">): string {
  // Rounding comes before the subtraction, so the three figures agree with each other: 125,400 and
  // 31,600 tokens become 125 and 32, and freed is 93, though the exact difference of 93,800 would
  // round to 94.
  const [before, after] = [stats.tokens_before, stats.tokens_after].map((tokens) =>
    Math.round(tokens / 1_000),
  );
  return [
    t("agentSteps.compactionDetailMessages", "消息: {{before}} → {{after}} 条", {
      before: stats.messages_before,
      after: stats.messages_after,
    }),
    t("agentSteps.compactionDetailTokens", "Token: {{before}}K → {{after}}K（释放 {{freed}}K）", {
      before,
      after,
      freed: before! - after!,
    }),
  ].join(" | ");
}
