/*
 * Checks how different spellings of a network path come down to one share, and that opening a
 * share counts for that share alone.
 */
import { expect, test, vi } from "vitest";
import { isClosedShare, openShare, shareIn } from "./shares.ts";

test.each([
  ["\\\\Server\\share\\a", "\\server\\share"],
  ["//server/share", "\\server\\share"],
  ["\\\\server@SSL\\DavWWWRoot\\a", "\\server@ssl\\davwwwroot"],
  ["\\\\?\\UNC\\server\\share", "\\server\\share"],
  ["\\\\?\\C:\\work", undefined],
  ["C:\\work\\\\a", undefined],
  ["\\work", undefined],
])("%s leads to another computer: %s", (path, share) => expect(shareIn(path)).toBe(share));

test("what lies on another computer is closed until the person has opened it", () => {
  // On other systems `isClosedShare` answers false whatever the path.
  vi.stubGlobal("process", { ...process, platform: "win32" });
  const isClosed = () => ["//server/a/b", "\\\\SERVER\\a", "//server/b", "C:\\a"].map(isClosedShare);
  expect(isClosed()).toEqual([true, true, true, false]);
  openShare("\\\\server\\a");
  // Both spellings of `a` come down to "\server\a", so one opening covers them.
  expect(isClosed()).toEqual([false, false, true, false]);
});
