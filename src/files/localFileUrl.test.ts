/*
 * Checks that paths and "norvane-file:" addresses become the right content addresses on both
 * platforms, and that `storedIdIn` finds its way back from stored ones only.
 */
import { expect, test, vi } from "vitest";
import type { PageStart } from "#protocol/host/environment.ts";
import { createContentAddresses } from "#src/bridge/script/contentAddresses.ts";
import { storedIdIn, toLocalFileUrl } from "./localFileUrl.ts";

test.each([
  ["linux", "/notes/a b#1.png", "/file/key//notes/a%20b%231.png"],
  ["linux", "norvane-file:///notes/a%20b.png", "/file/key//notes/a%20b.png"],
  ["linux", "/odd\\name.png", "/file/key//odd%5Cname.png"],
  ["win32", "C:\\notes\\a.png", "/file/key/C%3A/notes/a.png"],
  ["win32", "norvane-file:///C%3A/notes/a.png", "/file/key/C%3A/notes/a.png"],
  ["linux", "norvane-file://asset/f1", "/stored/key/f1"],
])("on %s, %s is drawn from %s", (platform, file, address) => {
  const start = { platform, contentOrigin: "http://content" } as PageStart;
  vi.stubGlobal("Norvane", { content: createContentAddresses(start, () => "key") });
  expect(toLocalFileUrl(file)).toBe(`http://content${address}`);
  const stored = file.endsWith("asset/f1") ? "f1" : undefined;
  // The written form and the drawn one must give the same id, and a local file gives none. The
  // same path at another origin doesn't count as stored.
  expect([file, `http://content${address}`].map(storedIdIn)).toEqual([stored, stored]);
  expect(storedIdIn("http://elsewhere/stored/key/f1")).toBeUndefined();
});
