/*
 * Runs the sleep watcher on fake timers, where setting the system clock ahead without firing
 * timers imitates a pause.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { watchForSleep } from "./sleep.ts";

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

test("a machine that slept is told apart from a busy one", () => {
  const events: string[] = [];
  const stop = watchForSleep(
    () => events.push("suspend"),
    () => events.push("resume"),
  );
  vi.advanceTimersByTime(60_000);
  // The next tick measures 5 s plus its own 2 s, still under the 15 s threshold.
  vi.setSystemTime(Date.now() + 5_000);
  vi.advanceTimersByTime(10_000);
  expect(events).toEqual([]);

  vi.setSystemTime(Date.now() + 60 * 60_000);
  vi.advanceTimersByTime(10_000);
  expect(events).toEqual(["suspend", "resume"]);
  stop();
});
