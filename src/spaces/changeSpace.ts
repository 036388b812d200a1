import type { UpdateWorkspaceRequest } from "#protocol/api/workspace.ts";
import { norvane } from "#src/bridge/host.ts";
import { failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { SentenceError } from "#src/services/sentenceError.ts";
import { settleUnsavedWork } from "#src/shell/dirtyExitConfirm.ts";
import { discardWithSpace } from "#src/shell/spaceDeletion.ts";
import { listUnsavedResourcesForSpace } from "#src/shell/unsavedResources.ts";
import { chooseWorkFolder } from "./chooseFolder.ts";
import { followMovedFolder } from "./moveFileTabs.ts";
import { clearExternalArchivesForWorkspace } from "./useExternalArchiveIndexStore.ts";
import { reloadSpaces, resolveSpaceWorkingDir, useSpaceStore } from "./useSpaceStore.ts";
import { WorkspaceApiService } from "./workspaceApi.ts";

const log = createLogger("Space");

/** Gives a workspace another name or folder. Fails with a sentence for the person. */
export async function updateSpace(spaceId: string, patch: UpdateWorkspaceRequest): Promise<void> {
  const whatFailed = () => i18n.t("space:errors.updateFailed", "更新失败");
  await changeList(spaceId, () => WorkspaceApiService.update(spaceId, patch), whatFailed);
}

/** Lets the person choose where the workspace works from now on; false when they don't. */
export async function relocateSpace(spaceId: string): Promise<boolean> {
  const before = resolveSpaceWorkingDir(spaceId);
  // a folder that was renamed lies beside where it was
  const folder = await chooseWorkFolder(before);
  if (!folder) return false;
  const found = before && (await norvane()?.fileSystem?.pathExists?.(before));
  const hasMoved = found && found.success && !found.exists;
  const organizationId = useSpaceStore.getState().spaces.find(({ id }) => id === spaceId)?.organization_id;
  // first, as agents begin a history of their own there as soon as the workspace is
  if (hasMoved && organizationId)
    await norvane()?.agentEngine?.followFolder?.({ organizationId, from: before, to: folder.path });
  await updateSpace(spaceId, { working_dir: folder.path, working_dir_type: folder.type });
  if (hasMoved) await followMovedFolder(before, folder.path);
  return true;
}

/**
 * Deletes a workspace with its conversations; its folder stays. Somebody with unsaved work in it may decide to keep it.
 * Fails with a sentence for the person.
 */
export async function deleteSpace(spaceId: string): Promise<void> {
  const choice = await settleUnsavedWork({
    resources: listUnsavedResourcesForSpace(spaceId),
    reason: "space-delete",
    spaceName: useSpaceStore.getState().spaces.find(({ id }) => id === spaceId)?.name,
  });
  if (choice === "cancel") return;
  const organizationId = useSpaceStore.getState().spaces.find(({ id }) => id === spaceId)?.organization_id;
  const remove = async () => {
    await WorkspaceApiService.delete(spaceId);
    if (organizationId) await clearExternalArchivesForWorkspace({ organizationId, workspaceId: spaceId });
  };
  const whatFailed = () => i18n.t("space:errors.deleteFailed", "工作空间删除失败");
  await changeList(
    spaceId,
    () => (choice === "discard" ? discardWithSpace(spaceId, remove) : remove()),
    whatFailed,
  );
}

async function changeList(spaceId: string, change: () => Promise<unknown>, whatFailed: () => string) {
  try {
    await change();
  } catch (error) {
    log.error("the workspace was not changed:", error);
    throw new SentenceError(failureText(error, whatFailed()), { cause: error });
  }
  const organizationId = useSpaceStore.getState().spaces.find(({ id }) => id === spaceId)?.organization_id;
  if (organizationId) await reloadSpaces(organizationId);
}
