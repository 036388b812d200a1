/*
 * Runs generators through the shared queue to check that it lets the event loop turn, alternates
 * between works, passes errors on and pauses on demand.
 */
import { setImmediate as nextTurn } from "node:timers/promises";
import { afterEach, expect, it } from "vitest";
import { holdSlicesWhile, inSlices } from "./slices.ts";

// The hold is module state: left on by a failed test, it would stall the next one.
afterEach(() => holdSlicesWhile(() => false));

/** Each step takes 2 ms. */
function* busySteps(count: number, name = "", done: string[] = []) {
  for (let step = 0; step < count; step++) {
    for (const end = performance.now() + 2; performance.now() < end;);
    yield done.push(name);
  }
}

it("lets others pass while it works, and shares its time between all that is to do", async () => {
  let turns = 0;
  let isDone = false;
  const passing = (async () => {
    for (; !isDone; turns++) await nextTurn();
  })();
  const done = new Array<string>();
  const long = inSlices(busySteps(30, "long", done));
  await inSlices(busySteps(3, "short", done));
  // Steps alternate, so the long work has done about 4 when the short one ends, plus what fits in
  // that slice.
  expect(done.length).toBeLessThan(12);
  await long;
  isDone = true;
  await passing;
  expect(done).toHaveLength(33);
  // A 5 ms slice starts at most three 2 ms steps, so 33 steps need at least 11 slices.
  expect(turns).toBeGreaterThanOrEqual(10);
});

it("fails as its step fails, beside others that go on", async () => {
  const failing = inSlices(
    (function* () {
      yield 1;
      throw new Error("no room");
    })(),
  );
  const other = inSlices(busySteps(3));
  await expect(failing).rejects.toThrow("no room");
  await other;
});

it("rests while the disk is behind", async () => {
  let isBehind = true;
  holdSlicesWhile(() => isBehind);
  const done = new Array<string>();
  const work = inSlices(busySteps(1, "step", done));
  for (let turn = 0; turn < 10; turn++) await nextTurn();
  expect(done).toEqual([]);
  isBehind = false;
  await work;
  expect(done).toEqual(["step"]);
});
