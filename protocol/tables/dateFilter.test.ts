/*
 * Checks date filters at a fixed moment, so that the expected days don't depend on when the tests
 * run. The table covers the calendar days that each kind of filter names, the second test the
 * instants at which such days begin and end, and the last one the zone lookup beneath both.
 */
import { expect, test } from "vitest";
import { type DateFilterValue, resolveDateFilterDays, resolveDateFilterRange } from "./dateFilter.ts";
import { startOfDay, zonedDateParts } from "./dates.ts";

/** A Sunday in New York, already Monday in Shanghai. */
const NOW = Date.parse("2027-02-28T20:00:00Z");

// Cases without a zone count in UTC, where `NOW` is still Sunday: this week began six days
// earlier, on 22 February. In Shanghai it is Monday, so last week is that same week. A count of
// 7.9 is cut to 7 days, today included, and -3 is raised to 1.
test.each<[Partial<DateFilterValue>, string | null]>([
  [{ mode: "today" }, "2027-02-28 – 2027-02-28"],
  [{ mode: "today", timeZone: "Asia/Shanghai" }, "2027-03-01 – 2027-03-01"],
  [{ mode: "thisWeek" }, "2027-02-22 – 2027-02-28"],
  [{ mode: "nextWeek" }, "2027-03-01 – 2027-03-07"],
  [{ mode: "lastWeek", timeZone: "Asia/Shanghai" }, "2027-02-22 – 2027-02-28"],
  [{ mode: "thisMonth" }, "2027-02-01 – 2027-02-28"],
  [{ mode: "lastMonth" }, "2027-01-01 – 2027-01-31"],
  [{ mode: "nextMonth" }, "2027-03-01 – 2027-03-31"],
  [{ mode: "lastYear" }, "2026-01-01 – 2026-12-31"],
  [{ mode: "nextYear" }, "2028-01-01 – 2028-12-31"],
  [{ mode: "pastDays", numberOfDays: 7.9 }, "2027-02-22 – 2027-02-28"],
  [{ mode: "pastDays", numberOfDays: -3 }, "2027-02-28 – 2027-02-28"],
  [{ mode: "nextDays", numberOfDays: 2 }, "2027-02-28 – 2027-03-01"],
  [{ mode: "exactDate", exactDate: "2027-02-30" }, null],
  [{ mode: "dateRange", exactDate: "2027-03-02", exactDateEnd: "2027-01-01" }, "2027-01-01 – 2027-03-02"],
  [{ mode: "dateRange", exactDate: "2027-03-02" }, null],
  [{ mode: "someday" as never }, null],
])("%j", (value, days) => {
  const span = resolveDateFilterDays(value as DateFilterValue, NOW);
  expect(span && `${span.first} – ${span.last}`).toBe(days);
});

test("a day in which the clocks change has 23 or 25 hours", () => {
  const hours = (exactDate: string) => {
    const { start, end } = resolveDateFilterRange({
      mode: "exactDate",
      exactDate,
      timeZone: "Europe/Berlin",
    })!;
    // `end` is the last millisecond of the day, so one is added to get the full length.
    return (end + 1 - start) / 3_600_000;
  };
  expect(["2027-03-27", "2027-03-28", "2027-10-31"].map(hours)).toEqual([24, 23, 25]);
  // Berlin is two hours ahead of UTC once summer time has begun, so this midnight falls at 22:00
  // UTC on the day before.
  expect(new Date(startOfDay("2027-03-29", "Europe/Berlin")!).toISOString()).toBe("2027-03-28T22:00:00.000Z");
});

// The expected day comes from the local getters of `Date`, so this holds in whatever zone the
// tests run.
test("an unknown zone is the computer's own", () => {
  const date = new Date(NOW);
  const [year, month, day] = [date.getFullYear(), date.getMonth() + 1, date.getDate()];
  expect(zonedDateParts(NOW, "Mars/Olympus")).toMatchObject({ year, month, day });
});
