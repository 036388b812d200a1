import { type AskedTimes, triggerOf } from "#protocol/automations/asked.ts";
import i18n from "#src/services/i18n.ts";
import { describeTriggerFrequency } from "./triggerFrequency.ts";

/** What an agent wants to do by itself, and when, for the person who decides on it. */
export function automationInWords({
  instructions,
  repeat,
  time,
  once_at,
  ...rest
}: Readonly<Record<string, unknown>>): Record<string, unknown> {
  const { type, config } = triggerOf({ repeat, time, once_at, cron: rest["cron"] } as AskedTimes);
  return {
    // the schedule of one's own, too, which one line can't say
    ...rest,
    [i18n.t("kivtracker:panel.columns.instructions", "指令")]: instructions,
    [i18n.t("kivtracker:panel.columns.schedule", "执行时间")]: describeTriggerFrequency(type, config, i18n.t)
      .summary,
  };
}
