import { describe, expect, it } from "vitest";
import { triggerOf } from "./asked.ts";
import { firstTime, problemIn, takeDue, type Trigger } from "./schedule.ts";

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;

const cron = (cron_expression: string, more: object = {}): Trigger => ({
  type: "cron",
  config: { cron_expression, timezone: "Europe/Berlin", ...more },
});
const every = (interval_seconds: unknown, more: object = {}): Trigger => ({
  type: "interval",
  config: { interval_seconds, ...more },
});
const at = (time: string) => Date.parse(time);
const text = (time: number | null) => time && new Date(time).toISOString();

it.each([
  [cron("30 7 * * 1-5"), undefined],
  [cron("@daily"), "schedule"],
  [cron("* * * * * *"), "schedule"],
  [cron("61 7 * * *"), "schedule"],
  [every(60), undefined],
  [every(59), "often"],
  [every("soon"), "schedule"],
  [every(1e15), "schedule"],
  [{ type: "at", config: { at: "" } }, "schedule"],
  [{ type: "manual", config: {} }, undefined],
])("tells what can be a schedule: %j", (trigger, problem) => expect(problemIn(trigger)).toBe(problem));

it.each([
  // the clock goes from 2:00 to 3:00
  ["30 2 * * *", "2027-03-27T12:00:00Z", "2027-03-28T01:00:00.000Z"],
  // 2:30 comes twice
  ["30 2 * * *", "2027-10-30T12:00:00Z", "2027-10-31T00:30:00.000Z"],
  ["30 2 * * *", "2027-10-31T00:30:00Z", "2027-11-01T01:30:00.000Z"],
  ["0 0 30 2 *", "2027-01-01T00:00:00Z", null],
])("finds the next time of %s after %s", (expression, now, next) =>
  expect(text(firstTime(cron(expression), at(now)))).toBe(next),
);

it("goes by this computer's time where a time zone is no more", () => {
  const now = at("2027-01-01T00:00:00Z");
  const gone = cron("0 7 * * *", { timezone: "Europe/Atlantis" });
  expect(firstTime(gone, now)).toBe(firstTime({ type: "cron", config: { expression: "0 7 * * *" } }, now));
});

it.each([
  [{ once_at: "2027-01-04" }, new Date(2027, 0, 4, 9)],
  [{ once_at: "2027-01-04", time: "7:30" }, new Date(2027, 0, 4, 7, 30)],
  [{ once_at: "2027-01-04T07:30" }, new Date(2027, 0, 4, 7, 30)],
  [{ once_at: "2027-01-04T07:30+01:00" }, new Date("2027-01-04T06:30Z")],
])("takes a time without a zone for the person's own: %j", (asked, moment) =>
  expect(triggerOf(asked)).toEqual({ type: "at", config: { at: moment.toISOString() } }),
);

it("the times that an agent asks for are the person's, also where the server has others", () => {
  expect(triggerOf({ repeat: "daily", time: "08:30" }, "Asia/Seoul").config["timezone"]).toBe("Asia/Seoul");
  const once = triggerOf({ once_at: "2027-01-04T08:30" }, "Asia/Seoul");
  expect(once.config).toEqual({ at: "2027-01-03T23:30:00.000Z" });
});

describe("a time that has come", () => {
  const daily = cron("30 7 * * *");
  const monday = at("2027-01-04T06:30:00Z");
  const take = (trigger: Trigger, later: number, isBusy = false) => {
    const due = takeDue(trigger, { dueAt: monday, now: monday + later, isBusy });
    return { ...due, lastMissed: text(due.lastMissed), next: text(due.next) };
  };

  it.each([
    ["begins", daily, 0, false, { begins: true, missed: 0, next: "2027-01-05T06:30:00.000Z" }],
    [
      "begins once for a weekend",
      daily,
      50 * HOUR,
      false,
      { begins: true, missed: 0, next: "2027-01-07T06:30:00.000Z" },
    ],
    [
      "passes by where nobody wants it later",
      cron("30 7 * * *", { catchup_policy: "skip" }),
      50 * HOUR,
      false,
      { begins: false, missed: 3, lastMissed: "2027-01-06T06:30:00.000Z" },
    ],
    [
      "still begins a few minutes later",
      cron("30 7 * * *", { catchup_policy: "skip" }),
      9 * MINUTE,
      false,
      { begins: true, missed: 0 },
    ],
    [
      "passes by while the last run works",
      every(600),
      25 * MINUTE,
      true,
      { begins: false, missed: 3, next: "2027-01-04T07:00:00.000Z" },
    ],
    [
      "waits until the last run is over where it comes only once",
      { type: "at", config: { at: new Date(monday).toISOString() } },
      0,
      true,
      { begins: false, missed: 0, next: "2027-01-04T06:31:00.000Z" },
    ],
    [
      "comes once",
      { type: "at", config: { at: new Date(monday).toISOString() } },
      HOUR,
      false,
      { begins: true, next: null },
    ],
  ])("%s", (_what, trigger, later, isBusy, expected) =>
    expect(take(trigger, later, isBusy)).toMatchObject(expected),
  );
});
