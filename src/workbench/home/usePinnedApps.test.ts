import { expect, test } from "vitest";
import { usePinnedApps } from "./usePinnedApps.ts";

test("the oldest app makes room for a ninth one, and none stands there twice", () => {
  const { pinApp, unpinApp } = usePinnedApps.getState();
  const ids = ["a", "b", "c", "d", "e", "f", "g", "h"];
  expect(ids.map(pinApp)).toEqual(ids.map(() => undefined));
  expect(pinApp("c")).toBeUndefined();
  expect(usePinnedApps.getState().pinnedAppIds).toEqual(ids);
  expect(pinApp("i")).toBe("a");
  unpinApp("d");
  expect(usePinnedApps.getState().pinnedAppIds).toEqual(["b", "c", "e", "f", "g", "h", "i"]);
});
