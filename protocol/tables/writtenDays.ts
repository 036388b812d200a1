import { isDay, plainClock, WEEKDAY_BEHIND, wholeYear } from "./dates.ts";

/** How people write a day whose year doesn't stand first with all its figures. */
export const DAY_WRITINGS = ["day_first", "month_first", "year_first"] as const;
export type DayWriting = (typeof DAY_WRITINGS)[number];

/** How a language, as requests name it, writes "01/02/03". */
export function dayWritingIn(language: string): DayWriting {
  const code = language.split(/[,;]/)[0]!.trim();
  if (/^(?:ja|ko|zh)\b/i.test(code)) return "year_first";
  return /^en(-US)?$/i.test(code) ? "month_first" : "day_first";
}

const TIME = String.raw`(?:,?\s+(\d{1,2}):(\d{2})(?::(\d{2}))?)?$`;
const YEAR_LAST = new RegExp(String.raw`^(\d{1,2})([./-])(\d{1,2})\2(\d{4}|\d{2})${TIME}`);
/** "27.01.31", and "27. 1. 31." */
const YEAR_FIRST = new RegExp(String.raw`^(\d{2})([./-]) ?(\d{1,2})\2 ?(\d{1,2})\.?${WEEKDAY_BEHIND}${TIME}`);

/** "31.1.2027 9:30" as "2027-01-31 09:30:00"; undefined for what is no such day. */
export function dayIn(text: string, writing: DayWriting): string | undefined {
  const isYearFirst = writing === "year_first";
  const parts = (isYearFirst ? YEAR_FIRST : YEAR_LAST).exec(plainClock(text).trim());
  if (!parts) return undefined;
  const [, first = "", mark, second = "", last = "", hour, minute, seconds = "00"] = parts;
  // who writes points writes the day first, wherever they live
  if (mark === "." && writing === "month_first") return undefined;
  const [day, month] = writing === "month_first" ? [second, first] : [isYearFirst ? last : first, second];
  const year = wholeYear(isYearFirst ? first : last);
  const date = `${year}-${month.padStart(2, "0")}-${day.padStart(2, "0")}`;
  if (!isDay(date)) return undefined;
  return hour === undefined ? date : `${date} ${hour.padStart(2, "0")}:${minute}:${seconds}`;
}

/**
 * Texts that belong together tell by themselves whether "5/1/2027" is in May, as long as some of their days come after the
 * 12th. Nothing where they don't. `counts` tells how many each writing fits, `likely` is that of the language.
 */
export function commonWriting(
  { day_first: dayFirst, month_first: monthFirst, year_first: yearFirst }: Record<DayWriting, number>,
  likely: DayWriting,
): DayWriting | undefined {
  const most = Math.max(dayFirst, monthFirst);
  if (yearFirst > most || (yearFirst > 0 && yearFirst === most && likely === "year_first"))
    return "year_first";
  return dayFirst === monthFirst ? undefined : dayFirst > monthFirst ? "day_first" : "month_first";
}

export function dayWritingOf(texts: readonly string[], likely: DayWriting): DayWriting | undefined {
  const count = (writing: DayWriting) => texts.filter((text) => dayIn(text, writing)).length;
  const [day_first, month_first, year_first] = DAY_WRITINGS.map(count) as [number, number, number];
  return commonWriting({ day_first, month_first, year_first }, likely);
}
