/*
 * Checks the form's logic without drawing it: reading stored schedules, building them again, the
 * order of the problems and the merge after a conflict. The tables compare only the fields that
 * matter to a case, through toMatchObject.
 */
import { expect, it } from "vitest";
import type { TrackerRecord } from "#protocol/api/tracker.ts";
import { buildTriggerSpec, followOther, formOf, newForm, problemIn, requestOf } from "./trackerForm.ts";

/**
 * The cast lets a case leave out the record fields that formOf doesn't read.
 */
const stored = (trigger_type: string, schedule_config: Record<string, unknown> = {}) =>
  formOf({
    name: "Links",
    description: "",
    instructions: "Check them",
    agent_id: "a",
    workspace_id: "w",
    trigger_type,
    schedule_config,
  } as unknown as TrackerRecord);

// The 45 seconds are 0.75 minutes and round to 1. The moment with +01:00 comes out an hour earlier
// in UTC. The second case holds its cron text under "expression", which is read when
// "cron_expression" is absent.
it.each([
  ["cron", { cron_expression: "30 9 * * 1-5" }, { preset: "weekdays", atTime: "09:30", isForeign: false }],
  ["cron", { expression: "5 7 * * *" }, { preset: "daily", atTime: "07:05" }],
  ["cron", { cron_expression: "0 * * * *" }, { preset: "hourly" }],
  // it would lose the day of the month
  ["cron", { cron_expression: "30 9 1 * 1-5" }, { preset: "manual", isForeign: true }],
  ["cron", { cron_expression: "*/5 * * * *" }, { preset: "manual", isForeign: true }],
  ["webhook", {}, { preset: "manual", isForeign: true }],
  ["manual", {}, { preset: "manual", isForeign: false }],
  ["interval", { interval_seconds: 45 }, { preset: "interval", intervalMinutes: 1 }],
  ["at", { at: "2027-01-04T07:30:00+01:00" }, { preset: "at", onceAt: "2027-01-04T06:30:00.000Z" }],
])("shows a stored schedule: %s %j", (type, config, expected) =>
  expect(stored(type, config)).toMatchObject(expected),
);

it("leaves a schedule alone that nobody has touched", () => {
  // Were the schedule sent along with the new name, 45 seconds would turn into 60.
  const renamed = { ...stored("interval", { interval_seconds: 45 }), name: "Other" };
  expect(requestOf(renamed, false)).not.toHaveProperty("trigger_type");
  const past = stored("at", { at: "2020-01-01T00:00:00Z" });
  // A moment that has passed is no obstacle while it is kept, but becomes one once the schedule
  // counts as touched.
  expect(problemIn(past)).toBeUndefined();
  expect(problemIn({ ...past, keepsSchedule: false })).toBe("onceAtMustBeFuture");
});

// Input that can't be used falls back: "25:00" becomes 9:00 and an unknown zone becomes the
// system's. 2.7 minutes are cut to 2, hence 120 seconds.
it.each([
  [{ preset: "daily", atTime: "07:05" }, { cron_expression: "5 7 * * *" }],
  [{ preset: "weekly", atTime: "25:00" }, { cron_expression: "0 9 * * 1" }],
  [{ preset: "interval", intervalMinutes: 2.7 }, { interval_seconds: 120 }],
  [
    { preset: "hourly", catchupPolicy: "skip" },
    { cron_expression: "0 * * * *", catchup_policy: "skip" },
  ],
  [
    { preset: "daily", timeZone: "Mars/Base" },
    { timezone: Intl.DateTimeFormat().resolvedOptions().timeZone },
  ],
] as const)("stores %j", (form, config) =>
  expect(buildTriggerSpec({ ...newForm({}), ...form }).trigger_config).toMatchObject(config),
);

it("says what is missing, one thing after the other", () => {
  // One fixed moment goes into both the forms and problemIn, so the cases around the limit don't
  // depend on how fast the test runs.
  const now = Date.now();
  const whole = { ...newForm({}), name: "x", instructions: "y", agentId: "a", workspaceId: "w" };
  const once = (later: number) => ({
    ...whole,
    preset: "at" as const,
    onceAt: new Date(now + later).toISOString(),
  });
  // Each form passes the checks before the one it is meant for. Half a second in the past is still
  // accepted, two seconds are not, as the limit lies at one second.
  const problems = [
    newForm({}),
    { ...whole, instructions: " " },
    { ...whole, workspaceId: null },
    { ...whole, preset: "interval" as const, intervalMinutes: Number.NaN },
    { ...whole, preset: "at" as const },
    once(-2000),
    once(-500),
    whole,
  ].map((form) => problemIn(form, now));
  expect(problems).toEqual([
    "nameRequired",
    "instructionsRequired",
    "executionBindingRequired",
    "intervalRequired",
    "onceAtRequired",
    "onceAtMustBeFuture",
    undefined,
    undefined,
  ]);
});

it("follows another window in all that the person hasn't changed themselves", () => {
  const record = (name: string, instructions: string, cron_expression: string) =>
    ({
      name,
      instructions,
      trigger_type: "cron",
      schedule_config: { cron_expression },
    }) as unknown as TrackerRecord;
  const before = record("Links", "Check them", "0 9 * * *");
  const other = record("Shop", "Check the shop", "0 7 * * *");
  // Only the instructions differ from before, so the name and the untouched schedule follow the
  // other record: 07:00.
  const mine = { ...formOf(before), instructions: "Check the blog" };
  const expected = { name: "Shop", instructions: "Check the blog" };
  expect(followOther(mine, before, other)).toMatchObject({ ...expected, atTime: "07:00" });
  // With the schedule touched, the person's 10:00 stays although the other window has moved it to
  // 07:00.
  const later = { ...mine, atTime: "10:00", keepsSchedule: false };
  expect(followOther(later, before, other)).toMatchObject({ ...expected, atTime: "10:00" });
});
