/*
 * Picks how a message without a speaker is drawn, and the order decides: news of ended tasks
 * first, then a compaction summary, then a plan proposal, and plain text for what remains. The
 * task news is read from the content and the plan from the metadata. Each task becomes one
 * translated sentence in formatBackgroundTaskNotification.
 */
import type { TFunction } from "i18next";
import { useTranslation } from "react-i18next";
import { isCompactionSummary } from "#src/chat/runtime/messageKinds.ts";
import { exitCodeFailureReason } from "#src/chat/runtime/exitCodeFailureReason.ts";
import type { ChatMessage } from "#src/chat/runtime/types.ts";
import { cx } from "#src/ui/className.ts";
import { PlanProposalCard } from "../plans/planCard.tsx";
import { parsePlanProposal } from "../plans/readPlan.ts";
import { SummaryRow } from "./summaryRow.tsx";
import { parseTaskNotifications, type TaskNews } from "./taskNews.ts";

export interface SystemNoticeRowProps {
  message: ChatMessage;
  sessionId: string;
  tabScopeKey: string | null;
}

/** Something that nobody said: a quiet line between the turns. */
export function SystemNoticeRow({ message, ...place }: SystemNoticeRowProps) {
  const { t } = useTranslation("chat");
  // Null means that the text holds no complete block. With even one block the list replaces the
  // whole message, so words around the blocks aren't shown.
  const news = parseTaskNotifications(message.content);
  if (news)
    return (
      <ul className="text-center text-sm text-muted">
        {news.map((task, place) => (
          <li key={place} className="truncate" title={task.title}>
            {formatBackgroundTaskNotification(task, t)}
          </li>
        ))}
      </ul>
    );
  const plan = parsePlanProposal(message.metadata);
  if (isCompactionSummary(message)) return <SummaryRow message={message} {...place} />;
  if (plan) return <PlanProposalCard plan={plan} {...place} />;
  return (
    <p
      className={cx(
        "text-center text-sm whitespace-pre-wrap text-muted",
        message.metadata?.status === "running" && "text-running",
      )}
    >
      {message.content}
    </p>
  );
}

function formatBackgroundTaskNotification(
  { kind, title, outcome, exitCode, status }: TaskNews,
  t: TFunction<"chat">,
): string {
  if (kind === "subagent") {
    const label = title || t("pushNotification.subagentFallback", "子 Agent");
    if (outcome === "success") return t("pushNotification.subagentDone", { label });
    if (outcome === "stopped") return t("pushNotification.subagentStopped", { label });
    // Only these two statuses have words of their own. A missing status arrives as an empty string
    // and, like an unknown one, counts as failed, so both get the general wording.
    const words = status === "timeout" || status === "failed" ? status : undefined;
    return t("pushNotification.subagentFailed", {
      label,
      status: words
        ? t(`chat:pushNotification.subagentStatus.${words}`)
        : t("pushNotification.subagentAbnormal"),
    });
  }
  const command = title || t("pushNotification.unnamedCommand", "后台命令");
  if (outcome === "success") return t("pushNotification.shellDone", { command });
  if (outcome === "stopped") return t("pushNotification.shellStopped", { command });
  // The parser leaves out a code that isn't a number, such as "null", so undefined stands here for
  // an end without a known code.
  const reason =
    exitCode === undefined ? t("pushNotification.unknownFailureReason") : exitCodeFailureReason(exitCode);
  return t("pushNotification.shellFailed", { command, reason });
}
