/*
 * Shows one automation, from its instructions and schedule down to its runs, for those that stand
 * as well as for deleted ones. The record comes from the parent, while the runs are loaded here by
 * its id. Starting or stopping a run goes to the server and is followed by a refresh of the
 * automations, so the rows aren't changed by hand. What a row says is settled in a fixed order,
 * with waiting for the person ahead of the plain status. A row with a conversation leads into it.
 */
import { CircleAlert, CircleCheck, CirclePause, CircleSlash, Clock, ShieldQuestion } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { MessageErrorInfo } from "#protocol/agent/messages.ts";
import { TRACKER, type TrackerRecord, type TrackerRun } from "#protocol/api/tracker.ts";
import { plainWords } from "#protocol/plainWords.ts";
import { buildErrorClassInfo } from "#src/chat/view/runErrors.ts";
import { enterChatSession } from "#src/chat/sessions/enterSession.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import { useAgentStore } from "#src/spaces/useAgentStore.ts";
import { Button } from "#src/ui/button.tsx";
import { ListCard, TitledCard } from "#src/ui/page.tsx";
import { systemTimeZone } from "#src/ui/dateFormats.ts";
import { Spinner } from "#src/ui/progress.tsx";
import { formatMoment } from "#src/ui/times.ts";
import { toast } from "#src/ui/toast.tsx";
import { formatNextRun, formatRelativeRunTime, trackerNextRunAt } from "../model/scheduledAutomation.ts";
import { performTrackerAction } from "../model/trackerActions.ts";
import {
  confirmHere,
  isDeleted,
  isRunInProgress,
  missedRunsNotice,
  refreshAutomations,
  useTrackerRuns,
  useUnconfirmed,
  wasUnanswered,
} from "../trackers.ts";
import { describeTriggerFrequency } from "../model/triggerFrequency.ts";

/** One automation: what it does, when and where, and what came of each run. */
export function TrackerDetail({ tracker }: { tracker: TrackerRecord }) {
  // A deleted automation gets a note in the place of the confirmation, as there is nothing left to
  // allow. Its instructions, facts and runs are still shown.
  const { t } = useTranslation("kivtracker");
  return (
    <div className="mx-auto flex max-w-[760px] flex-col gap-5 p-6">
      {isDeleted(tracker) ? (
        <p className="text-muted">{t("chatSidebar.archivedTask", "已删除任务，仅保留历史执行记录")}</p>
      ) : (
        <Confirmation tracker={tracker} />
      )}
      {tracker.description && <p className="break-words">{tracker.description}</p>}
      <TitledCard title={t("panel.columns.instructions", "指令")}>
        <p className="px-4 py-3 break-words whitespace-pre-wrap">{tracker.instructions}</p>
        <Facts tracker={tracker} />
      </TitledCard>
      <Runs tracker={tracker} />
    </div>
  );
}

/** What was changed elsewhere, or by others, waits for the person's word on this computer. */
function Confirmation({ tracker }: { tracker: TrackerRecord }) {
  const { t } = useTranslation("kivtracker");
  // The hook takes a list, so the one automation is wrapped in an array, and the answer is asked
  // for that same object.
  if (!useUnconfirmed([tracker]).has(tracker)) return null;
  const confirm = async () => {
    // `confirmHere` reports a failure by its result, which has to be checked here or the person
    // would hear nothing of it.
    if (!(await confirmHere(tracker))) toast.error(t("toast.error", "操作失败，请重试"));
  };
  return (
    <div className="flex items-start gap-3 rounded-sheet border border-warning-mark/40 bg-warning-mark/8 p-4">
      <ShieldQuestion size={16} aria-hidden className="mt-0.5 shrink-0 text-warning" />
      <p className="min-w-0 flex-1">
        {t(
          "detail.unconfirmed",
          "此任务或 Agent 的规则是在别处创建或修改的。在你确认之前，Agent 每一步都会先询问。",
        )}
      </p>
      <Button size="small" onClick={() => void confirm()}>
        {t("detail.confirm", "按此内容执行")}
      </Button>
    </div>
  );
}

