import { describe, expect, test, vi } from "vitest";
import { create } from "zustand";
import { createJSONStorage, persist, type StateStorage } from "zustand/middleware";
import {
  createMigratingStorage,
  type PersistSafetyEvent,
  setFullStorageNotice,
  withPersistSafety,
} from "./persist.ts";

interface Settings {
  size: number;
  tags: string[];
  name: string;
}

/**
 * The kinds of these values decide what a record may replace: "tags" takes only a list, so a
 * stored null is left out and ["default"] stays.
 */
const defaults: Settings = { size: 1, tags: ["default"], name: "none" };
const broken = () => {
  throw new Error("broken");
};

describe("a store starts whatever its record holds", () => {
  // The options of a case are spread last, so they can replace the version. The record has version
  // 1; a case with version 2 therefore goes through migration.
  const start = (options: Partial<Parameters<typeof withPersistSafety<Settings>>[0]>, stored: object) => {
    const record = JSON.stringify({ state: stored, version: 1 });
    localStorage.setItem("settings", record);
    const events: PersistSafetyEvent["type"][] = [];
    const safe = withPersistSafety<Settings>({
      name: "settings",
      version: 1,
      onSafetyEvent: ({ type }) => events.push(type),
      ...options,
    });
    const { size, tags, name } = create(persist(() => defaults, safe)).getState();
    return {
      state: { size, tags, name },
      events,
      keptAside: localStorage.getItem("norvane:unreadable:settings") === record,
    };
  };

  // The columns are name, options, resulting state, events, whether the record was kept aside, and
  // extra stored fields. A failing merge falls back to the defaults, size 1, while a failing
  // migration hands the raw state to the merge and keeps size 5. Failing hooks keep nothing aside,
  // since the record itself was readable.
  test.each([
    ["a partial record", {}, { size: 5, tags: ["default"], name: "none" }, [], false],
    ["a list that is none", {}, { size: 5, tags: ["default"], name: "none" }, [], true, { tags: null }],
    ["a failing merge", { merge: broken }, defaults, ["merge_failed"], true],
    [
      "a failing migration",
      { version: 2, migrate: broken },
      { size: 5, tags: ["default"], name: "none" },
      ["migrate_failed"],
      true,
    ],
    ["another version", { version: 2 }, { size: 5, tags: ["default"], name: "none" }, [], true],
    [
      "a failing hook",
      { onRehydrateStorage: broken },
      { ...defaults, size: 5 },
      ["rehydrate_setup_failed"],
      false,
    ],
    [
      "a failing callback",
      { onRehydrateStorage: () => broken },
      { ...defaults, size: 5 },
      ["rehydrate_callback_failed"],
      false,
    ],
  ])("%s", (_name, options, state, events, keptAside, more?: object) => {
    vi.spyOn(console, "error").mockImplementation(() => {});
    vi.spyOn(console, "warn").mockImplementation(() => {});
    expect(start(options, { size: 5, ...more })).toEqual({ state, events, keptAside });
  });

  test("a record that nobody can read goes aside before the store writes its own", () => {
    const logged = vi.spyOn(console, "error").mockImplementation(() => {});
    localStorage.setItem("settings", '{"state":{"size":');
    const store = create(persist(() => defaults, withPersistSafety<Settings>({ name: "settings" })));
    // This write replaces the cut-off record under "settings", so the copy must have been made
    // earlier, while the store was created and parsing failed.
    store.setState({ size: 2 });
    expect(localStorage.getItem("norvane:unreadable:settings")).toBe('{"state":{"size":');
    expect(logged).toHaveBeenCalledOnce();
  });

  test("a full storage stops no store, and the user hears of it once", () => {
    vi.spyOn(console, "error").mockImplementation(() => {});
    const store = create(persist(() => defaults, withPersistSafety<Settings>({ name: "settings" })));
    const heard = vi.fn();
    store.subscribe(heard);
    const tell = vi.fn();
    setFullStorageNotice(tell);
    // Mocked only after the store exists, so that just the writes of the changes below fail.
    vi.spyOn(localStorage, "setItem").mockImplementation(broken);

    // Two different sizes, because a record with nothing new is skipped: both writes are tried and
    // both fail, but only the first failure tells the user.
    for (const size of [2, 3]) store.setState({ size });
    expect(store.getState().size).toBe(3);
    expect(heard).toHaveBeenCalledTimes(2);
    expect(tell).toHaveBeenCalledOnce();
  });

  test("the store's callback is not called after a rehydration error", () => {
    vi.spyOn(console, "error").mockImplementation(() => {});
    const callback = vi.fn();
    const safe = withPersistSafety<Settings>({ name: "settings", onRehydrateStorage: () => callback });
    // Calls the hook by hand with an error, which is reported instead of being passed on to the
    // store's callback.
    safe.onRehydrateStorage?.(defaults)?.(undefined, new Error("unreadable"));
    expect(callback).not.toHaveBeenCalled();
  });
});

