/*
 * Pins down how usage amounts are worded and how periods become dates and moments. Dates are built
 * from local parts, as the code under test does, so the expectations don't depend on the time zone
 * of the machine.
 */
import { describe, expect, it } from "vitest";
import { daysIn, endOfDayIso, periodQuery, startOfDayIso } from "./period.ts";
import { formatUsageQuantity } from "./quantity.ts";

describe("quantities", () => {
  // Amounts may come as numbers or numeric strings, and below zero. 59.6 is still under a minute
  // and is rounded afterwards, hence "60s" and not "1.0min".
  it.each([
    ["llm.tokens", 1500, "1.5K tokens"],
    ["llm.tokens", -2_500_000, "-2.50M tokens"],
    ["llm.tokens", "999", "999 tokens"],
    ["speech.asr.seconds", 59.6, "60s"],
    ["speech.asr.seconds", 3600, "1.0h"],
    ["media.video.seconds", 90, "1.5min"],
    ["llm.tokens", "", ""],
    ["llm.tokens", null, ""],
    ["something.new", 3, ""],
  ])("of %s: %s is “%s”", (meter, quantity, words) => {
    expect(formatUsageQuantity(meter, quantity)).toBe(words);
  });

  it("of a kind that is new have the unit that came with them", () => {
    expect(formatUsageQuantity(" something.new ", 5.14159, " pages ")).toBe("5.14 pages");
  });
});

describe("periods", () => {
  it("are months of the calendar on the wall", () => {
    // The 31st is a hard case: February has no such day, so stepping back a month from it would
    // land in March again.
    const march = new Date(2027, 2, 31);
    expect(periodQuery("thisMonth", march)).toEqual({ start_date: "2027-03-01", end_date: "2027-03-31" });
    expect(periodQuery("lastMonth", march)).toEqual({ start_date: "2027-02-01", end_date: "2027-02-28" });
    // Month -1 of 2027 has to roll over into December 2026.
    expect(periodQuery("lastMonth", new Date(2027, 0, 1))).toEqual({
      start_date: "2026-12-01",
      end_date: "2026-12-31",
    });
  });

  it("reach from a day's first moment to its last, and half a date bounds nothing", () => {
    expect(startOfDayIso("2027-03-31")).toBe(new Date(2027, 2, 31).toISOString());
    expect(endOfDayIso(" 2027-03-31 ")).toBe(new Date(2027, 2, 31, 23, 59, 59, 999).toISOString());
    expect(startOfDayIso("2027-0")).toBeUndefined();
    // Both ends count: 30 days apart makes 31.
    expect(daysIn({ start: "2027-03-01", end: "2027-03-31" })).toBe(31);
  });
});