function Facts({ tracker }: { tracker: TrackerRecord }) {
  const { t, i18n } = useTranslation("kivtracker");
  // The empty string stands in for a missing agent, as `undefined` can't be used as a key here.
  const agent = useAgentStore((state) => state.agents[tracker.agent_id ?? ""]);
  // Null unless the automation is switched on. A paused one therefore reads "no plan", even if its
  // record still holds a next time.
  const next = trackerNextRunAt(tracker);
  const missed = missedRunsNotice(tracker);
  // Pairs of name and value, in the order of display. Rows that don't apply leave `false` or
  // `null` behind and are filtered out at the end. An agent that has an id but isn't in the store
  // leaves its value empty; only an automation without an agent id is told to have lost its agent.
  // The schedule joins its line and a foreign time zone, as in "每天 09:00 自动执行一次 · Asia/Tokyo", and
  // drops whichever is empty.
  const facts = [
    [
      t("createDialog.agent", "Agent"),
      agent?.name ?? (tracker.agent_id ? "" : t("panel.agentUnavailable", "Agent 已不可用")),
    ],
    [
      t("panel.columns.workspace", "工作空间"),
      tracker.space_name ?? t("panel.workspaceUnavailable", "工作空间已不可用"),
    ],
    [
      t("panel.columns.schedule", "执行时间"),
      [
        describeTriggerFrequency(tracker.trigger_type, tracker.schedule_config, t).summary,
        zoneElsewhere(tracker),
      ]
        .filter(Boolean)
        .join(" · "),
    ],
    !isDeleted(tracker) && [
      t("home.nextRun", "下次执行"),
      next ? formatNextRun(next, i18n.language) : t("panel.noNextRun", "暂无计划"),
    ],
    missed && [
      t("detail.missed", "已跳过"),
      t("detail.missedCount", "{{count}} 次，最近一次 {{at}}", {
        count: missed.count,
        at: formatMoment(missed.lastAt, i18n.language),
      }),
    ],
  ].filter((fact) => fact !== null && fact !== false);
  // The names serve as keys, so no two facts may share one. `contents` takes the wrapping element
  // out of the layout, so that all names and values line up in the two columns of the grid.
  return (
    <dl className="grid grid-cols-[max-content_minmax(0,1fr)] gap-x-6 gap-y-1.5 border-t border-line px-4 py-3">
      {facts.map(([name, value]) => (
        <div key={name} className="contents">
          <dt className="text-muted">{name}</dt>
          <dd className="break-words">{value}</dd>
        </div>
      ))}
    </dl>
  );
}

/** The time zone of an automation's schedule, for somebody who has travelled since. */
function zoneElsewhere({ trigger_type, schedule_config: { timezone } }: TrackerRecord): string | undefined {
  // Only a cron schedule is read by the clock of a zone here; the zone is left out if it is the
  // computer's own, as the time then needs no explanation. The configuration is untyped, hence the
  // check for a string.
  const isElsewhere =
    trigger_type === "cron" && typeof timezone === "string" && timezone !== systemTimeZone();
  return isElsewhere ? timezone : undefined;
}

function Runs({ tracker }: { tracker: TrackerRecord }) {
  const { t } = useTranslation("kivtracker");
  // `runs` stays undefined until a load has succeeded, which sets "still loading" or "failed"
  // apart from "no runs yet".
  const { data: runs, isError, refetch } = useTrackerRuns(tracker.id);
  // Drafts, for example, can't be started by hand. A paused automation can: pausing doesn't take
  // this button away.
  const canRun = tracker.status === "active" || tracker.status === "paused";
  // The button is disabled by the same flag that makes `performTrackerAction` return without a
  // word, and its title gives the reason. Below it, loaded runs are shown even if a later load
  // fails, since the error is looked at only when there are none to show.
  return (
    <ListCard
      title={t("detail.runs", "执行记录")}
      action={
        canRun && (
          <Button
            size="small"
            disabled={tracker.has_active_run}
            title={
              tracker.has_active_run
                ? t("detail.actions.triggerDisabledActiveRun", "任务正在执行中")
                : undefined
            }
            onClick={() => void performTrackerAction(tracker, "trigger")}
          >
            {t("detail.actions.trigger", "立即执行")}
          </Button>
        )
      }
    >
      {runs?.map((run) => (
        <RunRow key={run.run_id} run={run} tracker={tracker} />
      ))}
      {runs?.length === 0 && (
        <li className="px-4 py-3 text-muted">{t("chatSidebar.runsEmpty", "暂无执行记录")}</li>
      )}
      {!runs && (
        <li className="flex items-center gap-2 px-4 py-3 text-muted">
          {isError ? (
            <>
              {t("chatSidebar.runsError", "加载失败")}
              <Button variant="link" size="small" onClick={() => void refetch()}>
                {t("chatSidebar.runsRetry", "重试")}
              </Button>
            </>
          ) : (
            t("chatSidebar.runsLoading", "加载执行记录…")
          )}
        </li>
      )}
    </ListCard>
  );
}

