/*
 * Checks the relative times and the day headings against a clock that stands still at noon on a
 * Thursday. Each row gives a distance from that moment, negative for the past, and the words
 * expected for it.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { formatVersionRelativeTime, formatVersionSectionLabel } from "./versionTimes.ts";

// a Thursday
const NOW = new Date(2026, 6, 16, 12).getTime();
// The fake timers replace Date too, so the tested code reads NOW as the present.
beforeEach(() => void vi.useFakeTimers({ now: NOW }));
afterEach(() => void vi.useRealTimers());

const SECOND = 1000;
const MINUTE = 60 * SECOND;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;
const after = (milliseconds: number) => new Date(NOW + milliseconds).toISOString();

// Times ahead round up and past ones down: 61 seconds ahead are 2 minutes, 119 minutes ago are 1
// hour. One second over seven days rounds up to eight and shows a date.
it.each<[number, string, string]>([
  [30 * SECOND, "1 分钟内", "in <1m"],
  [61 * SECOND, "2 分钟后", "in 2m"],
  [59 * MINUTE + SECOND, "1 小时后", "in 1h"],
  [7 * DAY, "7 天后", "in 7d"],
  [7 * DAY + SECOND, "7月23日", "Jul 23"],
  [-30 * SECOND, "刚刚", "Just now"],
  [-5 * MINUTE, "5 分钟前", "5m ago"],
  [-119 * MINUTE, "1 小时前", "1h ago"],
  [-6.9 * DAY, "6 天前", "6d ago"],
  [-7 * DAY, "7月9日", "Jul 9"],
])("%d milliseconds from now are %s, or %s", (milliseconds, chinese, english) => {
  expect(formatVersionRelativeTime(after(milliseconds), "zh-CN")).toBe(chinese);
  expect(formatVersionRelativeTime(after(milliseconds), "en-US")).toBe(english);
});

it("says it in given words, which come before all others", () => {
  expect(formatVersionRelativeTime(after(-5 * MINUTE), "de-DE", { minutesAgo: (n) => `vor ${n} Min.` })).toBe(
    "vor 5 Min.",
  );
  expect(formatVersionRelativeTime(after(0), "en-US", { formatRelativeTime: () => "now!" })).toBe("now!");
  expect(formatVersionRelativeTime("soon")).toBe("soon");
  expect(formatVersionSectionLabel("soon")).toBe("soon");
});

// Thirteen hours before noon is 23:00 of the day before. Three days back is Monday, where the week
// begins; four is Sunday, outside it.
it.each<[number, string]>([
  [-HOUR, "Today"],
  [-13 * HOUR, "Yesterday"],
  [-3 * DAY, "Earlier This Week"],
  [-4 * DAY, "July 12, 2026"],
  [3 * DAY, "July 19, 2026"],
])("%d milliseconds from now belong to %s", (milliseconds, section) => {
  expect(formatVersionSectionLabel(after(milliseconds), "en-US")).toBe(section);
});
