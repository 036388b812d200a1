import { isDay, wholeYear } from "./dates.ts";

/** How people write a day whose year stands last. */
export type DayWriting = "day_first" | "month_first";

/** Where "1/2/2027" is the second of January; of all languages, as requests name them. */
export const isMonthFirst = (language: string) => /^en(-US)?$/i.test(language.split(/[,;]/)[0]!.trim());

const DATE = /^(\d{1,2})([./-])(\d{1,2})\2(\d{4}|\d{2})(?:,?\s+(\d{1,2}):(\d{2})(?::(\d{2}))?\s*([ap]m)?)?$/i;

/** "31.1.2027 9:30" as "2027-01-31 09:30:00"; undefined for what is no such day. */
export function dayIn(text: string, writing: DayWriting): string | undefined {
  const parts = DATE.exec(text.trim());
  if (!parts) return undefined;
  const [, first = "", mark, second = "", year = "", hour, minute, seconds = "00", half] = parts;
  // who writes points writes the day first, wherever they live
  if (mark === "." && writing === "month_first") return undefined;
  const [day, month] = writing === "day_first" ? [first, second] : [second, first];
  const date = `${wholeYear(year)}-${month.padStart(2, "0")}-${day.padStart(2, "0")}`;
  if (!isDay(date)) return undefined;
  if (hour === undefined) return date;
  const hours = half ? (Number(hour) % 12) + (/p/i.test(half) ? 12 : 0) : Number(hour);
  return `${date} ${String(hours).padStart(2, "0")}:${minute}:${seconds}`;
}

/**
 * Texts that belong together tell by themselves whether "5/1/2027" is in May, as long as some of their days come after the
 * 12th. Nothing where they don't.
 */
export function dayWritingOf(texts: readonly string[]): DayWriting | undefined {
  const count = (writing: DayWriting) => texts.filter((text) => dayIn(text, writing)).length;
  const [dayFirst, monthFirst] = [count("day_first"), count("month_first")];
  return dayFirst === monthFirst ? undefined : dayFirst > monthFirst ? "day_first" : "month_first";
}
