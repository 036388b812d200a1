import type { TFunction } from "i18next";

const DAY = { month: "short", day: "numeric" } as const;
const TIME = { timeStyle: "short" } as const;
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
  const time = date.toLocaleTimeString(locale, TIME);
  const age = daysBetween(date, new Date(today));
  if (age === 0) return time;
  if (age === 1) return `${t("kivchat:yesterday", "昨天")} ${time}`;
  return `${date.toLocaleDateString(locale, DAY)} ${time}`;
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
  return date.toLocaleDateString(locale, {
    month: "long",
    day: "numeric",
    ...(!isThisYear && { year: "numeric" }),
  });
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
  if (age === 0) return date.toLocaleTimeString(locale, TIME);
  if (age === 1) return t("kivchat:yesterday", "昨天");
  if (age > 1 && age <= WEEK) return date.toLocaleDateString(locale, { weekday: "long" });
  return date.toLocaleDateString(locale, DAY);
}

export const isSameDay = (one: string, other: string): boolean =>
  new Date(one).toDateString() === new Date(other).toDateString();

function dateOf(iso: string): Date | undefined {
  const date = new Date(iso);
  return Number.isNaN(+date) ? undefined : date;
}

/** By the calendar of this machine; a day may have 23 hours. */
function daysBetween(date: Date, today: Date): number {
  const midnight = (day: Date) => new Date(day.getFullYear(), day.getMonth(), day.getDate()).getTime();
  return Math.round((midnight(today) - midnight(date)) / 86_400_000);
}
