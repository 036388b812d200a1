import { beforeEach, expect, it, vi } from "vitest";
import type { ReadObject, SessionShareDetail } from "#protocol/api/sessionShare.ts";
import { ApiError, apiService } from "#src/services/api.ts";
import { loadSessionShare } from "./sessionShares.ts";
import { useSessionShareStore } from "./useSessionShareStore.ts";

/** What the server has, by id. Those it doesn't have may not be read. */
let versions: Record<string, number>;
/**
 * The ids of each request in order, those of failed requests included.
 */
let requests: string[][];
/**
 * Thrown one per request, from the front; once it is empty the server answers normally.
 */
let failures: ApiError[];

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, "warn").mockReturnValue();
  useSessionShareStore.setState(useSessionShareStore.getInitialState(), true);
  [versions, requests, failures] = [{}, [], []];
  vi.spyOn(apiService, "call").mockImplementation((async (_endpoint: string, { body }: { body: never }) => {
    const { ids } = body as { ids: string[] };
    requests.push(ids);
    const failure = failures.shift();
    if (failure) throw failure;
    return ids.map((id): ReadObject<SessionShareDetail> => {
      const detail = { id, version: versions[id] } as SessionShareDetail;
      return id in versions ? { object_id: id, ok: true, detail } : { object_id: id, ok: false };
    });
  }) as never);
});

async function load(...wanted: [id: string, version?: number][]) {
  const answers = Promise.all(wanted.map(([id, version]) => loadSessionShare(id, version)));
  // Has to run before the answers are awaited: the loader sleeps on faked timers, so awaiting
  // first would hang.
  await vi.runAllTimersAsync();
  return (await answers).map((detail) => detail?.version ?? null);
}
const entry = (id: string) => useSessionShareStore.getState().sessionShares[id]!;

it("reads all cards of a screen by one request, and says which of them are closed to this person", async () => {
  versions = { a: 1, b: 4 };
  expect(await load(["a"], ["b", 4], ["gone"], ["a"], [""])).toEqual([1, 4, null, 1, null]);
  expect(requests).toEqual([["a", "b", "gone"]]);
  expect(entry("gone")).toMatchObject({ loadState: "error", accessDenied: true });
});

it("asks again while the server is behind what was told, and gives up after the third time", async () => {
  versions = { a: 1 };
  // Requests go out at 0, 100 and 300 ms, so the change at 150 ms is met by the third. Version 3
  // never comes, which costs three more: six in all.
  setTimeout(() => (versions["a"] = 2), 150);
  expect(await load(["a", 2])).toEqual([2]);
  expect(await load(["a", 3])).toEqual([null]);
  expect(requests).toHaveLength(6);
  expect(entry("a")).toMatchObject({ loadState: "error", accessDenied: false, detail: { version: 2 } });
});

it("waits as long as a busy server says", async () => {
  versions = { a: 1 };
  failures = [new ApiError("busy", 429, null, 2)];
  const started = Date.now();
  expect(await load(["a"])).toEqual([1]);
  expect(Date.now() - started).toBeGreaterThanOrEqual(2_000);
  failures = [new ApiError("broken", 500)];
  // The older detail stays in the store, yet the caller gets null because the last read failed.
  expect(await load(["a"])).toEqual([null]);
  expect(entry("a")).toMatchObject({ loadState: "error", detail: { version: 1 } });
});

it("doesn't take an older answer for news", async () => {
  versions = { a: 3 };
  await load(["a"]);
  versions = { a: 2 };
  expect(await load(["a"])).toEqual([3]);
});
