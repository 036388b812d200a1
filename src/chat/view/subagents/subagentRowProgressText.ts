/*
 * Chooses the words under a subagent's name by its status. Where one has ended with a summary, the
 * shortened summary goes before the general words, except for a cancelled one.
 */
import type { TFunction } from "i18next";
import { shorten } from "#protocol/shorten.ts";
import { getToolDisplayName } from "#src/chat/runtime/toolCards.tsx";
import type { ShownSubagent } from "./runsOfCall.ts";

const SUBJECT_LENGTH = 56;
const SUMMARY_LENGTH = 72;

/** How far a subagent is, or what came of it, in one line. */
export function subagentRowProgressText(run: ShownSubagent, t: TFunction<"chat">): string {
  const { status, steps, latest, summary } = run;
  // False at 0 steps, so that the filter and the `||` below pass over it.
  const stepCount = steps > 0 && t("subagent.steps", "{{count}} 步", { count: steps });
  switch (status) {
    case "starting":
      return t("subagent.inline.progressStarting", "等待子 Agent 接入");
    case "queued":
      return t("subagent.inline.progressQueued", "等待空闲执行槽");
    case "running": {
      const tool = latest?.tool && getToolDisplayName(latest.tool);
      // With 3 steps and a tool this reads "3 步 · tool · subject". Without a tool the subject is
      // dropped too, and with no steps either the general words show.
      const parts = [stepCount, tool, tool && shorten(latest.subject, SUBJECT_LENGTH)].filter(Boolean);
      return parts.join(" · ") || t("subagent.inline.progressRunning", "正在执行");
    }
    case "completed":
    case "limited":
      return (
        shorten(summary ?? "", SUMMARY_LENGTH) ||
        stepCount ||
        t("subagent.inline.progressCompleted", "任务已完成")
      );
    case "failed":
      return (
        shorten(summary ?? "", SUMMARY_LENGTH) ||
        t("subagent.inline.progressFailed", "执行失败，点开查看原因")
      );
    default:
      return t("subagent.inline.progressCancelled", "已停止执行");
  }
}
