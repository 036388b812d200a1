import type { TFunction } from "i18next";
import { timeInWords } from "#src/ui/times.ts";

const DAY = { month: "short", day: "numeric" } as const;
const TIME = { timeStyle: "short" } as const;
const LONG_DAY = { month: "long", day: "numeric" } as const;
const LONG_DAY_OF_YEAR = { ...LONG_DAY, year: "numeric" } as const;

/** The time beside a message: "10:04", "Yesterday 10:04", "Dec 18 10:04". */
export const formatIMMessageTime = byAge(({ age, yesterday, inWords }) => {
  const time = inWords(TIME);
  if (age === 0) return time;
  return `${age === 1 ? yesterday() : inWords(DAY)} ${time}`;
});

/** The words between two days of a conversation. */
export const formatIMDateSeparator = byAge(({ age, isThisYear, t, yesterday, inWords }) => {
  if (age === 0) return t("kivchat:today", "今天");
  if (age === 1) return yesterday();
  return inWords(isThisYear ? LONG_DAY : LONG_DAY_OF_YEAR);
});

/** The time in the list of conversations, in as few characters as serve. */
export const formatIMConversationTime = byAge(({ age, yesterday, inWords }) => {
  if (age === 0) return inWords(TIME);
  if (age === 1) return yesterday();
  return inWords(DAY);
});

interface Moment {
  /** How long ago it was, in days of the calendar. */
  age: number;
  isThisYear: boolean;
  t: TFunction;
  yesterday: () => string;
  inWords: (style: Intl.DateTimeFormatOptions) => string;
}

/** What is no time has no words. */
function byAge(words: (moment: Moment) => string) {
  return (iso: string, t: TFunction, locale: string, today = new Date().toDateString()): string => {
    const date = new Date(iso);
    if (Number.isNaN(+date)) return "";
    const now = new Date(today);
    return words({
      age: daysBetween(date, now),
      isThisYear: date.getFullYear() === now.getFullYear(),
      t,
      yesterday: () => t("kivchat:yesterday", "昨天"),
      inWords: (style) => timeInWords(iso, locale, style),
    });
  };
}

/** How many days lie between two dates, by the calendar of this machine; one may have 23 hours. */
function daysBetween(date: Date, today: Date): number {
  const midnight = (day: Date) => new Date(day.getFullYear(), day.getMonth(), day.getDate()).getTime();
  return Math.round((midnight(today) - midnight(date)) / 86_400_000);
}
