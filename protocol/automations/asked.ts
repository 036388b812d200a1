import { isDay, ownTimeZone, readInstant } from "../tables/dates.ts";
import type { Trigger } from "./schedule.ts";

/** When an agent wants to work by itself, in the words that it has for that. */
export interface AskedTimes {
  repeat?: "hourly" | "daily" | "weekdays" | "mondays" | undefined;
  /** "07:30" */
  time?: string | undefined;
  cron?: string | undefined;
  once_at?: string | undefined;
}

const DAYS = { daily: "*", weekdays: "1-5", mondays: "1" };

/**
 * Makes an automation's trigger of the times that an agent asked for, as the person's clocks show them. Without any it
 * begins by hand.
 */
export function triggerOf(
  { repeat, time = "09:00", cron, once_at }: AskedTimes,
  timezone = ownTimeZone(),
): Trigger {
  if (once_at) return { type: "at", config: { at: momentOf(once_at, time, timezone) } };
  const [hour, minute] = time.split(":").map(Number);
  const repeated = repeat && (repeat === "hourly" ? "0 * * * *" : `${minute} ${hour} * * ${DAYS[repeat]}`);
  const cron_expression = cron ?? repeated;
  if (!cron_expression) return { type: "manual", config: {} };
  return { type: "cron", config: { cron_expression, timezone, catchup_policy: "run_once" } };
}

/** The moment of a written time. What is no time is refused by the server. */
function momentOf(text: string, time: string, timezone: string): string {
  const moment = readInstant(isDay(text) ? `${text} ${time}` : text, timezone) ?? Date.parse(text);
  return Number.isNaN(moment) ? text : new Date(moment).toISOString();
}
