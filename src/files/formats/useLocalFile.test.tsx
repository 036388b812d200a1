/*
 * Runs `useLocalFile` against a pretended disk under fake timers. The tests change `disk`, let
 * time pass with `pass`, and look at what the hook then returns; nothing tells the hook of a
 * change, so it has to find it by asking `pathExists`.
 */
import { QueryClient, QueryClientProvider } from "@tanstack/react-query";
import { act, renderHook } from "@testing-library/react";
import type { PropsWithChildren } from "react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { useLocalFile } from "./useLocalFile.ts";

/** What lies on the disk; the drive may stop answering. */
const disk = { version: 1 as number | null, failure: "", isSilent: false };
/**
 * A silent drive is a promise that stays pending, not an error. With version null the answer still
 * succeeds but carries no `modifiedAt`.
 */
const pathExists = vi.fn(async () => {
  if (disk.isSilent) await new Promise(() => undefined);
  return { success: true, ...(disk.version && { modifiedAt: disk.version }) };
});

beforeEach(() => {
  vi.useFakeTimers();
  pathExists.mockClear();
  Object.assign(disk, { version: 1, failure: "", isSilent: false });
  const readFilePreview = async () =>
    disk.version === null
      ? { success: false, code: "ENOENT" }
      : { success: !disk.failure, error: disk.failure, content: `version ${disk.version}` };
  window.Norvane = { fileSystem: { pathExists, readFilePreview } } as never;
});
afterEach(() => {
  vi.useRealTimers();
  delete window.Norvane;
});

/**
 * Goes in two steps: the first lets a new version be noticed and rendered, the second lets the
 * reading it starts come to its end.
 */
async function pass(seconds: number) {
  await act(() => vi.advanceTimersByTimeAsync(seconds * 1_000));
  // what was found leads to reading
  await act(() => vi.advanceTimersByTimeAsync(10));
}

/**
 * A client of its own keeps one test's cached content out of the next, as both open the same path.
 */
async function openPane() {
  const client = new QueryClient();
  const wrapper = ({ children }: PropsWithChildren) => (
    <QueryClientProvider client={client}>{children}</QueryClientProvider>
  );
  const { result } = renderHook(() => useLocalFile("/a.txt"), { wrapper });
  await pass(0.1);
  return result;
}

test("a file that goes in the first second is gone, and what can't be read any more shows nothing old", async () => {
  const file = await openPane();
  expect(file.current.file).toMatchObject({ text: "version 1" });
  disk.version = null;
  await pass(1);
  expect(file.current.file).toEqual({ kind: "missing" });

  // The version changes along with the failure, since it is part of the query's key and so brings
  // about another reading.
  Object.assign(disk, { version: 2, failure: "too large" });
  await pass(1);
  expect(file.current).toMatchObject({ file: undefined, error: new Error("too large") });
  Object.assign(disk, { version: 3, failure: "" });
  await pass(1);
  expect(file.current).toMatchObject({ file: { text: "version 3" }, error: null });
});

test("a drive that doesn't answer is asked once, and the pane says so", async () => {
  const file = await openPane();
  disk.isSilent = true;
  // Forgets the calls made while opening, so that the count covers just the ten silent seconds.
  pathExists.mockClear();
  await pass(10);
  expect(pathExists).toHaveBeenCalledOnce();
  expect(file.current).toMatchObject({ isSilent: true, file: { text: "version 1" } });
});