function RunRow({ run, tracker }: { run: TrackerRun; tracker: TrackerRecord }) {
  // The first namespace is the default: keys without a prefix are looked up in `kivtracker`, and
  // those of the chat need `chat:` in front.
  const { t, i18n } = useTranslation(["kivtracker", "chat"]);
  const [isBusy, setIsBusy] = useState(false);
  const { session_id: sessionId } = run;
  const cancel = async () => {
    setIsBusy(true);
    try {
      await apiService.call(TRACKER.CANCEL_RUN(tracker.id, run.run_id), { method: "POST" });
    } catch (error) {
      toast.error(failureText(error, t("toast.error", "操作失败，请重试")));
    } finally {
      // Reset after a failure too, or the button would go on loading and the person couldn't try
      // again.
      setIsBusy(false);
      // Runs after a failed request as well: the run may have ended by itself in the meantime, and
      // the row should then say so.
      await refreshAutomations();
    }
  };
  const reason = reasonOf(run);
  // The most telling explanation wins. A run that stopped for want of an answer says just that;
  // next comes the title for a known class of error; only then the run's own error, or else its
  // report, in plain words. If all of these are empty, the line is left out.
  const said = wasUnanswered(run)
    ? t("run.unanswered", "12 小时无人处理，已停止")
    : reason
      ? t(reason)
      : plainWords(run.error ?? run.report ?? "");
  // Kept apart because the same content goes into a button or a plain block, depending on whether
  // there is a conversation to open.
  const content = (
    <>
      <RunSign run={run} />
      <span className="min-w-0 flex-1">
        <span className="flex items-baseline gap-2">
          <span className={run.is_unread ? "font-semibold" : undefined}>
            {t("chat:trackerRun.runNumber", "第 {{idx}} 次执行", { idx: run.index })}
          </span>
          <span className="text-sm text-muted">
            {run.is_waiting ? t("run.waitsForYou", "在等你处理") : t(`run.status.${run.status}`)}
          </span>
        </span>
        {run.missed_at && (
          <span className="block text-sm text-muted">
            {t("run.madeUp", "补执行，原定于 {{at}}", { at: formatMoment(run.missed_at, i18n.language) })}
          </span>
        )}
        {said && <span className="line-clamp-2 text-sm break-words text-muted">{said}</span>}
      </span>
      <span className="shrink-0 text-sm text-faint tabular-nums">
        {formatRelativeRunTime(run.created_at, i18n.language)}
      </span>
    </>
  );
  const row = "flex min-w-0 flex-1 items-start gap-3 py-2 pl-4 text-left -outline-offset-2";
  // The stop button stands beside the row's button and not in it: HTML allows no button inside
  // another, and a click on "stop" would otherwise open the conversation, too.
  return (
    <li className="flex items-center gap-2 pr-3 hover:bg-hover">
      {sessionId ? (
        <button
          type="button"
          onClick={() =>
            void enterChatSession(tracker.space_id, sessionId, { organizationId: tracker.organization_id })
          }
          className={row}
        >
          {content}
        </button>
      ) : (
        <div className={row}>{content}</div>
      )}
      {isRunInProgress(run.status) && (
        <Button size="small" loading={isBusy} onClick={() => void cancel()}>
          {t("detail.cancelRun", "停止")}
        </Button>
      )}
    </li>
  );
}

/** Why a run failed, in the words that the conversation has for it, too. */
function reasonOf({ error_class }: TrackerRun) {
  if (!error_class) return undefined;
  // An interrupted run is passed on as a partial answer whose stream broke off, not as an error
  // class. Other classes go through unchanged.
  const error: MessageErrorInfo =
    error_class === "INTERRUPTED" ? { partial_reason: "stream_interrupted" } : { error_class };
  // Undefined if there is no entry for the class; `RunRow` then falls back to the run's own text.
  return buildErrorClassInfo(error)?.titleKey;
}

function RunSign({ run }: { run: TrackerRun }) {
  // The signs are hidden from screen readers, as the row already tells the state in words.
  const props = { size: 16, "aria-hidden": true };
  const place = "mt-0.5 shrink-0";
  // Comes before the status, because a run that waits for the person should stand out whatever its
  // status says. `RunRow` words it in the same order.
  if (run.is_waiting) return <CirclePause {...props} className={`${place} text-warning`} />;
  switch (run.status) {
    case "completed":
      return <CircleCheck {...props} className={`${place} text-success`} />;
    case "failed":
      return <CircleAlert {...props} className={`${place} text-danger`} />;
    case "running":
      return <Spinner size={16} />;
    case "waiting_device":
      // Shares the clock with "pending" below, and only the colour tells them apart: the warning
      // tone marks a run that waits for a device.
      return <Clock {...props} className={`${place} text-warning`} />;
    case "pending":
      return <Clock {...props} className={`${place} text-muted`} />;
    case "cancelled":
      return <CircleSlash {...props} className={`${place} text-muted`} />;
  }
}
