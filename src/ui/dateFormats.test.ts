/*
 * Checks that stored dates, wall-clock times and shown texts turn into each other correctly, above
 * all around clock changes. The first block runs once for each machine zone, with TZ set before
 * each test, so a result that leaned on the machine's own zone would fail in one of the runs. The
 * tests after it cover the written forms, input that is no date, and incomplete settings, and run
 * in whatever zone the machine has.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import {
  applyTimeToDate,
  type DateFieldFormatting,
  formatDateStoredValue,
  getTodayInTimeZone,
  instantOf,
  normalizeDateFieldFormatting,
  parseDateStoredValue,
  toDateStoredValue,
} from "./dateFormats.ts";

/**
 * These also serve as field zones below. Cairo and São Paulo have days that start at 01:00, and
 * Apia has no 30 December 2011.
 */
const MACHINES = ["UTC", "Asia/Shanghai", "America/Sao_Paulo", "Africa/Cairo", "Pacific/Apia"];

const formatting = (timeZone: string, time: DateFieldFormatting["time"] = "HH:mm"): DateFieldFormatting => ({
  date: "YYYY-MM-DD",
  time,
  timeZone,
});

// Whatever the machine's own zone is, the field's zone alone decides.
describe.each(MACHINES)("on a machine in %s", (zone) => {
  beforeEach(() => void vi.stubEnv("TZ", zone));
  afterEach(() => void vi.unstubAllEnvs());

  // Kathmandu is 5:45 ahead, so 18:30 becomes 00:15 of the next day. The Cairo and Lord Howe rows
  // are the first moment of summer time; Lord Howe's clock moves by only half an hour, from 02:00
  // to 02:30.
  test.each([
    ["Asia/Shanghai", "2024-03-05T18:30:00.000Z", "2024-03-06 02:30"],
    ["Asia/Kathmandu", "2024-03-05T18:30:00.000Z", "2024-03-06 00:15"],
    ["America/New_York", "2024-03-05T03:00:00.000Z", "2024-03-04 22:00"],
    ["Africa/Cairo", "2024-04-25T22:00:00.000Z", "2024-04-26 01:00"],
    ["Australia/Lord_Howe", "2024-10-05T15:30:00.000Z", "2024-10-06 02:30"],
  ])("%s shows %s as %s, and stores it the same again", (timeZone, stored, shown) => {
    expect(formatDateStoredValue(stored, formatting(timeZone))).toBe(shown);
    expect(toDateStoredValue(parseDateStoredValue(stored, formatting(timeZone))!, formatting(timeZone))).toBe(
      stored,
    );
  });

  // A time that the clock skips is read with the offset from before the gap: 02:30 in Berlin at
  // +01:00 is 01:30Z, which shows as 03:30. An hour that comes twice means its first pass, at
  // +02:00, hence 00:30Z.
  test.each([
    ["a day without midnight", "Africa/Cairo", "2024-04-26 00:00", "2024-04-25T22:00:00.000Z"],
    ["another day without midnight", "America/Sao_Paulo", "2018-11-04 00:00", "2018-11-04T03:00:00.000Z"],
    ["an hour that is skipped", "Europe/Berlin", "2024-03-31 02:30", "2024-03-31T01:30:00.000Z"],
    ["an hour that comes twice", "Europe/Berlin", "2024-10-27 02:30", "2024-10-27T00:30:00.000Z"],
    ["the hour after it", "Europe/Berlin", "2024-10-27 03:00", "2024-10-27T02:00:00.000Z"],
    ["a day that is skipped", "Pacific/Apia", "2011-12-30 10:00", "2011-12-30T20:00:00.000Z"],
  ])("%s", (_, timeZone, wall, instant) => {
    // Parsing only keeps the digits of a text without a zone; gaps and repeated hours are settled
    // in instantOf.
    const shown = parseDateStoredValue(wall, formatting(timeZone))!;
    expect(instantOf(shown, timeZone).toISOString()).toBe(instant);
  });

  test("a day stays the day that it is, in every zone and at every time", () => {
    // Among these are a day that Apia skipped, a leap day and a day before 1970, whose timestamp
    // is negative.
    for (const day of ["2024-04-26", "2018-11-04", "2011-12-30", "2024-02-29", "1969-12-31"])
      for (const timeZone of MACHINES) {
        const dayOnly = formatting(timeZone, "None");
        // The last second of the day would tip into the next one if any zone were applied to a day
        // without a time.
        const date = applyTimeToDate(parseDateStoredValue(` ${day} `, dayOnly)!, "23:59:59");
        expect([toDateStoredValue(date, dayOnly), formatDateStoredValue(day, dayOnly)]).toEqual([day, day]);
      }
  });

  test("today is the day in the field's zone", () => {
    // At 23:30Z it is 08:30 on the 6th in Tokyo, but 18:30 on the 5th in Lima.
    vi.useFakeTimers({ now: Date.parse("2024-03-05T23:30:00Z") });
    expect(toDateStoredValue(getTodayInTimeZone("Asia/Tokyo"), formatting("Asia/Tokyo", "None"))).toBe(
      "2024-03-06",
    );
    expect(toDateStoredValue(getTodayInTimeZone("America/Lima"), formatting("America/Lima", "None"))).toBe(
      "2024-03-05",
    );
    vi.useRealTimers();
  });
});

// Five past midnight shows that hour 0 is written as 12 AM on a twelve-hour clock.
test.each([
  ["M/D/YYYY", "hh:mm:ss A", "3/5/2024 12:05:09 AM"],
  ["D/M/YYYY", "hh:mm A", "5/3/2024 12:05 AM"],
  ["YYYY/MM/DD", "HH:mm:ss", "2024/03/05 00:05:09"],
  ["YYYY-MM-DD", "None", "2024-03-05"],
] as const)("%s with %s", (date, time, shown) => {
  expect(formatDateStoredValue("2024-03-05T00:05:09Z", { date, time, timeZone: "UTC" })).toBe(shown);
});

// NaN is a number and gets as far as the date conversion; the 31st of February is caught by
// writing the day back and comparing.
test.each(["2024-02-31", "2024-13-01", "soon", "", null, undefined, NaN, {}])("%j is no date", (value) => {
  expect(parseDateStoredValue(value, formatting("UTC"))).toBeUndefined();
});

test("settings are completed, and an unknown zone still shows the date", () => {
  const system = new Intl.DateTimeFormat().resolvedOptions().timeZone;
  expect(normalizeDateFieldFormatting({ date: "DD.MM.", time: "HH:mm", timeZone: "  " })).toEqual({
    date: "YYYY/MM/DD",
    time: "HH:mm",
    timeZone: system,
  });
  // The flag overrides the time that was set. The zone keeps its blanks here, and the next check
  // shows that they do no harm.
  expect(normalizeDateFieldFormatting({ time: "HH:mm", timeZone: " Asia/Tokyo " }, true)).toMatchObject({
    time: "None",
    timeZone: " Asia/Tokyo ",
  });
  expect(formatDateStoredValue("2024-03-05T18:30:00Z", formatting(" Asia/Shanghai "))).toBe(
    "2024-03-06 02:30",
  );
  // Only the start is compared, because the zone used instead may place noon UTC on the 5th or the
  // 6th.
  expect(formatDateStoredValue("2024-03-05T12:00:00Z", formatting("Mars/Base", "None"))).toMatch(
    /^2024-03-0/,
  );
});
