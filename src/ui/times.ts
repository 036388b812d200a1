import i18n, { getCurrentLanguage } from "#src/services/i18n.ts";
import { toWallClock } from "./date/wallClock.ts";

/** How people read when something was or will be. For the values of date fields see dateFormats.ts. */

/** The day on this machine's calendar, as files have it: "2026-03-31". */
export const dateText = (date: Date): string =>
  [date.getFullYear(), date.getMonth() + 1, date.getDate()]
    .map((part) => String(part).padStart(2, "0"))
    .join("-");

/** The day in words: "Jan 2, 2027". What is no time stays as it is. */
export const formatDay = (isoTime: string, language: string): string =>
  timeInWords(isoTime, language, { dateStyle: "medium" });

/** The day and the time: "Jan 2, 2027, 3:04 PM". */
export const formatMoment = (isoTime: string, language: string): string =>
  timeInWords(isoTime, language, { dateStyle: "medium", timeStyle: "short" });

/** The time alone: "3:04 PM". */
export const formatTime = (isoTime: string, language: string): string => timeInWords(isoTime, language, TIME);

/** A day as "Dec 18", and of another year "Dec 18, 2026". */
export const formatShortDay = (isoTime: string, language: string, now = Date.now()): string =>
  timeInWords(isoTime, language, {
    month: "short",
    day: "numeric",
    ...(new Date(isoTime).getFullYear() !== new Date(now).getFullYear() && { year: "numeric" }),
  });

/**
 * A moment in as few characters as serve: the time alone for today, with the day for any other. In the zone of this
 * machine.
 */
export function formatSmartTime(timestamp: string | number | null | undefined, locale: string): string {
  if (timestamp === null || timestamp === undefined || timestamp === "") return "-";
  const date = new Date(timestamp);
  if (Number.isNaN(+date)) return String(timestamp);
  const isToday = date.toDateString() === new Date().toDateString();
  return timeInWords(timestamp, locale, isToday ? TIME : DAY_AND_TIME, () => String(timestamp));
}

const TIME = { timeStyle: "short" } as const;
const DAY_AND_TIME = { month: "2-digit", day: "2-digit", hour: "2-digit", minute: "2-digit" } as const;

const [MINUTE, HOUR, DAY] = [60_000, 3_600_000, 86_400_000];

export interface AgeOptions {
  /** From how many days on the day is told. */
  days?: number;
  now?: number;
  words?: AgeWords;
}

export interface AgeWords {
  now: () => string;
  minutes: (n: number) => string;
  hours: (n: number) => string;
  days: (n: number) => string;
}

const WORDS: AgeWords = {
  now: () => i18n.t("common:age.now", "刚刚"),
  minutes: (n) => i18n.t("common:age.minutes", "{{n}} 分钟前", { n }),
  hours: (n) => i18n.t("common:age.hours", "{{n}} 小时前", { n }),
  days: (n) => i18n.t("common:age.days", "{{n}} 天前", { n }),
};

/** How long ago it was, as lists tell it: "now", "5m", "3h", "2d", then the day. `Age` draws it. */
export function formatAge(
  isoTime: string,
  { days = 7, now = Date.now(), words = WORDS }: AgeOptions = {},
): string {
  // clocks of other devices may go ahead of this one
  const age = Math.max(0, now - Date.parse(isoTime));
  if (Number.isNaN(age)) return "";
  if (age < MINUTE) return words.now();
  if (age < HOUR) return words.minutes(Math.floor(age / MINUTE));
  if (age < DAY) return words.hours(Math.floor(age / HOUR));
  if (age < days * DAY) return words.days(Math.floor(age / DAY));
  return formatShortDay(isoTime, getCurrentLanguage(), now);
}

/** Minutes and seconds: "14:32". */
export const clockText = (seconds: number): string =>
  `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, "0")}`;

/** A time in words, for what has a style of its own. What is no time stays as it is. */
export function timeInWords(
  time: string | number,
  language: string | undefined,
  style: Intl.DateTimeFormatOptions,
  otherwise = (date: Date) => date.toLocaleString(),
): string {
  const date = new Date(time);
  if (Number.isNaN(+date)) return String(time);
  try {
    return formatterOf(language, style).format(toWallClock(date));
  } catch {
    // a language that the browser doesn't know
    return otherwise(date);
  }
}

const formatters = new Map<string, Intl.DateTimeFormat>();

/**
 * Kept, because making one takes longer than formatting a screen of messages. In UTC, and therefore given wall-clock
 * times: a kept one would go on in the old zone after a journey.
 */
function formatterOf(locale: string | undefined, style: Intl.DateTimeFormatOptions): Intl.DateTimeFormat {
  const key = [locale, ...Object.entries(style).flat()].join(" ");
  const known = formatters.get(key);
  if (known) return known;
  // "8:05 PM", but "08:05"
  const hasHalfDays =
    style.hour && new Intl.DateTimeFormat(locale, { hour: "numeric" }).resolvedOptions().hour12;
  const formatter = new Intl.DateTimeFormat(locale, {
    ...style,
    ...(hasHalfDays && { hour: "numeric" }),
    timeZone: "UTC",
  });
  formatters.set(key, formatter);
  return formatter;
}
