import type { WorkspaceRecord } from "#protocol/api/workspace.ts";
import { failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { reloadSpaces } from "./useSpaceStore.ts";
import { WorkspaceApiService } from "./workspaceApi.ts";
import type { WorkFolder } from "./chooseFolder.ts";
import { prepareDefaultFolder } from "./creation/defaultFolder.ts";

const log = createLogger("Space");

interface NewWorkspace {
  organizationId: string;
  /** The installation of the device on which it works. */
  installationId: string;
  name: string;
  /** On that device; without one the workspace gets a folder of its own on this device. */
  folder: WorkFolder | undefined;
}

/** Creates a workspace, brings it into the list and answers its id. Fails with a sentence for the user. */
export async function createWorkspace({
  organizationId,
  installationId,
  name,
  folder,
}: NewWorkspace): Promise<string> {
  const { path, type } = folder ?? (await ownFolder(organizationId, name));
  let workspace: WorkspaceRecord;
  try {
    workspace = await WorkspaceApiService.create({
      organization_id: organizationId,
      device_installation_id: installationId,
      name,
      working_dir: path,
      working_dir_type: type,
    });
  } catch (error) {
    const whatFailed = i18n.t("space:create.failed", "工作空间创建失败，请稍后重试");
    throw new Error(failureText(error, whatFailed), { cause: error });
  }
  await reloadSpaces(organizationId);
  return workspace.id;
}

async function ownFolder(organizationId: string, name: string): Promise<WorkFolder> {
  const folder = await prepareDefaultFolder(organizationId, name);
  if (folder?.success && folder.path) return { path: folder.path, type: "mixed" };
  log.error("no folder for the workspace:", folder?.error);
  throw new Error(failureText(folder, i18n.t("space:create.folderFailed", "工作目录准备失败，请稍后重试")));
}
