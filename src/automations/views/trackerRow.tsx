/*
 * Draws one automation as a list row: a sign, the name with an unread dot, a one-line note and the
 * next run, all inside a button that opens the automation. The action controls sit beside that
 * button, not in it, so using them does not open the detail. The sign and the note each walk down
 * their own chain of checks, where the first match wins, and both begin with the state of the last
 * run.
 */
import { CircleAlert, CirclePause, Clock, Timer } from "lucide-react";
import { useTranslation } from "react-i18next";
import type { TrackerRecord } from "#protocol/api/tracker.ts";
import { Spinner } from "#src/ui/progress.tsx";
import { formatNextRun, trackerNextRunAt } from "../model/scheduledAutomation.ts";
import {
  isRunInProgress,
  lacksPlace,
  missedSinceLastRun,
  useUnconfirmed,
  wasUnanswered,
} from "../trackers.ts";
import { TrackerTaskRowActions } from "./trackerTaskRowActions.tsx";
import { describeTriggerFrequency } from "../model/triggerFrequency.ts";
import { openAutomations } from "../model/useTrackerStore.ts";

interface TrackerRowProps {
  tracker: TrackerRecord;
  /** Whether the list holds automations of several workspaces. */
  showsWorkspace?: boolean;
}

/** An automation in a list: what it is, when it runs next, and what somebody has to know of it. */
export function TrackerRow({ tracker, showsWorkspace = false }: TrackerRowProps) {
  const { t } = useTranslation("kivtracker");
  return (
    <li className="flex min-w-0 items-center gap-2 pr-2 hover:bg-hover">
      <button
        type="button"
        aria-label={t("panel.openTaskDetail", "打开自动化任务「{{name}}」", { name: tracker.name })}
        onClick={() => openAutomations(tracker.id)}
        className="flex min-w-0 flex-1 items-center gap-3 py-2 pl-4 text-left -outline-offset-2"
      >
        <TrackerSign tracker={tracker} />
        <span className="min-w-0 flex-1">
          <span className="flex items-center gap-1.5">
            <span className="truncate font-semibold">{tracker.name}</span>
            {tracker.last_run?.is_unread && (
              <span
                role="img"
                aria-label={t("run.unread", "有新结果")}
                className="size-1.5 shrink-0 rounded-full bg-mark"
              />
            )}
          </span>
          <span className="block truncate text-sm text-muted">
            <TrackerNote tracker={tracker} showsWorkspace={showsWorkspace} />
          </span>
        </span>
        <NextRun tracker={tracker} />
      </button>
      <TrackerTaskRowActions task={tracker} />
    </li>
  );
}

export function NextRun({ tracker }: { tracker: TrackerRecord }) {
  const { i18n } = useTranslation();
  // Without a next run nothing is drawn, and the note takes the free width.
  const next = trackerNextRunAt(tracker);
  return (
    next && <span className="shrink-0 text-muted tabular-nums">{formatNextRun(next, i18n.language)}</span>
  );
}

/** The sign of an automation: alive, waiting for somebody, failed, or simply there. */
export function TrackerSign({ tracker }: { tracker: TrackerRecord }) {
  const { last_run: run } = tracker;
  const sign = "shrink-0";
  // The order of these checks is the priority of the signs. A run that waits for somebody shows
  // the pause sign whatever its status says, and the spinner comes only after both kinds of
  // waiting are ruled out.
  if (run?.is_waiting) return <CirclePause size={16} aria-hidden className={`${sign} text-warning`} />;
  if (run?.status === "waiting_device")
    return <Clock size={16} aria-hidden className={`${sign} text-warning`} />;
  if (run && isRunInProgress(run.status)) return <Spinner size={16} />;
  // A missing place gives the danger sign even when the last run went well or there has been none;
  // a run in progress has already returned above and hides it.
  if (run?.status === "failed" || lacksPlace(tracker))
    return <CircleAlert size={16} aria-hidden className={`${sign} text-danger`} />;
  return <Timer size={16} aria-hidden className={`${sign} text-muted`} />;
}

/** What counts most about an automation at this moment; else when it runs. */
export function TrackerNote({ tracker, showsWorkspace }: Required<TrackerRowProps>) {
  const { t } = useTranslation("kivtracker");
  const { last_run: run, agent_id, workspace_id, trigger_type, schedule_config, space_name } = tracker;
  const missed = missedSinceLastRun(tracker);
  // The hook has to run before the first early return below, since React needs the same hooks in
  // the same order on every render. The result is looked up by the record itself, so the list
  // passed in holds this very object.
  const isUnconfirmed = useUnconfirmed([tracker]).has(tracker);
  if (run?.is_waiting) return <span className="text-warning">{t("run.waitsForYou", "在等你处理")}</span>;
  if (run?.status === "waiting_device") return t("run.status.waiting_device");
  if (run && isRunInProgress(run.status)) return t("run.status.running");
  // A lost workspace or agent outranks the outcome of the last run, but not a run that is still
  // going or waiting.
  if (!workspace_id)
    return <span className="text-danger">{t("panel.workspaceUnavailable", "工作空间已不可用")}</span>;
  if (!agent_id) return <span className="text-danger">{t("panel.agentUnavailable", "Agent 已不可用")}</span>;
  if (run?.status === "failed")
    return <span className="text-danger">{t("run.lastFailed", "上次执行失败")}</span>;
  if (wasUnanswered(run))
    return <span className="text-warning">{t("run.unanswered", "12 小时无人处理，已停止")}</span>;
  if (missed)
    return (
      <span className="text-warning">
        {t("run.missed", "已跳过错过的执行：{{count}} 次", { count: missed.count })}
      </span>
    );
  // Only an active automation asks for confirmation here, the same condition by which the overview
  // puts it under attention.
  if (isUnconfirmed && tracker.status === "active")
    return <span className="text-warning">{t("panel.unconfirmed", "在别处创建或修改，待你确认")}</span>;
  const { summary } = describeTriggerFrequency(trigger_type, schedule_config, t);
  // An empty description falls back to the summary of the trigger, and empty parts are dropped
  // before joining. With the description "", the summary "S" and the space "Team" this gives "S ·
  // Team"; with showsWorkspace false it gives just "S".
  return [tracker.description || summary, showsWorkspace && space_name].filter(Boolean).join(" · ");
}
