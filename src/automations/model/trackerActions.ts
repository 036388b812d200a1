/*
 * Sends what a person does with an automation to the server, tells the outcome in a toast and then
 * has the automations refreshed, whether the request succeeded or not. Switching and starting a
 * run swallow a failed request after the toast, so callers needn't catch it. Deleting throws it
 * on, so callers can tell whether to go ahead.
 */
import i18n from "#src/services/i18n.ts";
import { TRACKER, type TrackerRecord } from "#protocol/api/tracker.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import { createLogger } from "#src/services/log.ts";
import { toast } from "#src/ui/toast.tsx";
import { refreshAutomations } from "../trackers.ts";
import { describeTriggerFrequency } from "./triggerFrequency.ts";

export type TrackerAction = "activate" | "resume" | "pause" | "trigger";

const log = createLogger("AutomationActions");

/**
 * Has no entry for "trigger", which `performTrackerAction` must therefore branch off before it
 * looks up an endpoint here.
 */
const SWITCHES = { activate: TRACKER.ACTIVATE, resume: TRACKER.RESUME, pause: TRACKER.PAUSE };

/** What a switch does next. */
export const switchAction = ({ status }: Pick<TrackerRecord, "status">): TrackerAction =>
  status === "active" ? "pause" : status === "draft" ? "activate" : "resume";

/** Does something with an automation and says how it went. Never fails. */
export async function performTrackerAction(tracker: TrackerRecord, action: TrackerAction): Promise<void> {
  // A second run isn't started beside one that is under way: no request, no toast and no refresh
  // follow.
  if (action === "trigger" && tracker.has_active_run) return;
  try {
    if (action === "trigger") await apiService.call(TRACKER.TRIGGER(tracker.id), { body: {} });
    else await apiService.call(SWITCHES[action](tracker.id), { method: "POST" });
    toast.success(doneText(tracker, action));
  } catch (error) {
    log.error("an automation stays as it was:", action, error);
    toast.error(failureText(error, i18n.t("kivtracker:toast.error", "操作失败，请重试")));
  } finally {
    // Also after a failure, since the automation may have changed on the server in the meantime.
    await refreshAutomations();
  }
}

function doneText({ trigger_type, schedule_config }: TrackerRecord, action: TrackerAction): string {
  const { t } = i18n;
  const { summary, isHighFrequency } = describeTriggerFrequency(trigger_type, schedule_config, t);
  switch (action) {
    case "activate":
      // Only switching on a frequent automation names its frequency. An interval of 600 seconds,
      // for example, is told as about every 10 minutes and 144 times a day.
      return isHighFrequency
        ? t("kivtracker:detail.highFrequencyToast", "已启用 · {{summary}}", { summary })
        : t("kivtracker:toast.activated", "已启用");
    case "resume":
      return t("kivtracker:detail.actions.resumed", "任务已启用");
    case "pause":
      return t("kivtracker:detail.actions.paused", "任务已暂停");
    case "trigger":
      return t("kivtracker:detail.actions.triggered", "已开始执行");
  }
}

/** Deletes an automation. This and the next fail like the request, after a word to the person. */
export const deleteTracker = ({ id }: TrackerRecord): Promise<void> =>
  remove(TRACKER.DELETE(id), {
    done: i18n.t("kivtracker:detail.actions.deleted", "任务已删除"),
    failed: i18n.t("kivtracker:toast.error", "操作失败，请重试"),
  });

export const deleteHistory = ({ id }: TrackerRecord): Promise<void> =>
  remove(TRACKER.DELETE_HISTORY(id), {
    done: i18n.t("kivtracker:chatSidebar.deleteHistorySuccess", "历史记录已删除"),
    failed: i18n.t("kivtracker:chatSidebar.deleteHistoryFailed", "删除失败，请重试"),
  });

async function remove(
  endpoint: ReturnType<typeof TRACKER.DELETE>,
  texts: { done: string; failed: string },
): Promise<void> {
  try {
    await apiService.call(endpoint, { method: "DELETE" });
    toast.success(texts.done);
  } catch (error) {
    toast.error(failureText(error, texts.failed));
    // Keeps the caller's next steps from running: `DeleteHistoryButton`, for one, leaves the page
    // only after a deletion that worked.
    throw error;
  } finally {
    await refreshAutomations();
  }
}
