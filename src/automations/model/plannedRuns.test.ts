/*
 * Checks `plannedOn` with three kinds of trigger on single days of January 2027. Dates are built
 * and read in local time, and each run is reduced to its hour and whether it comes again that day.
 */
import { expect, it } from "vitest";
import { plannedOn } from "./plannedRuns.ts";

const day = (date: number) => new Date(2027, 0, date);
const at = (date: number, hour: number) => new Date(2027, 0, date, hour).toISOString();
const tracker = (trigger_type: string, next_run_at: string, schedule_config: object = {}) => ({
  status: "active" as const,
  trigger_type,
  next_run_at,
  schedule_config: schedule_config as Record<string, unknown>,
});
const hoursOn = (date: number, ...trackers: ReturnType<typeof tracker>[]) =>
  plannedOn(day(date), trackers).map((run) => [new Date(run.at).getHours(), run.isRepeated]);

it("knows what comes on which day, and what comes again on it", () => {
  const weekdays = tracker("cron", at(4, 9), { cron_expression: "0 9 * * 1-5" });
  // Every six hours from 12:00 on the 4th: 18:00 follows on that day, hence `true`, and the 5th
  // begins with the run at 00:00.
  const often = tracker("interval", at(4, 12), { interval_seconds: 6 * 3600 });
  const once = tracker("at", at(5, 7), { at: at(5, 7) });
  expect(hoursOn(3, weekdays, often, once)).toEqual([]);
  expect(hoursOn(4, weekdays, often, once)).toEqual([
    [9, false],
    [12, true],
  ]);
  expect(hoursOn(5, weekdays, often, once)).toEqual([
    [0, true],
    [7, false],
    [9, false],
  ]);
  // The 9th is a Saturday, outside `1-5`, and the single run of the 5th is over.
  expect(hoursOn(9, weekdays, once)).toEqual([]);
  expect(hoursOn(4, { ...weekdays, status: "active", next_run_at: null as never })).toEqual([]);
});