describe("a store that moved to a new key", () => {
  // Works on the caller's object itself, so a test can look at the records and change them between
  // reads. Only reading becomes asynchronous.
  const storageWith = (records: Record<string, string>, isAsync: boolean): StateStorage => ({
    getItem: (key) => (isAsync ? Promise.resolve(records[key] ?? null) : (records[key] ?? null)),
    setItem: (key, value) => void (records[key] = value),
    removeItem: (key) => void delete records[key],
  });

  test.each([false, true])(
    "takes over the first record of its older keys (asynchronous: %s)",
    async (isAsync) => {
      vi.spyOn(console, "info").mockImplementation(() => {});
      // "old" has no record, so the search goes on to "older" and stops there; "stale" must not
      // win.
      const records: Record<string, string> = { older: "record", oldest: "stale" };
      const storage = createMigratingStorage(storageWith(records, isAsync), ["old", "older", "oldest"]);
      expect(await storage.getItem("new")).toBe("record");
      expect(records.new).toBe("record");

      records.new = "changed";
      // The older key still holds "record", but a record under the new key goes first.
      expect(await storage.getItem("new")).toBe("changed");
      await storage.removeItem("new");
      // Null only because removal clears the older keys too; otherwise "record" would be copied
      // over again.
      expect(await storage.getItem("new")).toBeNull();
    },
  );

  test("has its record for this start even when the storage is full", () => {
    vi.spyOn(console, "warn").mockImplementation(() => {});
    // Reading still works through the same records; only the copy to the new key throws.
    const full = { ...storageWith({ old: '{"state":{"size":7}}' }, false), setItem: broken };
    const storage = createJSONStorage<Settings>(() => createMigratingStorage(full, ["old"]));
    expect(storage?.getItem("new")).toEqual({ state: { size: 7 } });
  });
});

test("a store writes only what is new, a large one when things have settled or the window goes", () => {
  // Must come before the first write: both the timer and the clock that measures how long a change
  // has waited have to be the fake ones.
  vi.useFakeTimers();
  const setItem = vi.fn();
  const storage = createJSONStorage<Pick<Settings, "tags">>(() => ({
    getItem: () => null,
    setItem,
    removeItem: vi.fn(),
  }));
  const store = create(
    persist(
      () => defaults,
      withPersistSafety<Settings, Pick<Settings, "tags">>({
        name: "large",
        settleMs: 100,
        // Only the tags are kept, so a change of "size" yields the same list again and nothing to
        // write.
        partialize: ({ tags }) => ({ tags }),
        ...(storage && { storage }),
      }),
    ),
  );
  const written = () =>
    setItem.mock.calls.map(([, record]) => JSON.parse(record as string).state.tags.join());
  store.setState({ tags: ["a"] });
  store.setState({ tags: ["b"] });
  expect(written()).toEqual([]);
  // "a" was replaced while it waited, so one write with "b" follows after 100 ms of rest.
  vi.advanceTimersByTime(100);
  store.setState({ size: 7 });
  vi.advanceTimersByTime(100);
  expect(written()).toEqual(["b"]);
  store.setState({ tags: ["c"] });
  // Leaving the page writes what is waiting at once, without the clock moving on.
  window.dispatchEvent(new Event("pagehide"));
  expect(written()).toEqual(["b", "c"]);
  // an agent at work changes something all the time
  for (let step = 0; step < 30; step++) {
    // A change each 60 ms restarts the pause of 100 ms before it ends. The wait is capped at ten
    // pauses, 1000 ms after the first waiting change, so step 16, made at 960 ms, is written 40 ms
    // later. That is the third write.
    store.setState({ tags: [`${step}`] });
    vi.advanceTimersByTime(60);
  }
  expect(written().length).toBeGreaterThan(2);
  vi.useRealTimers();
});
