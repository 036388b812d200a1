import { expect, it } from "vitest";
import { toolFailure, type ToolResult } from "#protocol/agent/toolResults.ts";
import { finish } from "../tools/result.ts";
import type { RunRef } from "../contracts.ts";
import { createLimits } from "./limits.ts";

const MAX_STEPS = 50;

const run = (child?: RunRef["child"]) => ({ child }) as RunRef;

const call = (name: string, input: Record<string, unknown>, result: ToolResult) =>
  finish({ id: "c", name, input }, result);
const lists = call("list_directory", {}, { success: true, data: { entries: [] } });
const fails = (path: string) =>
  call("read_file", { path }, toolFailure("resource_not_found", "No such file."));
const tests = (duration_ms: number) =>
  call(
    "run_terminal_command",
    { command: "npm test" },
    { success: true, data: { stdout: "1 failed", duration_ms } },
  );
const edits = (number: number) =>
  call(
    "edit_file",
    { path: "a.ts", new_string: `${number}` },
    { success: true, data: { path: "a.ts", replacements: 1 } },
  );
const waits = call("read_terminal", { session_id: "t" }, { success: true, data: { status: "running" } });

it.each([
  ["the same call, answered the same way", () => lists, 3, 8, "stuck"],
  ["a call that fails", () => fails("a"), 3, 3, "stuck"],
  ["two failing calls in turn", (step: number) => fails(step % 2 ? "a" : "b"), 5, 15, "stuck"],
  ["a command that takes longer or shorter", tests, 3, 8, "stuck"],
  [
    "a test after each change",
    (step: number) => (step % 2 ? edits(step) : tests(step)),
    0,
    MAX_STEPS,
    "many_steps",
  ],
  ["waiting for a command", () => waits, 3, MAX_STEPS, "many_steps"],
])("%s: the model hears of it, and in the end it is stopped", (_what, callOf, toldAt, endsAt, reason) => {
  const limits = createLimits(run(), () => ({ steps: MAX_STEPS }));
  let firstTold = 0;
  for (let step = 1; step <= MAX_STEPS; step++) {
    if (limits.note(callOf(step))) firstTold ||= step;
    if (step < endsAt) limits.step();
    else break;
  }
  expect(firstTold).toBe(toldAt);
  expect(() => limits.step()).toThrow(
    expect.objectContaining({ info: expect.objectContaining({ error_extras: { reason } }) }),
  );
});

it("lets the model hear of a failure before it counts the same call as repeated", () => {
  const limits = createLimits(run(), () => ({ steps: MAX_STEPS }));
  for (let times = 0; times < 10; times++) expect(limits.note(fails("a"))).toBeUndefined();
  expect(() => limits.step()).not.toThrow();
});

it("tells the agent before its last answer, and runs no calls of that", () => {
  const limits = createLimits(run(), () => ({ steps: 3 }));
  expect([limits.isOver(), limits.lastCall()]).toEqual([false, undefined]);
  limits.step();
  expect(limits.lastCall()).toContain("the last one");
  // of several calls in one answer, one says it
  expect(limits.lastCall()).toBeUndefined();
  limits.step();
  expect(limits.isOver()).toBe(true);
  expect(() => limits.step()).toThrow("3 steps");
});

it("counts the credits of a run with those of its subagents, and goes on when the person allows more", () => {
  const parent = run();
  const held = { steps: MAX_STEPS, credits: 10 };
  const limits = createLimits(parent, () => held);
  const ofSubagent = createLimits(run({ id: "c", label: "", callId: "", parent }), () => held);
  limits.spend({ input_tokens: 4_000 });
  expect(limits.lastCall()).toBeUndefined();
  ofSubagent.spend({ input_tokens: 1_000, cache_read_input_tokens: 10_000, output_tokens: 800 });
  expect(limits.lastCall()).toContain("the last one");
  expect(() => limits.step()).toThrow("credits");

  held.credits = 100;
  limits.step();
  expect(limits.isOver()).toBe(false);
});
