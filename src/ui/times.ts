import { toWallClock } from "./dateFormats.ts";

/** How people read when something was or will be. For the values of date fields see dateFormats.ts. */

/** The day on this machine's calendar, as files have it: "2026-03-31". */
export const dateText = (date: Date): string =>
  [date.getFullYear(), date.getMonth() + 1, date.getDate()]
    .map((part) => String(part).padStart(2, "0"))
    .join("-");

/** The day in words: "Jan 2, 2027". What is no time stays as it is. */
export const formatDay = (isoTime: string, language: string): string =>
  inWords(isoTime, language, { dateStyle: "medium" });

/** The day and the time: "Jan 2, 2027, 3:04 PM". */
export const formatMoment = (isoTime: string, language: string): string =>
  inWords(isoTime, language, { dateStyle: "medium", timeStyle: "short" });

/**
 * A moment in as few characters as serve: the time alone for today, with the day for any other. In the zone of this
 * machine.
 */
export function formatSmartTime(timestamp: string | number | null | undefined, locale: string): string {
  if (timestamp === null || timestamp === undefined || timestamp === "") return "-";
  const date = new Date(timestamp);
  if (Number.isNaN(+date)) return String(timestamp);
  try {
    const isToday = date.toDateString() === new Date().toDateString();
    return formatterOf(locale, isToday).format(toWallClock(date));
  } catch {
    return String(timestamp);
  }
}

/** Below which age, in which unit (both in milliseconds), and its words. */
export type AgeStep = readonly [below: number, unit: number, words: (count: number) => string];

/** How long ago it was, by the first step that holds; the day where none does, as for a time to come. */
export function formatAgo(
  isoTime: string,
  steps: readonly AgeStep[],
  language: string,
  now = Date.now(),
): string {
  const age = now - Date.parse(isoTime);
  if (Number.isNaN(age)) return "";
  const step = age >= 0 && steps.find(([below]) => age < below);
  return step ? step[2](Math.floor(age / step[1])) : new Date(isoTime).toLocaleDateString(language);
}

function inWords(isoTime: string, language: string, style: Intl.DateTimeFormatOptions): string {
  const date = new Date(isoTime);
  if (Number.isNaN(+date)) return isoTime;
  try {
    return date.toLocaleString(language, style);
  } catch {
    // a language that the browser doesn't know
    return date.toLocaleString();
  }
}

const formatters = new Map<string, Intl.DateTimeFormat>();

/**
 * Kept, because making one takes longer than formatting a screen of messages. In UTC, and therefore given wall-clock
 * times: a kept one would go on in the old zone after a journey.
 */
function formatterOf(locale: string, isTimeOnly: boolean): Intl.DateTimeFormat {
  const key = `${locale} ${isTimeOnly}`;
  const known = formatters.get(key);
  if (known) return known;
  // "8:05 PM", but "08:05"
  const { hour12: hasHalfDays } = new Intl.DateTimeFormat(locale, { hour: "numeric" }).resolvedOptions();
  const formatter = new Intl.DateTimeFormat(locale, {
    ...(isTimeOnly
      ? { timeStyle: "short" }
      : { month: "2-digit", day: "2-digit", hour: hasHalfDays ? "numeric" : "2-digit", minute: "2-digit" }),
    timeZone: "UTC",
  });
  formatters.set(key, formatter);
  return formatter;
}

/** Minutes and seconds: "14:32". */
export const clockText = (seconds: number): string =>
  `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, "0")}`;
