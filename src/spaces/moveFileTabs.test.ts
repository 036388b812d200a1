import { expect, test } from "vitest";
import { tabScope, useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";
import { moveFileTabs } from "./moveFileTabs.ts";

test("tabs follow a file or folder that gets another name", () => {
  const { openResourceTab } = useSpaceContextTabsStore.getState();
  const open = (path: string) =>
    openResourceTab("s", { type: "file", id: path, meta: { path, working_dir: "/work", line: 3 } });
  open("/work/old/a.ts");
  open("/work/older.ts");
  openResourceTab("s", { type: "kivdoc", id: "d1", meta: { path: 7 } });

  moveFileTabs("/work/old", "/work/new");
  moveFileTabs("/work/older.ts", "/work/young.ts");
  const { order, items } = tabScope("s");
  expect(order).toEqual(["file:/work/new/a.ts", "file:/work/young.ts", "kivdoc:d1"]);
  expect(items["file:/work/new/a.ts"]).toMatchObject({
    id: "/work/new/a.ts",
    meta: { path: "/work/new/a.ts", working_dir: "/work", line: 3 },
  });
  moveFileTabs("/work", "/home");
  expect(tabScope("s").items["file:/home/young.ts"]?.meta?.["working_dir"]).toBe("/home");
});
