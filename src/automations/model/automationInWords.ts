import { type AskedTimes, triggerOf } from "#protocol/automations/asked.ts";
import i18n from "#src/services/i18n.ts";
import { describeTriggerFrequency } from "./triggerFrequency.ts";

type Input = Readonly<Record<string, unknown>>;

/** What an agent wants to do by itself, and when, for the person who decides on it. */
export function automationInWords(input: Input): Record<string, unknown> {
  const { instructions, repeat: _, time: __, once_at: ___, ...rest } = input;
  return {
    // the schedule of one's own, too, which one line can't say
    ...rest,
    [i18n.t("kivtracker:panel.columns.instructions", "指令")]: instructions,
    [i18n.t("kivtracker:panel.columns.schedule", "执行时间")]: askedSchedule(input),
  };
}

export function askedSchedule(times: Input): string {
  const { type, config } = triggerOf(times as AskedTimes);
  return describeTriggerFrequency(type, config, i18n.t).summary;
}
