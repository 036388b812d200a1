import { Cron } from "croner";

const SECOND = 1_000;
const MINUTE = 60 * SECOND;

/** When an automation begins by itself, as it is stored. */
export interface Trigger {
  type: string;
  config: Record<string, unknown>;
}

/** How long an automation can be due before it counts as missed: nobody was there to begin it. */
const MISSED_AFTER = 10 * MINUTE;
/** The longest time between two runs, a year. Far beyond it lie times that no date can say. */
const LONGEST_INTERVAL_S = 366 * 24 * 3600;
/** How long ago a time may be that passed while somebody pressed "Save". */
const JUST_PASSED = 10 * SECOND;
/** Up to how many missed runs are counted, as counting takes time. */
const MOST_COUNTED = 100;
const FIVE_FIELDS = /^\S+(\s+\S+){4}$/;

/** Why it can't be a schedule; nothing for one that is good, and for what only begins by hand. */
export function problemIn(trigger: Trigger): "schedule" | "often" | undefined {
  const { type, config } = trigger;
  if (type === "manual") return undefined;
  if (type === "interval") {
    const seconds = secondsOf(config);
    if (seconds < 60) return "often";
    return seconds <= LONGEST_INTERVAL_S ? undefined : "schedule";
  }
  if (type === "at") return Number.isFinite(timeOf(config)) ? undefined : "schedule";
  return cronOf(config) ? undefined : "schedule";
}

/** The first time from now on. One that has only just passed still counts. */
export function firstTime(trigger: Trigger, now: number): number | null {
  if (trigger.type !== "at") return nextTime(trigger, now, now);
  const at = timeOf(trigger.config);
  return at > now - JUST_PASSED ? at : null;
}

/** The first time after `now` of a schedule that had one at `last`. */
export function nextTime({ type, config }: Trigger, last: number, now: number): number | null {
  if (type === "interval") {
    const interval = secondsOf(config) * SECOND;
    return interval >= MINUTE ? last + (Math.floor((now - last) / interval) + 1) * interval : null;
  }
  return type === "cron" ? (cronOf(config)?.nextRun(new Date(now))?.getTime() ?? null) : null;
}

export interface Due {
  /** Whether the automation begins now, once for all times that have passed. */
  begins: boolean;
  /** How many times pass by without a run. */
  missed: number;
  lastMissed: number | null;
  next: number | null;
}

/** What to do at a time that has come, be it now or while Norvane was closed. */
export function takeDue(
  trigger: Trigger,
  { dueAt, now, isBusy }: { dueAt: number; now: number; isBusy: boolean },
): Due {
  // it has no other time at which it would come
  if (trigger.type === "at" && isBusy)
    return { begins: false, missed: 0, lastMissed: null, next: now + MINUTE };
  const isSkipping = trigger.config["catchup_policy"] === "skip";
  const times = isBusy || isSkipping ? timesBetween(trigger, dueAt, now) : [dueAt];
  const late = times.filter((time) => time < now - MISSED_AFTER);
  const passed = isBusy ? times : isSkipping ? late : [];
  return {
    begins: !isBusy && (!isSkipping || late.length < times.length),
    missed: passed.length,
    lastMissed: passed.at(-1) ?? null,
    next: trigger.type === "at" ? null : nextTime(trigger, dueAt, now),
  };
}

/** The time for which a run was planned that began only later. */
export const missedAt = (dueAt: string | null, begunAt: number): string | null =>
  dueAt !== null && Date.parse(dueAt) < begunAt - MISSED_AFTER ? dueAt : null;

/** Whether a run that waited for its device has come too late to be of use. */
export const isMissed = ({ config }: Trigger, dueAt: number, now: number): boolean =>
  config["catchup_policy"] === "skip" && dueAt < now - MISSED_AFTER;

/** The latest of the times that have passed. */
function timesBetween({ type, config }: Trigger, first: number, now: number): number[] {
  if (type === "interval") {
    const interval = secondsOf(config) * SECOND;
    const last = Math.max(0, Math.floor((now - first) / interval));
    const count = Math.min(last + 1, MOST_COUNTED);
    return Array.from({ length: count }, (_, index) => first + (last - count + 1 + index) * interval);
  }
  const runs = type === "cron" ? (cronOf(config)?.previousRuns(MOST_COUNTED, new Date(now + 1)) ?? []) : [];
  const times = runs.map((run) => run.getTime()).filter((time) => time >= first);
  return times.length > 0 ? times.toReversed() : [first];
}

const secondsOf = ({ interval_seconds, seconds }: Trigger["config"]) => Number(interval_seconds ?? seconds);
const timeOf = ({ at }: Trigger["config"]) => (typeof at === "string" ? Date.parse(at) : Number.NaN);

/** Schedules that were read once, as reading one takes longer than asking it. */
const crons = new Map<string, Cron>();
const MOST_CRONS = 500;

/** Reads a schedule of five fields; nothing for anything else: nicknames and seconds don't count. */
function cronOf({ cron_expression, expression, timezone }: Trigger["config"]): Cron | undefined {
  const text = String(cron_expression ?? expression ?? "").trim();
  if (!FIVE_FIELDS.test(text)) return undefined;
  // countries give up time zones: this computer's is the next best
  const zone = typeof timezone === "string" && isTimeZone(timezone) ? timezone : undefined;
  const key = `${text} ${zone}`;
  const known = crons.get(key);
  if (known) return known;
  try {
    const cron = new Cron(text, { mode: "5-part", paused: true, ...(zone && { timezone: zone }) });
    if (crons.size >= MOST_CRONS) crons.clear();
    crons.set(key, cron);
    return cron;
  } catch {
    return undefined;
  }
}

export function isTimeZone(zone: string): boolean {
  try {
    new Intl.DateTimeFormat("en", { timeZone: zone });
    return true;
  } catch {
    return false;
  }
}
