/*
 * Runs `watchFolders` against a host made of mocks and a clock that moves only when a test moves
 * it. `startWatching` begins the watches and sets their first batches aside, `happens` sends
 * events as the host would, and the tests then step to the very millisecond at which a batch is
 * due. The last two tests check how failures to watch are sorted and how often they are recorded.
 */
import { beforeEach, expect, test, vi } from "vitest";
import type { FileSystemWatchEvent } from "#protocol/host/files.ts";
import { type FolderChange, watchFolders } from "./watch.ts";
import { classifyWatchSetupError, recordWatchSetupFailure } from "./watching/setupFailures.ts";

const listeners = new Set<(event: FileSystemWatchEvent) => void>();
const watch = vi.fn();
const unwatch = vi.fn();

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, "warn").mockImplementation(() => undefined);
  listeners.clear();
  // The id is made from the path so that `happens` can name the watch it speaks for.
  watch.mockReset().mockImplementation(async (path: string) => ({ success: true, watchId: `watch:${path}` }));
  unwatch.mockReset().mockResolvedValue(undefined);
  const onWatchEvent = (listener: (event: FileSystemWatchEvent) => void) => {
    listeners.add(listener);
    return () => void listeners.delete(listener);
  };
  window.Norvane = { fileSystem: { watch, unwatch, onWatchEvent } };
  return () => vi.useRealTimers();
});

/**
 * Every listener hears every event, whichever root it is for; telling them apart by `watchId` is
 * left to the code under test.
 */
const happens = (root: string, name: string) =>
  listeners.forEach((listen) =>
    listen({ watchId: `watch:${root}`, fullPath: `${root}/${name}`, eventType: "change", isGlobal: false }),
  );

async function startWatching(...paths: string[]) {
  const batches: [root: string, names: (string | undefined)[]][] = [];
  const end = watchFolders(
    paths.map((rootPath) => ({ id: rootPath, rootPath })),
    (id, changes) => batches.push([id, changes.map(nameOf)]),
  );
  // Lets the watches be answered and the 200 ms of quiet pass, after which the first batch is
  // told.
  await vi.advanceTimersByTimeAsync(200);
  // Empties the same array that the callback goes on filling, so `batches` holds only what comes
  // later.
  const first = batches.splice(0);
  return { batches, end, first };
}

/**
 * Undefined stands for a change without a path, which means that anything may have changed.
 */
const nameOf = ({ fullPath }: FolderChange) => fullPath?.split("/").at(-1);

test("what happens in quick succession comes as one batch for each folder", async () => {
  const { batches, first } = await startWatching("/a", "/b");
  // nobody told what happened before the folders were watched
  expect(first).toEqual([
    ["/a", [undefined]],
    ["/b", [undefined]],
  ]);
  happens("/a", "1");
  happens("/elsewhere", "x");
  await vi.advanceTimersByTimeAsync(150);
  happens("/a", "2");
  happens("/b", "3");
  // The second event at 150 ms starts the quiet anew, so the batch is due at 350 ms; this stops at
  // 349.
  await vi.advanceTimersByTimeAsync(199);
  expect(batches).toEqual([]);
  await vi.advanceTimersByTimeAsync(1);
  expect(batches).toEqual([
    ["/a", ["1", "2"]],
    ["/b", ["3"]],
  ]);
});

// Events 100 ms apart never leave 200 ms of quiet, so the longest wait decides. At 900 ms only 100
// are left, and the batch goes out at 1,000; the next one begins there and goes out at 2,000.
test("a folder that is written without a pause is told about each second", async () => {
  const { batches } = await startWatching("/a");
  for (let at = 0; at < 2_000; at += 100) {
    happens("/a", String(at));
    await vi.advanceTimersByTimeAsync(100);
  }
  expect(batches.length).toBe(2);
});

test("after the end nothing is told, and a watch that begins late ends at once", async () => {
  const { batches, end } = await startWatching("/a");
  happens("/a", "1");
  end();
  await vi.advanceTimersByTimeAsync(2_000);
  expect(batches).toEqual([]);
  expect(unwatch).toHaveBeenCalledWith("watch:/a");

  const late = watchFolders([{ id: "/late", rootPath: "/late" }], () => undefined);
  // Ends before the host has answered, so there is no id to end yet; the watch is given back when
  // the answer comes.
  late();
  await vi.advanceTimersByTimeAsync(0);
  expect(unwatch).toHaveBeenCalledWith("watch:/late");
});

test("a folder that can't be watched is looked at every 10 seconds", async () => {
  watch.mockResolvedValue({ success: false, error: "No space left on device" });
  const { batches, first } = await startWatching("/a");
  expect(first).toEqual([]);
  // With the 200 ms from the start this makes 10,400: the look at 10,000 is told at 10,200, and
  // the next is far off.
  await vi.advanceTimersByTimeAsync(10_200);
  expect(batches).toEqual([["/a", [undefined]]]);
});

test("a folder that comes back is watched from then on", async () => {
  watch.mockResolvedValueOnce({ success: false, error: "There is no such folder." });
  const { batches, first } = await startWatching("/a");
  expect(first).toEqual([]);
  // The second try comes at 4,000 ms and succeeds, and its batch follows 200 ms later.
  await vi.advanceTimersByTimeAsync(5_000);
  expect(batches).toEqual([["/a", [undefined]]]);
  happens("/a", "1");
  await vi.advanceTimersByTimeAsync(200);
  expect(batches.at(-1)).toEqual(["/a", ["1"]]);
  // A minute without another try or batch shows that the looking has ended.
  await vi.advanceTimersByTimeAsync(60_000);
  expect([batches.length, watch.mock.calls.length]).toEqual([2, 2]);
});

// The source counts as well as the text: `ENOENT` is a missing path when answered, but not when
// thrown. Only `path_not_found` makes `watchFolder` try the watch again; the other codes leave it
// looking every 10 seconds.
test.each([
  ["ENOENT: no such file", "result_failed", "path_not_found"],
  ["There is no such folder.", "result_failed", "path_not_found"],
  ["the path is outside your workspace", "result_failed", "outside_workspace"],
  ["EACCES", "result_failed", "access_denied"],
  // as those of another device
  ["This place was not opened in Norvane, so nothing is read there.", "result_failed", "access_denied"],
  ["ENOENT", "thrown", "thrown_exception"],
  ["preload not found", "result_failed", "preload_unavailable"],
  ["", "result_failed", "unknown"],
] as const)("%j (%s) is %s", (text, source, code) => {
  expect(classifyWatchSetupError(text, source)).toBe(code);
});

test("the same failure is recorded once a minute", () => {
  const failure = { rootPath: "/once", error: "ENOENT", source: "result_failed" } as const;
  // The minute runs from the recorded failure and is over at exactly 60,000 ms. The times are
  // passed in, so the clock plays no part.
  expect([0, 59_999, 60_000].map((now) => recordWatchSetupFailure({ ...failure, now }))).toEqual([
    true,
    false,
    true,
  ]);
});
