/*
 * Checks how open tabs get new keys when their files move, first by direct calls of moveFileTabs,
 * then through followMovedFiles, which asks the host whether the old path still exists. Both tests
 * write to the same tabs store without resetting it, so each keeps to a scope of its own.
 */
import { expect, test } from "vitest";
import { tabScope, useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";
import { followMovedFiles, moveFileTabs } from "./moveFileTabs.ts";

test("tabs follow a file or folder that gets another name", () => {
  const { openResourceTab } = useSpaceContextTabsStore.getState();
  const open = (path: string, title: string) =>
    openResourceTab("s", { type: "file", id: path, title, meta: { path, working_dir: "/work", line: 3 } });
  open("/work/old/a.ts", "The plan");
  // Begins with the same letters as the folder "/work/old" but doesn't lie in it, so the first
  // move must leave it alone.
  open("/work/older.ts", "older.ts");
  // A path that isn't a string can't be moved: this tab keeps its key.
  openResourceTab("s", { type: "kivdoc", id: "d1", meta: { path: 7 } });

  moveFileTabs("/work/old", "/work/new");
  moveFileTabs("/work/older.ts", "/work/young.ts");
  const { order, items } = tabScope("s");
  expect(order).toEqual(["file:/work/new/a.ts", "file:/work/young.ts", "kivdoc:d1"]);
  expect(items["file:/work/new/a.ts"]).toMatchObject({
    id: "/work/new/a.ts",
    title: "The plan",
    meta: { path: "/work/new/a.ts", working_dir: "/work", line: 3 },
  });
  expect(items["file:/work/young.ts"]?.title).toBe("young.ts");
  // Now working_dir is the moved folder itself, not something below it, and becomes the target as
  // a whole.
  moveFileTabs("/work", "/home");
  expect(tabScope("s").items["file:/home/young.ts"]?.meta?.["working_dir"]).toBe("/home");
});

test("tabs follow the files that an agent has moved, unless another one lies in the old place by now", async () => {
  const { openResourceTab } = useSpaceContextTabsStore.getState();
  const names = ["plan.md", "notes.md"];
  for (const name of names)
    openResourceTab("agent", {
      type: "file",
      id: `/work/${name}`,
      title: name,
      meta: { path: `/work/${name}` },
    });
  const pathExists = async (path: string) => {
    // Only notes.md still exists in its old place, so its tab must stay there although the summary
    // reports a move.
    const exists = path === "/work/notes.md";
    return { success: true as const, exists, isFile: exists, isDirectory: false };
  };
  window.Norvane = { fileSystem: { pathExists } };
  const unchanged = { insertions: 0, deletions: 0, changes: 0, binary: false, status: "deleted" } as const;
  await followMovedFiles(
    names.map((name) => ({
      ...unchanged,
      file: `/work/${name}`,
      hasMoved: true,
      movedTo: `/work/old/${name}`,
    })),
  );
  expect(tabScope("agent").order).toEqual(["file:/work/old/plan.md", "file:/work/notes.md"]);
});
