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

/** Makes an automation's trigger of the times that an agent asked for. Without any it begins by hand. */
export function triggerOf({ repeat, time = "09:00", cron, once_at }: AskedTimes): Trigger {
  if (once_at) return { type: "at", config: { at: momentOf(once_at, time) } };
  const [hour, minute] = time.split(":").map(Number);
  const repeated = repeat && (repeat === "hourly" ? "0 * * * *" : `${minute} ${hour} * * ${DAYS[repeat]}`);
  const cron_expression = cron ?? repeated;
  if (!cron_expression) return { type: "manual", config: {} };
  const timezone = Intl.DateTimeFormat().resolvedOptions().timeZone;
  return { type: "cron", config: { cron_expression, timezone, catchup_policy: "run_once" } };
}

/**
 * The moment of a written time. Without a zone it is the person's own, wherever the server stands. What is no time is
 * refused there.
 */
function momentOf(text: string, time: string): string {
  const isDay = /^\d{4}-\d\d-\d\d$/.test(text);
  const moment = new Date(isDay ? `${text}T${time.padStart(5, "0")}` : text);
  return Number.isNaN(moment.getTime()) ? text : moment.toISOString();
}
