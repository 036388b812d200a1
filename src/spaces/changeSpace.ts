import type { UpdateWorkspaceRequest, WorkFolder } from "#protocol/api/workspace.ts";
import { norvane } from "#src/bridge/host.ts";
import { errorCodeOf, failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { SentenceError } from "#src/services/sentenceError.ts";
import { settleUnsavedWork } from "#src/shell/dirtyExitConfirm.ts";
import { discardWithSpace } from "#src/shell/spaceDeletion.ts";
import { listUnsavedResourcesForSpace } from "#src/shell/unsavedResources.ts";
import { chooseOtherFolder } from "./chooseFolder.ts";
import { followMoved } from "./moveFileTabs.ts";
import { clearExternalArchivesForWorkspace } from "./useExternalArchiveIndexStore.ts";
import {
  reloadSpaces,
  resolveSpaceWorkingDir,
  type SpaceRecord,
  useSpaceStore,
  workplaceOf,
} from "./useSpaceStore.ts";
import { WorkspaceApiService } from "./workspaceApi.ts";

const log = createLogger("Space");

/** Gives a workspace another name or folder. Fails with a sentence for the person. */
export async function updateSpace(spaceId: string, patch: UpdateWorkspaceRequest): Promise<void> {
  await changeList(spaceId, () => WorkspaceApiService.update(spaceId, patch), whatFailed);
}

const whatFailed = () => i18n.t("space:errors.updateFailed", "更新失败");

/** Lets the person choose where the workspace works from now on; false when they don't. Fails with a sentence. */
export async function relocateSpace(spaceId: string): Promise<boolean> {
  const space = workplaceOf(useSpaceStore.getState().spaces, spaceId);
  // a folder that was renamed lies beside where it was
  const folder = space && (await chooseOtherFolder(space));
  if (!folder) return false;
  const before = resolveSpaceWorkingDir(spaceId);
  const found = before && (await norvane()?.fileSystem?.pathExists?.(before));
  if (!found || !found.success || found.exists) {
    await updateSpace(space.id, { working_dir: folder.path, working_dir_type: folder.type });
    return true;
  }
  await changeList(space.id, () => followFolder(space, before, folder), whatFailed);
  await followMoved(before, folder.path);
  return true;
}

/** The server's yes is the host's matter, which takes along what agents did in the folder. */
async function followFolder(space: SpaceRecord, from: string, { path: to, type }: WorkFolder) {
  const place = { organizationId: space.organization_id, workspaceId: space.id, from, to, type };
  const answer = await norvane()?.agentEngine?.followFolder?.(place);
  if (!answer?.success) throw Object.assign(new Error(answer?.error), { code: answer?.code });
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
    // whoever was overtaken sees by what
    if (errorCodeOf(error) === "VERSION_CONFLICT") await reload(spaceId);
    throw new SentenceError(failureText(error, whatFailed()), { cause: error });
  }
  await reload(spaceId);
}

async function reload(spaceId: string) {
  const organizationId = useSpaceStore.getState().spaces.find(({ id }) => id === spaceId)?.organization_id;
  if (organizationId) await reloadSpaces(organizationId);
}
