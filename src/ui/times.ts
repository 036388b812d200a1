import { toWallClock } from "./dateFormats.ts";

/** How people read when something was or will be. For the values of date fields see dateFormats.ts. */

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
  const day = isTimeOnly ? undefined : ({ month: "2-digit", day: "2-digit" } as const);
  const formatter = new Intl.DateTimeFormat(locale, {
    ...day,
    hour: "2-digit",
    minute: "2-digit",
    timeZone: "UTC",
  });
  formatters.set(key, formatter);
  return formatter;
}
