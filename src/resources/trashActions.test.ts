/*
 * Checks the days left in the trash against a fixed moment, whatever the clock says.
 */
import { expect, test } from "vitest";
import { trashDaysRemaining } from "./trashActions.ts";

const NOW = Date.parse("2027-01-31T12:00:00Z");

// The second is 29 days and 23 hours old; 29 full days count, so one is left.
test.each([
  ["2027-01-31T11:59:00Z", 30],
  ["2027-01-01T13:00:00Z", 1],
  ["2026-12-31T12:00:00Z", 0],
  ["a while ago", 30],
  [undefined, 30],
])("what lies in the trash since %s stays for %i days", (trashedAt, days) => {
  expect(trashDaysRemaining(trashedAt, NOW)).toBe(days);
});
