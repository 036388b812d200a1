/*
 * Checks which stored records yield when space runs out.
 */
import { expect, test } from "vitest";
import { longUnused } from "./keptTabs.ts";

const record = (keptAt?: number) => JSON.stringify({ keptAt, order: ["x".repeat(100)] });

// Removal stops at three quarters of the limit: 387 characters exceed 350, and without "old" 259
// fit under 262.5.
test.each([
  ["with room for all, none", { a: record(1), b: record(2) }, 1_000, []],
  ["those used longest ago", { new: record(3), old: record(1), middle: record(2) }, 350, ["old"]],
  ["first those of before there were times", { a: record(1), b: record(), c: "{" }, 200, ["b"]],
])("gives up %s", (_, records, most, expected) => {
  expect(longUnused(new Map(Object.entries(records)), most)).toEqual(expected);
});
