/*
 * Checks the calendar's date arithmetic without drawing anything: which weeks a month spans, which
 * month opens first, and how records are spread over a week. The last test runs the steps in the
 * order they depend on each other, from records to events, to a week's layout, to what fits in a
 * number of rows.
 */
import { expect, test } from "vitest";
import type { TableField, TableRecord } from "#protocol/tables/model.ts";
import { calendarEvents, fitWeek, initialCalendarMonth, layWeek, monthAfter, weeksOf } from "./month.ts";

const field = (id: string) => ({ id, field_type: "date", options: {} }) as unknown as TableField;
/**
 * Leaves out a date that is not given, so the record has no such cell at all.
 */
const record = (id: string, start?: string, end?: string) =>
  ({ id, fields: { ...(start && { start }), ...(end && { end }) } }) as unknown as TableRecord;

test("a month has the weeks that its days lie in", () => {
  const weeks = weeksOf({ year: 2027, month: 1 }, 1);
  expect([weeks.length, weeks[0]![0], weeks.at(-1)!.at(-1)]).toEqual([5, "2026-12-28", "2027-01-31"]);
  expect(weeksOf({ year: 2026, month: 2 }, 0)).toHaveLength(4);
  expect(monthAfter({ year: 2027, month: 1 }, -1)).toEqual({ year: 2026, month: 12 });
});

// Before the metadata arrives there is no month yet. Month 13 is out of range and falls back to
// today's, as missing bounds do.
test.each([
  [undefined, null],
  [{ date_bounds: { min: "2026-01-01", max: "2027-03-02" } }, { year: 2027, month: 3 }],
  [{ date_bounds: { min: "2026-01-01", max: "2027-13-02" } }, { year: 2026, month: 5 }],
  [{ date_bounds: null }, { year: 2026, month: 5 }],
])("with %j a calendar opens on %j", (metadata, month) => {
  expect(initialCalendarMonth("2026-05-06", metadata)).toEqual(month);
});

test("what lasts several days takes the first free row of each week, and a full day says how much it hides", () => {
  const events = calendarEvents(
    [
      record("day", "2027-01-06"),
      record("trip", "2027-01-05", "2027-01-13"),
      record("fair", "2027-01-04", "2027-01-05"),
      record("after the fair", "2027-01-06", "2027-01-07"),
      record("ends before it begins", "2027-01-06", "2027-01-01"),
      record("some day"),
    ],
    field("start"),
    field("end"),
  );
  // Skips the week of 28 December; these two start on 4 and 11 January.
  const [, first, second] = weeksOf({ year: 2027, month: 1 }, 1);
  const week = layWeek(first!, events);
  // The fair holds row 0 until the 5th, so the trip, which starts that day, needs row 1. From the
  // 6th row 0 is free again.
  expect(
    week.bars.map(({ event, column, days, lane, isAfter }) => [event.record.id, column, days, lane, isAfter]),
  ).toEqual([
    ["fair", 0, 2, 0, false],
    ["trip", 1, 6, 1, true],
    ["after the fair", 2, 2, 0, false],
  ]);
  // An end before the start leaves a record on its first day alone.
  expect(week.singles[2]!.map(({ record: { id } }) => id)).toEqual(["day", "ends before it begins"]);
  expect(layWeek(second!, events).bars).toMatchObject([
    { column: 0, days: 3, isBefore: true, isAfter: false },
  ]);

  // Wednesday has two rows of bars and two single records: four rows hold all, but with three the
  // button takes the last one.
  expect(fitWeek(week, 4).days[2]).toMatchObject({ lanes: 2, hidden: 0 });
  expect(fitWeek(week, 3).days[2]).toMatchObject({ lanes: 2, shown: [], hidden: 2 });
  const small = fitWeek(week, 2);
  expect(small.bars.map(({ lane }) => lane)).toEqual([0, 0]);
  // With two rows just row 0 is left for bars, so the trip is hidden on all six of its days.
  // Wednesday adds its two single records, which makes three.
  expect(small.days.map(({ hidden }) => hidden)).toEqual([0, 1, 3, 1, 1, 1, 1]);
});
