import {
  addDays,
  dayKeyInZone,
  dayOf,
  isDay,
  readDay,
  readInstant,
  startOfDay,
  zonedDateParts,
} from "./dates.ts";

export const DATE_FILTER_PRESET_MODES = [
  "today",
  "yesterday",
  "tomorrow",
  "thisWeek",
  "lastWeek",
  "nextWeek",
  "thisMonth",
  "lastMonth",
  "nextMonth",
  "thisYear",
  "lastYear",
  "nextYear",
] as const;
/** The ways to filter dates that take a count of days. */
export const DATE_FILTER_INPUT_MODES = ["pastDays", "nextDays"] as const;

export type DateFilterMode =
  | (typeof DATE_FILTER_PRESET_MODES)[number]
  | (typeof DATE_FILTER_INPUT_MODES)[number]
  | "exactDate"
  | "dateRange";

/** What a rule compares the dates of a field with. */
export interface DateFilterValue {
  mode: DateFilterMode;
  /** Where days begin and end; UTC when it is empty. */
  timeZone?: string;
  exactDate?: string;
  /** The last day of a "dateRange". */
  exactDateEnd?: string;
  numberOfDays?: number;
}

/** First and last day. Plain days are compared with these. */
export interface DaySpan {
  first: string;
  last: string;
}

/** Epoch milliseconds, both included. */
export interface InstantSpan {
  start: number;
  end: number;
}

/** The days that a value names at a moment; null when it names none. */
export function resolveDateFilterDays(value: DateFilterValue, now = Date.now()): DaySpan | null {
  const { year, month, day, weekday } = zonedDateParts(now, zoneOf(value));
  const today = dayOf({ year, month, day });
  const one = (date: string) => ({ first: date, last: date });
  const week = (offset: number) => {
    // a week begins on Monday
    const first = addDays(today, offset * 7 - ((weekday + 6) % 7));
    return { first, last: addDays(first, 6) };
  };
  const months = (from: number, count: number) => ({
    first: firstOfMonth(year, from),
    last: addDays(firstOfMonth(year, from + count), -1),
  });

  switch (value.mode) {
    case "today":
      return one(today);
    case "yesterday":
      return one(addDays(today, -1));
    case "tomorrow":
      return one(addDays(today, 1));
    case "thisWeek":
      return week(0);
    case "lastWeek":
      return week(-1);
    case "nextWeek":
      return week(1);
    case "thisMonth":
      return months(month, 1);
    case "lastMonth":
      return months(month - 1, 1);
    case "nextMonth":
      return months(month + 1, 1);
    case "thisYear":
      return months(1, 12);
    case "lastYear":
      return months(-11, 12);
    case "nextYear":
      return months(13, 12);
    case "pastDays":
      return { first: addDays(today, 1 - numberOfDays(value)), last: today };
    case "nextDays":
      return { first: today, last: addDays(today, numberOfDays(value) - 1) };
    case "exactDate":
      return isDay(value.exactDate ?? "") ? one(value.exactDate!) : null;
    case "dateRange": {
      const days = [value.exactDate ?? "", value.exactDateEnd ?? ""].sort();
      return days.every(isDay) ? { first: days[0]!, last: days[1]! } : null;
    }
    default:
      return null;
  }
}

/** The same days as instants, for cells that hold a time. */
export function resolveDateFilterRange(value: DateFilterValue, now = Date.now()): InstantSpan | null {
  const days = resolveDateFilterDays(value, now);
  if (!days) return null;
  const zone = zoneOf(value);
  return { start: startOfDay(days.first, zone)!, end: startOfDay(addDays(days.last, 1), zone)! - 1 };
}

/** What the dates of a field are compared with: days by their days, times by the instants. */
export interface DateSpans {
  days: DaySpan;
  instants: InstantSpan;
}

/**
 * `zone` is that of the field. Other programs and agents also name a day or a moment as text. Null when the value names
 * no time.
 */
export function resolveDateSpans(value: unknown, zone: string, now = Date.now()): DateSpans | null {
  const text = isDateFilterValue(value) ? "" : String(value);
  const moment = readInstant(text, zone);
  if (moment !== undefined) {
    const day = dayKeyInZone(moment, zone);
    return { days: { first: day, last: day }, instants: { start: moment, end: moment } };
  }
  const asked: DateFilterValue = isDateFilterValue(value)
    ? { ...value, timeZone: value.timeZone?.trim() || zone }
    : { mode: "exactDate", exactDate: readDay(text) ?? "", timeZone: zone };
  const [days, instants] = [resolveDateFilterDays(asked, now), resolveDateFilterRange(asked, now)];
  return days && instants && { days, instants };
}

export const isDateFilterValue = (value: unknown): value is DateFilterValue =>
  typeof value === "object" && value !== null && "mode" in value && typeof value.mode === "string";

const zoneOf = ({ timeZone }: DateFilterValue) =>
  (typeof timeZone === "string" ? timeZone.trim() : "") || "UTC";

/** `month` counts on into other years: 0 is the December before, 13 the January after. */
const firstOfMonth = (year: number, month: number) =>
  new Date(Date.UTC(year, month - 1, 1)).toISOString().slice(0, 10);

/** Longer spans than a thousand years would leave the calendar. */
const MAX_DAYS = 366_000;

function numberOfDays({ numberOfDays }: DateFilterValue): number {
  const days = Math.floor(Number(numberOfDays ?? 1));
  return Number.isFinite(days) ? Math.min(Math.max(days, 1), MAX_DAYS) : 1;
}
