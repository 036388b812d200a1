/*
 * Puts a version's time into words, either as a distance from now or as the heading of its day.
 * Both functions go the same way: a formatter among the labels answers first, a text that is no
 * time comes back unchanged, then the given labels are laid over the built-in words, and a time
 * too far off for them becomes a date.
 */
import { timeInWords } from "#src/ui/times.ts";
import type { VersionPanelLabels } from "./versionLabels.ts";

type TimeLabels = Partial<
  Pick<
    VersionPanelLabels,
    | "formatRelativeTime"
    | "formatTimeSectionLabel"
    | "justNow"
    | "lessThanMinuteFromNow"
    | "minutesAgo"
    | "hoursAgo"
    | "daysAgo"
    | "minutesFromNow"
    | "hoursFromNow"
    | "daysFromNow"
    | "today"
    | "yesterday"
    | "earlierThisWeek"
  >
>;

const MINUTE = 60_000;

/** How long ago a version was made, or how soon it goes. What is no time stays as it is. */
export function formatVersionRelativeTime(time: string, locale?: string, labels: TimeLabels = {}): string {
  if (labels.formatRelativeTime) return labels.formatRelativeTime(time);
  const date = new Date(time);
  const age = Date.now() - +date;
  if (Number.isNaN(age)) return time;
  // Labels win over the built-in words key by key, so a caller may give just one.
  const words = { ...wordsIn(locale), ...labels };
  // What is ahead rounds up and what is past rounds down. Each unit is rounded from the one before
  // it: 59 minutes and a second ahead become 60 minutes, then 1 hour.
  const round = age < 0 ? Math.ceil : Math.floor;
  const minutes = round(Math.abs(age) / MINUTE);
  const hours = round(minutes / 60);
  const days = round(hours / 24);
  if (age < 0) {
    if (minutes <= 1) return words.lessThanMinuteFromNow;
    if (minutes < 60) return words.minutesFromNow(minutes);
    if (hours < 24) return words.hoursFromNow(hours);
    // Seven is included here but not for the past, where seven full days are a date.
    if (days <= 7) return words.daysFromNow(days);
  } else {
    if (minutes < 1) return words.justNow;
    if (minutes < 60) return words.minutesAgo(minutes);
    if (hours < 24) return words.hoursAgo(hours);
    if (days < 7) return words.daysAgo(days);
  }
  return timeInWords(time, locale, { month: "short", day: "numeric" }, () => time);
}

/** The heading above the versions of a day. */
export function formatVersionSectionLabel(time: string, locale?: string, labels: TimeLabels = {}): string {
  if (labels.formatTimeSectionLabel) return labels.formatTimeSectionLabel(time);
  const date = new Date(time);
  if (Number.isNaN(+date)) return time;
  const words = { ...wordsIn(locale), ...labels };
  const now = new Date();
  // Midnight at the start of a local day. A day of the month below 1 runs back into the month
  // before, so this works on the 1st as well.
  const daysAgo = (days: number) => new Date(now.getFullYear(), now.getMonth(), now.getDate() - days);
  if (date.toDateString() === now.toDateString()) return words.today;
  if (date.toDateString() === daysAgo(1).toDateString()) return words.yesterday;
  // getDay counts from Sunday as 0; this gives the days since Monday: Thursday (4 + 6) % 7 = 3,
  // Sunday 6.
  const monday = daysAgo((now.getDay() + 6) % 7);
  // Later days of this week aren't "earlier", so they go on to the full date.
  if (date >= monday && date < now) return words.earlierThisWeek;
  return timeInWords(time, locale || "zh-CN", { year: "numeric", month: "long", day: "numeric" }, () => time);
}

/**
 * Without a locale the words are Chinese; every other language than Chinese gets the English ones.
 */
const wordsIn = (locale?: string) => (!locale || locale.startsWith("zh") ? CHINESE : ENGLISH);

const CHINESE = {
  justNow: "刚刚",
  lessThanMinuteFromNow: "1 分钟内",
  minutesAgo: (n: number) => `${n} 分钟前`,
  hoursAgo: (n: number) => `${n} 小时前`,
  daysAgo: (n: number) => `${n} 天前`,
  minutesFromNow: (n: number) => `${n} 分钟后`,
  hoursFromNow: (n: number) => `${n} 小时后`,
  daysFromNow: (n: number) => `${n} 天后`,
  today: "今天",
  yesterday: "昨天",
  earlierThisWeek: "本周更早",
};

/**
 * Typed by the Chinese words, so a key missing here doesn't compile.
 */
const ENGLISH: typeof CHINESE = {
  justNow: "Just now",
  lessThanMinuteFromNow: "in <1m",
  minutesAgo: (n) => `${n}m ago`,
  hoursAgo: (n) => `${n}h ago`,
  daysAgo: (n) => `${n}d ago`,
  minutesFromNow: (n) => `in ${n}m`,
  hoursFromNow: (n) => `in ${n}h`,
  daysFromNow: (n) => `in ${n}d`,
  today: "Today",
  yesterday: "Yesterday",
  earlierThisWeek: "Earlier This Week",
};
