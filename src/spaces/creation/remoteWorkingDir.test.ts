/*
 * Checks which typed paths pass as folders on a device whose system is unknown.
 */
import { expect, test } from "vitest";
import { isValidRemoteWorkingDir } from "./remoteWorkingDir.ts";

// "/srv/../home/me" ends two steps deep, "/srv/.." at none; the last path has 4097 characters, one
// too many.
test.each([
  ["/srv/site", true],
  ["/srv/../home/me", true],
  ["C:\\work", true],
  ["\\\\server\\share\\site", true],
  ["/", false],
  ["/srv/..", false],
  ["C:\\", false],
  ["\\\\server\\share", false],
  ["site", false],
  [`/${"a".repeat(4096)}`, false],
])("%s names a folder on another device: %s", (path, isValid) => {
  expect(isValidRemoteWorkingDir(path)).toBe(isValid);
});
