/*
 * Pins the wording at the borders between units, for ages counted back from a fixed moment.
 */
import { expect, test } from "vitest";
import { formatSessionRelativeTime } from "./sessionAge.ts";

const [MINUTE, HOUR, DAY] = [60_000, 3_600_000, 86_400_000];

// A time in the future counts as just now; 34 days are still 4 weeks, 35 are a month.
test.each([
  [-MINUTE, "刚刚"],
  [59_000, "刚刚"],
  [59 * MINUTE, "59 分钟"],
  [23 * HOUR, "23 小时"],
  [6 * DAY, "6 天"],
  [34 * DAY, "4 周"],
  [35 * DAY, "1 个月"],
  [359 * DAY, "11 个月"],
  [362 * DAY, "1 年"],
  [730 * DAY, "2 年"],
])("%d ms ago: %s", (age, text) => {
  const now = Date.parse("2027-01-01");
  expect(formatSessionRelativeTime(now - age, now)).toBe(text);
});
