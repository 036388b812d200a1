import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type AutosaveOptions, createAutosaveController } from "./autosave.ts";

beforeEach(() => {
  vi.useFakeTimers();
  for (const level of ["debug", "warn"] as const) vi.spyOn(console, level).mockReturnValue();
});
afterEach(() => void vi.useRealTimers());

const CONFLICT = Object.assign(new Error("stale"), { status: 409 });
const OUTAGE = new Error("no connection");

/** `answers` to one save after the other; from then on all succeed. */
function start(answers: (Error | "wait" | undefined)[] = [], options: Partial<AutosaveOptions> = {}) {
  const saves: string[] = [];
  const text = { current: "" };
  let release = () => {};
  const controller = createAutosaveController({
    getDraft: () => ({ markdown: text.current }),
    getBaseVersion: () => 1,
    async save({ markdown }) {
      saves.push(markdown);
      const answer = answers.shift();
      if (answer === "wait") await new Promise<void>((resolve) => (release = resolve));
      else if (answer) throw answer;
      return { version: saves.length };
    },
    ...options,
  });
  const type = (words: string) => {
    text.current = words;
    controller.markDirty();
  };
  return { controller, saves, type, release: () => release(), pass: vi.advanceTimersByTimeAsync };
}

test("saves a moment after the last key, and once more what was typed while it saved", async () => {
  const { controller, saves, type, release, pass } = start(["wait"]);
  type("a");
  await pass(900);
  type("ab");
  await pass(999);
  expect(saves).toEqual([]);
  await pass(1);
  type("abc");
  release();
  await pass(0);
  expect([saves, controller.isDirty()]).toEqual([["ab"], true]);
  await pass(1_000);
  expect([saves, controller.isDirty()]).toEqual([["ab", "abc"], false]);
});

test("gives up after three more tries, and begins anew with the next key or back on the network", async () => {
  const onError = vi.fn();
  const { controller, saves, type, pass } = start([OUTAGE, OUTAGE, OUTAGE, OUTAGE, OUTAGE], { onError });
  type("a");
  await pass(60_000);
  expect([saves.length, onError.mock.calls.length, controller.getLastError()]).toEqual([4, 4, OUTAGE]);
  window.dispatchEvent(new Event("online"));
  await pass(60_000);
  expect([saves.length, controller.isDirty(), controller.getLastError()]).toEqual([6, false, null]);
});

test.each([
  ["retry", 2, false],
  ["resolved", 1, false],
  ["blocked", 1, true],
] as const)("a conflict that ends as %s", async (action, savesAfter, isDirty) => {
  const onConflict = vi.fn(async () => ({ action }));
  const { controller, saves, type, pass } = start([CONFLICT], { onConflict });
  type("a");
  await pass(1_200);
  expect([saves.length, controller.isDirty()]).toEqual([savesAfter, isDirty]);
  type("ab");
  await pass(60_000);
  expect(saves.length).toBe(action === "blocked" ? 1 : savesAfter + 1);
  controller.resume();
  await pass(1_000);
  expect([saves.at(-1), controller.isDirty()]).toEqual(["ab", false]);
});

test("whoever closes waits for the running save and the rest; after an end nothing is saved or told", async () => {
  const onSaved = vi.fn();
  const { controller, saves, type, release, pass } = start(["wait", undefined, "wait"], { onSaved });
  type("a");
  await pass(1_000);
  type("ab");
  const flushed = controller.flush();
  release();
  await flushed;
  expect([saves, controller.isDirty()]).toEqual([["a", "ab"], false]);

  type("abc");
  await pass(1_000);
  const last = controller.flush();
  controller.cancel();
  release();
  await last;
  type("abcd");
  await pass(60_000);
  expect([saves.length, onSaved.mock.calls.length]).toEqual([3, 2]);
});
