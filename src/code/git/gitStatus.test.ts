/*
 * Checks the git status on two levels: withStatus as a function from what was known and a new
 * answer to what is known now, and the subscriptions that share one entry and one watch per
 * folder. Content revisions come from a counter that belongs to the module, so the tests compare
 * them with each other instead of with fixed numbers. The subscription tests run on fake timers
 * and a stubbed host.
 */
import { beforeEach, expect, test, vi } from "vitest";
import type { FileSystemWatchEvent } from "#protocol/host/files.ts";
import type { FullStatus, StatusEntries } from "#protocol/host/git.ts";
import {
  DEFAULT_BRANCH_META,
  INITIAL_GIT_STATUS,
  refreshCodeGitStatus,
  subscribeCodeGitStatus,
  useCodeGitStatus,
  withStatus,
} from "./gitStatus.ts";
import { renderHook } from "@testing-library/react";

/**
 * The head can be chosen because it is part of each file's fingerprint: another commit makes the
 * same letters count as new.
 */
const repository = (entries: StatusEntries, head = "1"): FullStatus => ({
  isRepo: true,
  status: { entries },
  branch: "main",
  branchMeta: { ...DEFAULT_BRANCH_META, branch: "main", head },
});

const FIRST = { snapshot: INITIAL_GIT_STATUS, fingerprints: new Map<string, string>() };

// The first mark follows the folder and the second the index, so x "A" with y "M" gives M and A. A
// conflict appears in the first map only.
test.each([
  [{ x: "M", y: "M" }, ["M", "M", "M"]],
  [{ x: "M", y: " " }, ["M", "M", undefined]],
  [{ x: "A", y: "M" }, ["M", "A", "M"]],
  [{ x: " ", y: "D" }, ["D", undefined, "D"]],
  [{ x: "?", y: "?" }, ["?", undefined, "?"]],
  [{ x: "U", y: "U" }, ["U", undefined, undefined]],
  [{ x: "U", y: "D" }, ["U", undefined, undefined]],
])("%o has these marks: all, staged, not staged", (entry, marks) => {
  // The root "/" already ends with a slash, and the key must be "/a b", not "//a b".
  const { snapshot } = withStatus(FIRST, "/", repository({ "a b": entry }), new Set());
  const { gitStatus, stagedStatus, unstagedStatus } = snapshot;
  expect([gitStatus, stagedStatus, unstagedStatus].map((map) => map.get("/a b"))).toEqual(marks);
});

test("only files whose content may have changed are compared anew", () => {
  const answer = repository({ a: { x: " ", y: "M" }, b: { x: " ", y: "M" } });
  const first = withStatus(FIRST, "/r", answer, new Set());
  const revision = (known: typeof first, path: string) => known.snapshot.contentRevisions.get(path)!;
  const again = withStatus(first, "/r", answer, new Set());
  // toBe asks for the very same map: an answer without news must not make lists draw again.
  expect(again.snapshot.gitStatus).toBe(first.snapshot.gitStatus);
  expect(again.snapshot.changeRevision).toBe(first.snapshot.changeRevision);
  // nobody knows what was missed
  const missed = { ...again, snapshot: { ...again.snapshot, isOutdated: true } };
  expect(withStatus(missed, "/r", answer, new Set()).snapshot.changeRevision).toBeGreaterThan(
    first.snapshot.changeRevision,
  );

  const written = withStatus(again, "/r", answer, new Set(["a"]));
  expect(revision(written, "a")).toBeGreaterThan(revision(first, "a"));
  expect(revision(written, "b")).toBe(revision(first, "b"));

  // Nothing was reported as written, but the head went from 1 to 2, so a is compared with other
  // content and needs a new number.
  const committed = withStatus(written, "/r", repository({ a: { x: " ", y: "M" } }, "2"), new Set());
  expect(revision(committed, "a")).toBeGreaterThan(revision(written, "a"));
  // b was missing from the answer before, so its old fingerprint is gone, and its return counts as
  // new.
  const back = withStatus(committed, "/r", repository({ ...answerOf(answer) }, "2"), new Set());
  expect(revision(back, "b")).toBeGreaterThan(revision(first, "b"));
});

const answerOf = (status: FullStatus) => (status.isRepo ? status.status.entries : {});

const fullStatus = vi.fn();
const listeners = new Set<(event: FileSystemWatchEvent) => void>();
beforeEach(() => {
  vi.useFakeTimers();
  // Failed queries are logged as warnings, and a test below causes two of them.
  vi.spyOn(console, "warn").mockImplementation(() => undefined);
  fullStatus.mockReset().mockResolvedValue({ success: true, ...repository({ a: { x: " ", y: "M" } }) });
  window.Norvane = {
    git: { fullStatus },
    fileSystem: {
      watch: async () => ({ success: true, watchId: "1" }),
      unwatch: async () => undefined,
      onWatchEvent: (listener) => {
        listeners.add(listener);
        return () => void listeners.delete(listener);
      },
    },
  };
  // Vitest runs a function returned from beforeEach as cleanup after the test.
  return () => vi.useRealTimers();
});

test("who shows the same folder shares its status, and what was known stays when git can't answer", async () => {
  const seen = vi.fn();
  // Both spellings lead to one entry. The same callback is passed twice, yet it counts as two
  // listeners, so ending one subscription can't end the other.
  const ends = [subscribeCodeGitStatus("/r", seen), subscribeCodeGitStatus("/r/", seen)];
  const { result, unmount } = renderHook(() => useCodeGitStatus("/r"));
  await vi.advanceTimersByTimeAsync(1_000);
  // at once, and when the folder has come to be watched
  expect(fullStatus).toHaveBeenCalledTimes(2);
  expect(listeners.size).toBe(1);

  // Both ways to fail are tried, an answer without success and a rejected call. Neither may empty
  // the known files or turn the folder into a plain one.
  fullStatus.mockResolvedValue({ success: false, error: "too slow" });
  await refreshCodeGitStatus("/r");
  fullStatus.mockRejectedValue(new Error("no host"));
  await refreshCodeGitStatus("/r");
  expect(result.current).toMatchObject({ isGitRepo: true, isOutdated: true, isLoading: false });
  expect([...result.current.gitStatus]).toEqual([["/r/a", "M"]]);

  ends.forEach((end) => end());
  // The hook still listens, so the watch has to outlive the two plain subscriptions; it ends with
  // the last listener.
  expect(listeners.size).toBe(1);
  unmount();
  expect(listeners.size).toBe(0);
});

test("a folder counts as a repository as long as git hasn't answered, where somebody knows it", async () => {
  fullStatus.mockResolvedValue({ success: true, isRepo: false });
  const { result } = renderHook(() => useCodeGitStatus("/plain", { assumeRepo: true }));
  // The answer comes asynchronously, so right after rendering the assumption still holds. The
  // folder differs from the one in the test above, so no entry is shared.
  expect(result.current.isGitRepo).toBe(true);
  await vi.waitFor(() => expect(result.current.isGitRepo).toBe(false));
});
