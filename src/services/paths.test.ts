/*
 * Pins how paths are cleaned, compared and shortened, as plain string work that touches no disk.
 * Each table pairs its input with the exact answer, and containment and sameness are tried on
 * uncleaned paths because both clean their input first.
 */
import { expect, test } from "vitest";
import {
  fileNameOf,
  isAbsolutePath,
  isSamePath,
  normalizeSlashPath,
  pathBelow,
  shortenPath,
} from "./paths.ts";

test.each([
  ["C:\\work\\a\\..\\b.md", "C:/work/b.md"],
  ["/work//./a/../../../b.md", "/b.md"],
  ["../a/./b", "../a/b"],
  ["a/../../b", "../b"],
  ["C:", "C:/"],
  ["\\\\server\\share\\a.md", "//server/share/a.md"],
  ["", ""],
  ["/work/Plans 2027 ", "/work/Plans 2027 "],
  ["/work/either\\or.txt", "/work/either\\or.txt"],
])("%s is %s", (path, expected) => {
  // In the second row "a" and "work" are popped, and the third ".." is dropped at the root.
  // Without a root it stays, so "a/../../b" gives "../b".
  expect(normalizeSlashPath(path)).toBe(expected);
});

test.each([
  ["/work", "/work/docs/a.md", "docs/a.md"],
  ["/work/", "/work/../work/a.md", "a.md"],
  ["/work", "/work/../secrets/a.md", undefined],
  ["/work", "/workshop/a.md", undefined],
  ["/work", "/work", undefined],
  ["C:\\Work", "c:/work/A.md", "A.md"],
  ["work", "work/a.md", undefined],
  ["/", "/a.md", "a.md"],
  ["/work/Plans ", "/work/Plans /a.md ", "a.md "],
])("from %s to %s it is %s", (folder, path, expected) => {
  // "/workshop" fails because the folder is compared as "/work/".
  expect(pathBelow(folder, path)).toBe(expected);
});

test.each([
  ["/srv/site/", "/srv/./site", true],
  ["C:\\Work", "c:/work/", true],
  ["/srv/Site", "/srv/site", false],
  ["/srv", "/srv/site", false],
])("%s and %s are one: %s", (one, other, isOne) => {
  expect(isSamePath(one, other)).toBe(isOne);
  // Swapped, "/srv" is a true prefix of "/srv/site", so only the comparison of lengths tells them
  // apart.
  expect(isSamePath(other, one)).toBe(isOne);
});

test("a path says where it begins and what it names", () => {
  expect(["/a", "C:\\a", "a", "./a", "~/a"].map(isAbsolutePath)).toEqual([true, true, false, false, false]);
  expect(["/work/a.md", "C:\\work\\b.md", "/work/"].map(fileNameOf)).toEqual(["a.md", "b.md", "work"]);
});

test.each([
  ["/work/site", "/work/site"],
  ["/home/ada/projects/site", "…/projects/site"],
  ["/home/a-very-long-name-of-a-folder", "…ame-of-a-folder"],
])("%s is shortened to %s", (path, expected) => {
  // A limit of 16 leaves 15 letters behind the ellipsis; the cut moves on to the next slash, if
  // there is one.
  expect(shortenPath(path, 16)).toBe(expected);
});
