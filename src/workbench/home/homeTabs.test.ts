import { beforeEach, expect, test } from "vitest";
import { splitKeys } from "#src/shell/splits.ts";
import { tabScope, useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";
import { HOME, HOME_TYPE, inPlaceOfHome } from "./homeTabs.ts";

const context = { spaceId: null, tabScopeKey: "s" };
const open = (type: string, id: string) =>
  useSpaceContextTabsStore.getState().openResourceTab("s", { type, id });
const home = `${HOME_TYPE}:${HOME}`;
const splits = () => tabScope("s").splits.map(splitKeys);

beforeEach(() => {
  useSpaceContextTabsStore.setState({ scopes: {} });
  open("note", "a");
  open(HOME_TYPE, HOME);
});

test("what begins on a home tab stands in its place, also beside another tab", async () => {
  useSpaceContextTabsStore.getState().splitTab("s", "note:a", home, "right");
  await inPlaceOfHome(context, () => open("note", "b"));
  expect(splits()).toEqual([["note:a", "note:b"]]);
  expect(tabScope("s")).toMatchObject({ activeKey: "note:b", order: ["note:a", "note:b"] });
});

test("the home tab stays when nothing has begun", async () => {
  await inPlaceOfHome(context, () => undefined);
  expect(tabScope("s").activeKey).toBe(home);
});
