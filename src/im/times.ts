import type { TFunction } from "i18next";
import { toWallClock } from "#src/ui/dateFormats.ts";

const DAY = { month: "short", day: "numeric" } as const;
const TIME = { timeStyle: "short" } as const;
const WEEKDAY = { weekday: "long" } as const;
const LONG_DAY = { month: "long", day: "numeric" } as const;
const LONG_DAY_OF_YEAR = { ...LONG_DAY, year: "numeric" } as const;
/** So many days back a weekday says more than a date. */
const WEEK = 6;

/** Beside a message: "10:04", "Yesterday 10:04", "Dec 18 10:04". */
export function formatIMMessageTime(
  iso: string,
  t: TFunction,
  locale: string,
  today = new Date().toDateString(),
): string {
  const date = dateOf(iso);
  if (!date) return "";
  const time = inWords(date, locale, TIME);
  const age = daysBetween(date, new Date(today));
  if (age === 0) return time;
  if (age === 1) return `${t("kivchat:yesterday", "昨天")} ${time}`;
  return `${inWords(date, locale, DAY)} ${time}`;
}

/** Between two days of a conversation. */
export function formatIMDateSeparator(
  iso: string,
  t: TFunction,
  locale: string,
  today = new Date().toDateString(),
): string {
  const date = dateOf(iso);
  if (!date) return "";
  const age = daysBetween(date, new Date(today));
  if (age === 0) return t("kivchat:today", "今天");
  if (age === 1) return t("kivchat:yesterday", "昨天");
  const isThisYear = date.getFullYear() === new Date(today).getFullYear();
  return inWords(date, locale, isThisYear ? LONG_DAY : LONG_DAY_OF_YEAR);
}

/** In the list of conversations, in as few characters as serve. */
export function formatIMConversationTime(
  iso: string,
  t: TFunction,
  locale: string,
  today = new Date().toDateString(),
): string {
  const date = dateOf(iso);
  if (!date) return "";
  const age = daysBetween(date, new Date(today));
  if (age === 0) return inWords(date, locale, TIME);
  if (age === 1) return t("kivchat:yesterday", "昨天");
  if (age > 1 && age <= WEEK) return inWords(date, locale, WEEKDAY);
  return inWords(date, locale, DAY);
}

/** Making a formatter takes longer than formatting a screen of messages. */
const formatters = new Map<object, Map<string, Intl.DateTimeFormat>>();

function inWords(date: Date, locale: string, style: Intl.DateTimeFormatOptions): string {
  const known = formatters.get(style) ?? new Map<string, Intl.DateTimeFormat>();
  formatters.set(style, known);
  // a kept one would go on in the old zone after a journey
  const formatter = known.get(locale) ?? new Intl.DateTimeFormat(locale, { ...style, timeZone: "UTC" });
  known.set(locale, formatter);
  return formatter.format(toWallClock(date));
}

function dateOf(iso: string): Date | undefined {
  const date = new Date(iso);
  return Number.isNaN(+date) ? undefined : date;
}

/** By the calendar of this machine; a day may have 23 hours. */
function daysBetween(date: Date, today: Date): number {
  const midnight = (day: Date) => new Date(day.getFullYear(), day.getMonth(), day.getDate()).getTime();
  return Math.round((midnight(today) - midnight(date)) / 86_400_000);
}
