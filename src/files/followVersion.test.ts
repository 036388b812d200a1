/*
 * Runs the follower on fake timers against a made-up host, since it measures silence with the
 * clock and looks again at an interval. The tests move the time on by seconds and compare what the
 * two callbacks were told.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { followVersion } from "./followVersion.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

test("a drive that doesn't answer is told, but not while there is no host to ask it", async () => {
  let isHostHere = true;
  window.Norvane = {
    system: { isHostHere: () => isHostHere },
    fileSystem: { pathExists: () => new Promise<never>(() => undefined) },
  };
  const told: boolean[] = [];
  const leave = followVersion("/work/a.ts", {
    onVersion: () => undefined,
    onSilence: (isSilent) => void told.push(isSilent),
  });
  isHostHere = false;
  await vi.advanceTimersByTimeAsync(10_000);
  isHostHere = true;
  await vi.advanceTimersByTimeAsync(4_000);
  // The tick at 10 s, still without a host, set the start of the wait anew, so that at 14 s only 4
  // s count.
  expect(told).toEqual([]);
  await vi.advanceTimersByTimeAsync(3_000);
  // At 15 s the wait is exactly 5 s, which isn't yet too long; at 16 s it is. The tick at 17 s
  // repeats nothing.
  expect(told).toEqual([true]);
  leave();
});

test("a file is looked at again when only its rights have changed", async () => {
  const found = {
    success: true,
    exists: true,
    isDirectory: false,
    isFile: true,
    modifiedAt: 1,
    changedAt: 1,
  };
  window.Norvane = { fileSystem: { pathExists: async () => ({ ...found }) } };
  const onVersion = vi.fn();
  const leave = followVersion("/work/a.ts", { onVersion, onSilence: () => undefined });
  await vi.advanceTimersByTimeAsync(3_000);
  expect(onVersion).toHaveBeenCalledTimes(1);
  found.changedAt = 2;
  await vi.advanceTimersByTimeAsync(3_000);
  // The times went from "1 1" to "1 2", which is enough for a call, though modifiedAt is the same.
  expect(onVersion).toHaveBeenCalledTimes(2);
  leave();
});
