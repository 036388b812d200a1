/*
 * Checks which failures earn another try: import errors are retried until the load succeeds, while
 * a different error comes through after a single call.
 */
import { afterEach, expect, it, vi } from "vitest";
import { loadAgain } from "./loadAgain.ts";

afterEach(() => void vi.useRealTimers());

it("waits for code while the host is away, and not for code that is broken", async () => {
  vi.useFakeTimers();
  const away = new TypeError("Failed to fetch dynamically imported module: http://norvane/assets/view.js");
  const load = vi
    .fn()
    .mockRejectedValueOnce(away)
    .mockRejectedValueOnce(away)
    .mockResolvedValue("the module");
  const loading = loadAgain(load);
  // Runs the 200 and 600 ms waits without real time; awaiting the result before this would hang.
  await vi.runAllTimersAsync();
  expect(await loading).toBe("the module");

  const broken = vi.fn().mockRejectedValue(new TypeError("x is undefined"));
  await expect(loadAgain(broken)).rejects.toThrow("x is undefined");
  expect(broken).toHaveBeenCalledTimes(1);
});
