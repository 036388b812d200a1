/*
 * Runs the deletion and the relocation of a workspace with the server calls and the host bridge
 * replaced by mocks. Before each test the registered stores are reset and one dirty note is
 * reported for the workspace "shop", which is what makes the deletion stop and ask. The deletion
 * test answers that question itself; the relocation test opens two file tabs and checks their ids,
 * paths and order afterwards.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { runAllResetActions } from "#src/services/resets.ts";
import { type DirtyExitChoice, resolveDirtyExitConfirm } from "#src/shell/dirtyExitConfirm.ts";
import { closeSpace } from "#src/shell/spaceDeletion.ts";
import { listUnsavedResources, reportUnsaved } from "#src/shell/unsavedResources.ts";
import { tabScope, useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";
import { deleteSpace, relocateSpace } from "./changeSpace.ts";
import { type SpaceRecord, useSpaceStore } from "./useSpaceStore.ts";
import { WorkspaceApiService } from "./workspaceApi.ts";

const save = vi.fn(async () => {});

beforeEach(async () => {
  await runAllResetActions("logout");
  save.mockClear();
  reportUnsaved({ type: "note", id: "1", title: "Plan", spaceId: "shop", status: "dirty", save });
});

test.each<[DirtyExitChoice, { isDeleted: boolean; unsaved: number }]>([
  ["cancel", { isDeleted: false, unsaved: 1 }],
  ["discard", { isDeleted: true, unsaved: 0 }],
])("a workspace with unsaved work waits for the person: %s", async (choice, { isDeleted, unsaved }) => {
  // the server tells all windows before it answers
  const remove = vi.spyOn(WorkspaceApiService, "delete").mockImplementation(async (id) => {
    await closeSpace(id);
    return null;
  });
  // Not awaited yet: the deletion hangs on the question about unsaved work until the choice is
  // given below.
  const deletion = deleteSpace("shop");
  expect(remove).not.toHaveBeenCalled();
  resolveDirtyExitConfirm(choice);
  await deletion;
  // Cancelling sends no request and keeps the note, [false, 1]; discarding sends exactly one and
  // drops it, [true, 0].
  expect([remove.mock.calls.length === 1, listUnsavedResources().length]).toEqual([isDeleted, unsaved]);
  expect(save).not.toHaveBeenCalled();
});

test.each([
  ["follow a folder that was renamed", false, "/work/shop-2027"],
  ["stay with a folder that is still there", true, "/work/shop"],
])("the tabs of a workspace %s", async (_what, exists, expected) => {
  useSpaceStore.setState({
    spaces: [
      { id: "shop", type: "workspace", organization_id: "o1", working_dir: "/work/shop" } as SpaceRecord,
    ],
  });
  const update = vi.spyOn(WorkspaceApiService, "update").mockResolvedValue({} as never);
  vi.spyOn(WorkspaceApiService, "listSpaces").mockResolvedValue([]);
  const showOpenDialog = vi.fn(async (_request: object) => ["/work/shop-2027"]);
  const followFolder = vi.fn(async () => ({ success: true }));
  // Only the old folder's existence differs between the cases. `success` stays true, which lets
  // chooseWorkFolder accept the new folder.
  const pathExists = async (path: string) => ({ success: true, exists: exists || path !== "/work/shop" });
  window.Norvane = { showOpenDialog, fileSystem: { pathExists }, agentEngine: { followFolder } } as never;
  const scopeKey = "conversation:s1";
  const { openResourceTab } = useSpaceContextTabsStore.getState();
  for (const path of ["/work/shop/a/plan.md", "/elsewhere/b.md"])
    openResourceTab(scopeKey, { type: "file", id: path, meta: { path, working_dir: "/work/shop" } });

  expect(await relocateSpace("shop")).toBe(true);
  // A folder that is gone is followed through the host alone, [1, 0]; for one that still stands
  // only the workspace's record is updated, [0, 1].
  expect([followFolder, update].map(({ mock }) => mock.calls.length)).toEqual(exists ? [0, 1] : [1, 0]);
  expect(showOpenDialog.mock.calls[0]![0]).toMatchObject({ defaultFolder: "/work/shop" });
  const { order, items, activeKey } = tabScope(scopeKey);
  const moved = `${expected}/a/plan.md`;
  // The tab inside the old folder keeps its place in the order, under a new key if the folder
  // moved. The one outside is untouched and, opened last, stays active.
  expect([order, activeKey]).toEqual([[`file:${moved}`, "file:/elsewhere/b.md"], "file:/elsewhere/b.md"]);
  expect(items[`file:${moved}`]).toMatchObject({ id: moved, meta: { path: moved, working_dir: expected } });
  delete window.Norvane;
});
