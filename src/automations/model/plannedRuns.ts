import type { TrackerRecord } from "#protocol/api/tracker.ts";
import { nextTime } from "#protocol/automations/schedule.ts";
import { trackerNextRunAt } from "./scheduledAutomation.ts";

export interface PlannedRun<Tracker> {
  tracker: Tracker;
  /** The first time of that day. */
  at: number;
  /** Whether the run comes again on the same day. */
  isRepeated: boolean;
}

type Planned = Pick<TrackerRecord, "status" | "next_run_at" | "trigger_type" | "schedule_config">;

/** The runs that begin by themselves on a day, in their order. */
export function plannedOn<Tracker extends Planned>(
  day: Date,
  trackers: readonly Tracker[],
): PlannedRun<Tracker>[] {
  const end = dayAfter(day).getTime();
  return trackers
    .flatMap((tracker) => {
      const next = Date.parse(trackerNextRunAt(tracker) ?? "");
      if (!(next < end)) return [];
      const trigger = { type: tracker.trigger_type, config: tracker.schedule_config };
      const at = next >= day.getTime() ? next : nextTime(trigger, next, day.getTime() - 1);
      if (at === null || at >= end) return [];
      return { tracker, at, isRepeated: (nextTime(trigger, next, at) ?? end) < end };
    })
    .toSorted((one, other) => one.at - other.at);
}

export const dayAfter = (day: Date, count = 1): Date =>
  new Date(day.getFullYear(), day.getMonth(), day.getDate() + count);
