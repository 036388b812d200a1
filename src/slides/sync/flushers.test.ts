/*
 * Checks that closing the window starts the registered writes at once, and that waiting for them
 * ends after three seconds although one never settles and one throws. Fake timers let the limit be
 * measured to the millisecond.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { ensureSlideFlushListener, flushSlides, registerSlideFlusher } from "./flushers.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  ensureSlideFlushListener()();
  vi.useRealTimers();
});

test("every deck writes what it has when the window ends, and none holds up the others for long", async () => {
  const flushed: string[] = [];
  const flusher = (name: string, work: () => unknown) => async () => {
    flushed.push(name);
    await work();
  };
  const endings = [
    registerSlideFlusher(
      "a",
      flusher("first", () => {}),
    ),
    registerSlideFlusher(
      "a",
      flusher("again", () => {}),
    ),
    registerSlideFlusher(
      "b",
      flusher("never", () => new Promise(() => {})),
    ),
    registerSlideFlusher("c", () => {
      throw new Error("at once");
    }),
  ];
  window.dispatchEvent(new Event("beforeunload"));
  // The writes have to begin before `dispatchEvent` returns, so nothing is awaited before this
  // check; "again" stands alone because the second "a" replaced the first.
  expect(flushed).toEqual(["again", "never"]);

  let isDone = false;
  void flushSlides().then(() => (isDone = true));
  await vi.advanceTimersByTimeAsync(2_999);
  expect(isDone).toBe(false);
  await vi.advanceTimersByTimeAsync(1);
  expect(isDone).toBe(true);
  for (const end of endings) end();
});
