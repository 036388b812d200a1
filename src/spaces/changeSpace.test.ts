import { beforeEach, expect, test, vi } from "vitest";
import { runAllResetActions } from "#src/services/resets.ts";
import { type DirtyExitChoice, resolveDirtyExitConfirm } from "#src/shell/dirtyExitConfirm.ts";
import { closeSpace } from "#src/shell/spaceDeletion.ts";
import { listUnsavedResources, reportUnsaved } from "#src/shell/unsavedResources.ts";
import { deleteSpace } from "./changeSpace.ts";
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
  const deletion = deleteSpace("shop");
  expect(remove).not.toHaveBeenCalled();
  resolveDirtyExitConfirm(choice);
  await deletion;
  expect([remove.mock.calls.length === 1, listUnsavedResources().length]).toEqual([isDeleted, unsaved]);
  expect(save).not.toHaveBeenCalled();
});
