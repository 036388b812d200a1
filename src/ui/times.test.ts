/*
 * Checks how moments and ages read against a clock that stands at 18:00 local time on 5 March
 * 2024, as months count from 0.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type AgeOptions, formatAge, formatSmartTime } from "./times.ts";

beforeEach(() => void vi.useFakeTimers({ now: new Date(2024, 2, 5, 18) }));
afterEach(() => void vi.useRealTimers());

// "no language" is no valid locale, so `Intl` throws and the timestamp itself is shown; its 0 also
// proves that the epoch doesn't count as empty.
test.each<[string, string | number | null, string, string]>([
  ["earlier today", +new Date(2024, 2, 5, 0, 5), "zh-CN", "00:05"],
  ["the same time yesterday", new Date(2024, 2, 4, 0, 5).toISOString(), "zh-CN", "03/04 00:05"],
  ["the same day last year", +new Date(2023, 2, 5, 9, 7), "de-DE", "05.03., 09:07"],
  ["where days have two halves", +new Date(2024, 2, 5, 9, 7), "en-US", "9:07 AM"],
  ["the epoch", 0, "no language", "0"],
  ["nothing", "", "zh-CN", "-"],
  ["nothing at all", null, "zh-CN", "-"],
  ["no date", "soon", "zh-CN", "soon"],
])("%s", (_, timestamp, locale, shown) => {
  expect(formatSmartTime(timestamp, locale)).toBe(shown);
});

// An age below zero is raised to 0, and 3,599,999 ms is rounded down to 59 minutes. Exactly 7 days
// is no longer below the default limit of 7, so the date appears.
test.each<[string, number, string, AgeOptions?]>([
  ["a clock that goes ahead", -90_000, "刚刚"],
  ["59 minutes", 3_599_999, "59 分钟前"],
  ["a day", 86_400_000, "1 天前"],
  ["a week", 7 * 86_400_000, "2月27日"],
  ["a week, where a month counts in days", 7 * 86_400_000, "7 天前", { days: 30 }],
  ["last year", 90 * 86_400_000, "2023年12月6日"],
])("the age of %s", (_, age, shown, options) => {
  expect(formatAge(new Date(Date.now() - age).toISOString(), options)).toBe(shown);
});
