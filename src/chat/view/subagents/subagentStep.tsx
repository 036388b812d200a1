import { Bot } from "lucide-react";
import { useTranslation } from "react-i18next";
import { isBlock } from "#protocol/agent/messages.ts";
import { hasSubagentEnded, classifySubagentToolInput, type SubagentRun } from "#protocol/agent/subagents.ts";
import type { EntryViewProps } from "#src/chat/runtime/entryViews.ts";
import { useSubagents } from "#src/chat/runtime/subagents.ts";
import { StepLine } from "../bubbles/stepLine.tsx";
import { isStopped } from "../tools/useToolCall.ts";
import { runsIn } from "./runsOfCall.ts";

/** An agent waits for its subagents, or looks how one of them is doing. */
export function SubagentStep({ entry: { block }, result, sessionId, isLive }: EntryViewProps) {
  const { t } = useTranslation("chat");
  const known = useSubagents(sessionId);
  const describe = useDescription();
  const intent = isBlock(block, "tool_use") ? classifySubagentToolInput(block.input) : undefined;
  const ids = intent?.kind === "wait" ? intent.ids : intent?.kind === "check" ? [intent.id] : [];
  const told = runsIn(result);
  const runs = told.length > 0 ? told : known.filter(({ subagentRunId }) => ids.includes(subagentRunId));
  const isOpen = !result && isLive;
  const wasStopped = result ? isStopped(result) : !isLive;
  const hasFailed = result?.is_error === true && !wasStopped;
  const words = describe(intent?.kind === "check", runs, {
    isOpen: isOpen || wasStopped,
    hasFailed,
    total: ids.length,
  });
  return (
    <StepLine
      icon={<Bot size={16} aria-hidden />}
      hasFailed={hasFailed}
      aside={wasStopped && t("blockTimeline.partial.aborted", "已中断")}
    >
      <span className={isOpen ? "text-running" : undefined}>{words}</span>
    </StepLine>
  );
}

const CHECKED = {
  queued: "queued",
  running: "running",
  completed: "completed",
  limited: "completed",
  failed: "failed",
  cancelled: "cancelled",
} as const;

function useDescription() {
  const { t } = useTranslation("chat");
  return (
    isCheck: boolean,
    runs: readonly SubagentRun[],
    { isOpen, hasFailed, total }: { isOpen: boolean; hasFailed: boolean; total: number },
  ): string => {
    const [first] = runs;
    if (isCheck) {
      if (isOpen) return t("subagent.check.checking", "正在查看子 Agent 状态");
      if (!first) return t("subagent.check.notFound", "已查看子 Agent 状态");
      return t(`chat:subagent.check.named.${CHECKED[first.status]}`, { label: first.label });
    }
    const done = runs.filter(({ status }) => hasSubagentEnded(status)).length;
    if (isOpen) return t("subagent.wait.pending", "等待子任务完成 · {{done}}/{{total}}", { done, total });
    if (hasFailed) return t("subagent.wait.error", "未能进入子任务等待");
    const failed = runs.filter(({ status }) => status === "failed").length;
    const cancelled = runs.filter(({ status }) => status === "cancelled").length;
    const counts = { count: done, failed, cancelled };
    if (failed && cancelled) return t("subagent.wait.finishedWithFailuresAndCancellations", counts);
    if (failed) return t("subagent.wait.finishedWithFailures", counts);
    if (cancelled) return t("subagent.wait.finishedWithCancellations", counts);
    return t("subagent.wait.completed", "{{count}} 个子任务已完成", counts);
  };
}
