/*
 * Runs the three formatters over one table of moments, with 15 March 2027 passed as today, so the
 * results don't depend on the day of the run.
 */
import type { TFunction } from "i18next";
import { expect, test } from "vitest";
import { formatIMConversationTime, formatIMDateSeparator, formatIMMessageTime } from "./times.ts";

/**
 * Gives back what follows the colon, so "kivchat:yesterday" reads "yesterday" and the fallback
 * text is ignored.
 */
const t = ((key: string) => key.split(":")[1]) as unknown as TFunction;
const TODAY = new Date(2027, 2, 15).toDateString();
/**
 * Months count from zero, and the parts are local time, as in the formatters.
 */
const at = (...parts: [number, number, number, number, number]) => new Date(...parts).toISOString();

test.each([
  [at(2027, 2, 15, 0, 1), "00:01", "today", "00:01"],
  [at(2027, 2, 14, 23, 59), "yesterday 23:59", "yesterday", "yesterday"],
  [at(2027, 2, 12, 9, 5), "12 Mar 09:05", "12 March", "12 Mar"],
  // the same day of the month before
  [at(2027, 1, 15, 9, 5), "15 Feb 09:05", "15 February", "15 Feb"],
  [at(2026, 0, 1, 9, 5), "1 Jan 09:05", "1 January 2026", "1 Jan"],
  ["", "", "", ""],
])("%s", (iso, message, day, conversation) => {
  const formats = [formatIMMessageTime, formatIMDateSeparator, formatIMConversationTime];
  expect(formats.map((format) => format(iso, t, "en-GB", TODAY))).toEqual([message, day, conversation]);
});
