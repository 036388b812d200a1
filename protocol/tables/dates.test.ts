/*
 * Checks that stored dates and numbers are shown as a reader expects, with the computer's zone
 * fixed. The first test follows one instant through display, day lookup and parsing, which must
 * agree on the zone; the table then covers the German forms and the field options that override
 * them.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { dayInField } from "./calendarDays.ts";
import { normalizeCell } from "./cells.ts";
import { cellText } from "./cellText.ts";
import type { FieldType } from "./fieldTypes.ts";
import type { CellValue, FieldOptions } from "./model.ts";
import { shownText } from "./shownText.ts";

// Shanghai is eight hours ahead of UTC, so 23:30 UTC is already 07:30 on the next day, and a
// mix-up of zones shows in the date as well.
beforeEach(() => void vi.stubEnv("TZ", "Asia/Shanghai"));

test("times of a field without a zone are those of this computer's clocks, wherever they are read", () => {
  const early = "2027-01-04T23:30:00.000Z";
  expect(cellText({ field_type: "created_time", options: {} }, early)).toBe("2027-01-05 07:30");
  expect(dayInField({ options: {} }, early)).toBe("2027-01-05");
  expect(normalizeCell({ field_type: "date" }, "2027-01-05 7:30")).toEqual({ valid: true, value: early });
});

// A zone in the field's own formatting wins over the computer's, hence 11:30 PM on 4 January.
// `decimals` only fills up: 12.5 becomes "12,50", but 12.345 keeps its third digit. The expected
// spaces before "€" and "%" are non-breaking; a plain space would fail.
test.each<[FieldType, FieldOptions, CellValue, string]>([
  ["created_time", {}, "2027-01-04T23:30:00.000Z", "05.01.2027 07:30"],
  ["date", {}, "2027-01-04T23:30:00.000Z", "05.01.2027"],
  ["date", { formatting: { date: "D/M/YYYY" } }, "2027-01-05", "5/1/2027"],
  [
    "date",
    { formatting: { date: "M/D/YYYY", time: "hh:mm A", timeZone: "UTC" } },
    "2027-01-04T23:30:00.000Z",
    "1/4/2027 11:30 PM",
  ],
  ["currency", {}, 1234.5, "1.234,50"],
  ["currency", { currency: "€" }, -1234.5, "-1.234,50\u00a0€"],
  ["currency", { currency: "CHF" }, 5, "5,00\u00a0CHF"],
  ["currency", { currency: "kr" }, 5, "5,00\u00a0kr"],
  ["number", { decimals: 2 }, 12.5, "12,50"],
  ["number", { decimals: 2 }, 12.345, "12,345"],
  ["percent", {}, 0.075, "7,5\u00a0%"],
])("a German reads a cell of the type %s with %j, %j, as “%s”", (field_type, options, value, text) => {
  expect(shownText({ field_type, options }, value, "de")).toBe(text);
});
