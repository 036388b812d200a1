import type { TrackerRecord } from "#protocol/api/tracker.ts";
import { dateText, formatTime } from "#src/ui/times.ts";

/** When automations run, in the words and times that every list of them shows. */

const SCHEDULED = ["cron", "interval", "at"];
const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;
const DAY_MS = 24 * HOUR_MS;
/** Up to when a time is told in hours; beyond it, a day says more. */
const RELATIVE_MS = 72 * HOUR_MS;

const isScheduledTriggerType = (type: string): boolean => SCHEDULED.includes(type);
/** Whether people can set all of such a trigger in the form. */
export const isSupportedTriggerType = (type: string): boolean =>
  type === "manual" || isScheduledTriggerType(type);

/** When an automation runs next: only one that is switched on does. */
export const trackerNextRunAt = ({
  status,
  next_run_at,
}: Pick<TrackerRecord, "status" | "next_run_at">): string | null =>
  status === "active" ? next_run_at : null;

/** A time as "2027-01-04 07:30", by this computer's clock; empty for what is no time. */
export function formatScheduleTime(time: string | null | undefined): string {
  const date = new Date(time ?? "");
  if (Number.isNaN(+date)) return "";
  const clock = [date.getHours(), date.getMinutes()].map((part) => String(part).padStart(2, "0"));
  return `${dateText(date)} ${clock.join(":")}`;
}

/** How long ago a run was; older ones, and times to come, with their day. */
export function formatRelativeRunTime(
  time: string | null | undefined,
  language: string,
  now = Date.now(),
): string {
  const age = now - Date.parse(time ?? "");
  if (!(age >= 0 && age < RELATIVE_MS)) return formatScheduleTime(time);
  const words = new Intl.RelativeTimeFormat(language, { numeric: "auto" });
  if (age < MINUTE_MS) return words.format(0, "second");
  if (age < HOUR_MS) return words.format(-Math.floor(age / MINUTE_MS), "minute");
  return age < DAY_MS
    ? words.format(-Math.floor(age / HOUR_MS), "hour")
    : words.format(-Math.floor(age / DAY_MS), "day");
}

/** When the next run comes: "Tomorrow 08:00", "Mon 07:30"; what is further away with its day. */
export function formatNextRun(time: string, language: string, now = Date.now()): string {
  const date = new Date(time);
  const days = daysBetween(new Date(now), date);
  if (days < 0 || days > 6) return formatScheduleTime(time);
  const day =
    days < 2
      ? new Intl.RelativeTimeFormat(language, { numeric: "auto" }).format(days, "day")
      : date.toLocaleDateString(language, { weekday: "short" });
  return `${day.charAt(0).toLocaleUpperCase(language)}${day.slice(1)} ${formatTime(time, language)}`;
}

/** How many days lie between two dates by the calendar, whatever the time of day. */
export function daysBetween(from: Date, to: Date): number {
  const midnight = (date: Date) => Date.UTC(date.getFullYear(), date.getMonth(), date.getDate());
  return Math.round((midnight(to) - midnight(from)) / DAY_MS);
}
