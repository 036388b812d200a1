/*
 * Shows the report that an automation has brought into a conversation: a line with its outcome,
 * time and actions, and the report's words as markdown below. ReportRow reads the outcome out of
 * the message through reportIn, and openRun decides where the button leads. Replying and copying
 * reuse the parts of an answer's footer, hidden in the same way until the pointer is over the row.
 */
import { Timer } from "lucide-react";
import { useTranslation } from "react-i18next";
import { type BroughtReport, reportIn } from "#protocol/agent/messages.ts";
import type { ChatMessage } from "#src/chat/runtime/types.ts";
import { enterChatSession } from "#src/chat/sessions/enterSession.ts";
import { automationCommands } from "#src/shell/automationCommands.ts";
import { Button } from "#src/ui/button.tsx";
import { CopyButton } from "#src/ui/copy.tsx";
import { formatMoment, formatSmartTime } from "#src/ui/times.ts";
import { MarkdownRenderer } from "../markdownRenderer.tsx";
import { ReplyButton, SHOWN_ON_HOVER } from "./messageFooter.tsx";

export interface ReportRowProps {
  message: ChatMessage;
  sessionId: string;
  tabScopeKey: string | null;
}

/** What came of an automation that was made in this conversation. */
export function ReportRow({ message, sessionId, tabScopeKey }: ReportRowProps) {
  const { t, i18n } = useTranslation("chat");
  // A report without content falls back to an empty string, which drops the quote and copy buttons
  // as well as the body and leaves the title line.
  const { id, content: words = "", created_at: time } = message;
  // Callers must pass a message that holds a report; for another one the next line would throw.
  const report = reportIn(message)!;
  const name = report.tracker_name;
  // One sentence serves as the visible title, as its tooltip when the line is truncated, and as
  // the name of the article for screen readers.
  const title = report.has_failed
    ? t("automationReport.failed", "自动化「{{name}}」执行失败", { name })
    : t("automationReport.done", "自动化「{{name}}」执行完成", { name });
  return (
    <article aria-label={title} className="group/turn flex flex-col gap-2">
      <div className="flex items-center gap-2 text-sm text-muted">
        <Timer size={16} aria-hidden className="shrink-0" />
        <span className="truncate" title={title}>
          {title}
        </span>
        <time
          dateTime={time}
          title={formatMoment(time, i18n.language)}
          className="shrink-0 text-xs text-faint"
        >
          {formatSmartTime(time, i18n.language)}
        </time>
        <Button variant="link" size="small" onClick={() => openRun(report)}>
          {t("richContent.open", "打开")}
        </Button>
        {words && (
          <div className={`ml-auto flex shrink-0 items-center ${SHOWN_ON_HOVER}`}>
            <ReplyButton sessionId={sessionId} messageId={id} text={words} />
            <CopyButton text={words} isMarkdown />
          </div>
        )}
      </div>
      {words && <MarkdownRenderer text={words} tabScopeKey={tabScopeKey} />}
    </article>
  );
}

/** The conversation in which its agent worked, else the automation with its runs. */
function openRun({ session_id: sessionId, tracker_id: trackerId }: BroughtReport) {
  // The session wins whenever the report names one. Without it, the automation is opened by its
  // tracker id, and nothing happens if automationCommands returns nothing.
  if (sessionId) void enterChatSession(null, sessionId, { verifySessionExists: true });
  else automationCommands()?.open(trackerId);
}
