import { TZDate } from "@date-fns/tz";

/** A day as people count it, with the times between which it lies. */
export interface Day {
  /** The date, such as "2026-03-31". */
  date: string;
  begins: number;
  ends: number;
  monthBegins: string;
  monthEnds: number;
}

let lastDay: (Day & { timeZone: string }) | undefined;

/** The day on which a time lies. Where it has none, as when summer time begins, it begins at its first moment. */
export function dayAt(time: number, timeZone: string): Day {
  // most questions are about the same day
  if (lastDay?.timeZone === timeZone && time >= lastDay.begins && time < lastDay.ends) return lastDay;
  const at = new TZDate(time, timeZone);
  const [year, month, day] = [at.getFullYear(), at.getMonth(), at.getDate()];
  const begins = (monthThen: number, dayThen: number) =>
    new TZDate(year, monthThen, dayThen, timeZone).getTime();
  lastDay = {
    timeZone,
    date: written(year, month, day),
    begins: begins(month, day),
    ends: begins(month, day + 1),
    monthBegins: written(year, month, 1),
    monthEnds: begins(month + 1, 1),
  };
  return lastDay;
}

/** The moment at which a written day begins in a time zone. */
export function beginOf(date: string, timeZone: string): number {
  const [year = 0, month = 1, day = 1] = date.split("-").map(Number);
  return new TZDate(year, month - 1, day, timeZone).getTime();
}

/**
 * So many months later at the same hour. Where that month is shorter, it is its last day: counted from the first day
 * each time, the 31st comes back.
 */
export function addMonths(time: number, months: number, timeZone: string): number {
  const at = new TZDate(time, timeZone);
  const [year, month] = [at.getFullYear(), at.getMonth() + months];
  const days = new TZDate(year, month + 1, 0, timeZone).getDate();
  const clock = [at.getHours(), at.getMinutes(), at.getSeconds(), at.getMilliseconds()] as const;
  return new TZDate(year, month, Math.min(at.getDate(), days), ...clock, timeZone).getTime();
}

/** The day so many days later, or before. */
export function addDays(date: string, days: number): string {
  const [year = 0, month = 1, day = 1] = date.split("-").map(Number);
  return new Date(Date.UTC(year, month - 1, day + days)).toISOString().slice(0, 10);
}

export function daysBetween(from: string, to: string): string[] {
  const count = Math.round((Date.parse(to) - Date.parse(from)) / 86_400_000) + 1;
  return Array.from({ length: Math.max(0, count) }, (_, index) => addDays(from, index));
}

const written = (year: number, month: number, day: number) =>
  `${year}-${String(month + 1).padStart(2, "0")}-${String(day).padStart(2, "0")}`;

const clocks = new Map<string, Intl.DateTimeFormat>();

/** "2026-03-31 18:30:00", as spreadsheet programs of all regions read a time. */
export function momentAt(time: number, timeZone: string): string {
  let format = clocks.get(timeZone);
  if (!format) {
    format = new Intl.DateTimeFormat("en-GB", { timeZone, timeStyle: "medium" });
    clocks.set(timeZone, format);
  }
  return `${dayAt(time, timeZone).date} ${format.format(time)}`;
}
