/*
 * Fake timers show that overlapping pauses hold the countdown until the last one ends.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createWorkingTime } from "./workingTime.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test("only work counts, and not the wait for others, however many there are", () => {
  const onUp = vi.fn();
  const time = createWorkingTime(1_000, onUp);
  vi.advanceTimersByTime(600);
  time.pause();
  time.pause();
  vi.advanceTimersByTime(5_000);
  time.goOn();
  vi.advanceTimersByTime(5_000);
  time.goOn();
  // 600 of the 1,000 ms ran before the first pause, so 400 remain: 399 stays short.
  vi.advanceTimersByTime(399);
  expect(onUp).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1);
  expect(onUp).toHaveBeenCalledOnce();
});
