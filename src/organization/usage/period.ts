import type { UsagePeriod } from "#protocol/api/billing.ts";
import { dateText } from "#src/ui/times.ts";

/** What the usage page can show at once. */
export type PeriodChoice = "thisMonth" | "lastMonth" | "30days";

export interface DateRange {
  start: string;
  end: string;
}

/** The days from the first of this month up to today, by the calendar on the wall. */
export function currentMonthRange(now = new Date()): DateRange {
  return { start: dateText(new Date(now.getFullYear(), now.getMonth(), 1)), end: dateText(now) };
}

export function periodQuery(choice: PeriodChoice, now = new Date()): UsagePeriod {
  if (choice === "30days") return { days: 30 };
  const [year, month] = [now.getFullYear(), now.getMonth()];
  const { start, end } =
    choice === "thisMonth"
      ? currentMonthRange(now)
      : { start: dateText(new Date(year, month - 1, 1)), end: dateText(new Date(year, month, 0)) };
  return { start_date: start, end_date: end };
}

/** The moments at which the days begin and end where the reader is. Half a date bounds nothing. */
export const startOfDayIso = (date: string): string | undefined => momentOf(date, "00:00:00");
export const endOfDayIso = (date: string): string | undefined => momentOf(date, "23:59:59.999");

function momentOf(date: string, time: string): string | undefined {
  const moment = new Date(`${date.trim()}T${time}`);
  return Number.isNaN(+moment) ? undefined : moment.toISOString();
}

const DAY_MS = 86_400_000;

/** How many days a period has, both ends included. */
export const daysIn = ({ start, end }: DateRange): number =>
  Math.round((Date.parse(end) - Date.parse(start)) / DAY_MS) + 1;
