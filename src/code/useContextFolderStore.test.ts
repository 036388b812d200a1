/*
 * Checks how the folder store gives out ids, what it does when a scope lets go of a folder, and
 * how a listed folder moves. Each test starts from the store's initial state with the clock
 * standing at 1,000 ms, so an exact `updatedAt` shows which call wrote an entry last.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { useContextFolderStore } from "./useContextFolderStore.ts";

const folders = () => useContextFolderStore.getState();
const folder = (rootPath: string) => ({ rootPath, kind: "user", title: rootPath.slice(1) }) as const;

beforeEach(() => {
  useContextFolderStore.setState(useContextFolderStore.getInitialState(), true);
  vi.useFakeTimers({ now: 1_000 });
  return () => vi.useRealTimers();
});

test("a folder is known once in each space, and opening it again says that it is to be read again", () => {
  const { folderId, isNew } = folders().addSpaceFolder("s1", folder("/a"));
  folders().addSpaceFolder("s2", folder("/a"));
  vi.setSystemTime(2_000);
  // `/a/` counts as the same path as `/a`, so the second call finds the first id and only renews
  // the entry and its times.
  expect([isNew, folders().addSpaceFolder("s1", folder("/a/"))]).toEqual([true, { folderId, isNew: false }]);
  expect(folders().folders[folderId]).toMatchObject({ updatedAt: 2_000, refreshToken: 2_000 });
  expect(folders().getSpaceFolderIds("s1")).toEqual([folderId]);
  expect(folders().findFolderByPathForSpace("s2", "/a")).not.toBe(folderId);
  folders().removeFolder(folderId);
  expect(folders().findFolderByPathForSpace("s1", "/a")).toBeNull();
});

test("a folder to which a scope is no longer bound stays in the person's list", () => {
  folders().reconcileBoundDirs("s1", ["/a", "/b"]);
  expect(folders().getUserFolderIds("s1")).toEqual([]);
  // the same one in other words
  folders().reconcileBoundDirs("s1", ["/b/"]);
  const [id] = folders().getUserFolderIds("s1");
  expect(folders().userFolders[id!]).toMatchObject({ rootPath: "/a", title: "a", updatedAt: 1_000 });
  vi.setSystemTime(2_000);
  folders().reconcileBoundDirs("s1", ["/a"]);
  // `/a` is let go a second time while it is still listed, so nothing is added and its time stays
  // 1,000.
  folders().reconcileBoundDirs("s1", []);
  expect(folders().userFolders[id!]).toMatchObject({ updatedAt: 1_000 });
});

test("a folder that has moved takes the place of one that was listed there", () => {
  const { folderId } = folders().addUserFolder("s1", folder("/a"));
  const there = folders().addUserFolder("s1", folder("/b"));
  // The new id is made of scope and path, which is the id `/b` already has, so one entry is left.
  expect(folders().relocateUserFolder(folderId, "/b")).toEqual({
    oldFolderId: folderId,
    newFolderId: there.folderId,
    rootPath: "/b",
    title: "b",
  });
  expect(folders().getUserFolderIds("s1")).toEqual([there.folderId]);
  expect(folders().relocateUserFolder(folderId, "/c")).toBeNull();
});
