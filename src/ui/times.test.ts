import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { formatSmartTime } from "./times.ts";

beforeEach(() => void vi.useFakeTimers({ now: new Date(2024, 2, 5, 18) }));
afterEach(() => void vi.useRealTimers());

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
