/*
 * Checks that a statistic reads like the cells of its field, case by case in en-US.
 */
import { expect, it } from "vitest";
import type { FieldType } from "#protocol/tables/fieldTypes.ts";
import type { StatisticFunction } from "#protocol/tables/statistics.ts";
import { formatStatisticValue } from "./statistics.ts";

// An average of percent cells comes as a fraction, 0.5 for 50%, but a share comes out of a
// hundred. Counting unique values stays a plain number.
it.each<[FieldType, StatisticFunction, number | string | null, string]>([
  ["number", "Sum", 1234.567, "1,234.567"],
  ["percent", "Average", 0.5, "50%"],
  ["percent", "Unique", 2, "2"],
  ["currency", "Max", 3, "3.00"],
  ["text", "PercentFilled", 33.333333, "33.33%"],
  ["date", "LatestDate", "2027-03-01", "2027/03/01"],
  ["date", "EarliestDate", null, ""],
])("%s: %s of %j reads %s", (field_type, func, value, text) => {
  expect(formatStatisticValue(func, value, { field_type, options: {} }, "en-US")).toBe(text);
});
