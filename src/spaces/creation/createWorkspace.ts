import { failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { useSpaceStore } from "../useSpaceStore.ts";
import { WorkspaceApiService } from "../workspaceApi.ts";
import { prepareDefaultFolder } from "./defaultFolder.ts";

const log = createLogger("Space");

interface NewWorkspace {
  organizationId: string;
  /** The installation of the device on which it works. */
  installationId: string;
  name: string;
  /** On that device; without one the workspace gets a folder of its own on this device. */
  folder: string | undefined;
}

/** Creates a workspace and brings it into the list. Fails with a sentence for the user. */
export async function createWorkspace({ organizationId, installationId, name, folder }: NewWorkspace) {
  const workingDir = folder ?? (await ownFolder(organizationId, name));
  try {
    await WorkspaceApiService.create({
      organization_id: organizationId,
      device_installation_id: installationId,
      name,
      working_dir: workingDir,
      working_dir_type: "mixed",
    });
  } catch (error) {
    const whatFailed = i18n.t("space:create.failed", "工作空间创建失败，请稍后重试");
    throw new Error(failureText(error, whatFailed), { cause: error });
  }
  await useSpaceStore.getState().loadSpaces(organizationId);
}

async function ownFolder(organizationId: string, name: string): Promise<string> {
  const folder = await prepareDefaultFolder(organizationId, name);
  if (folder?.success && folder.path) return folder.path;
  log.error("no folder for the workspace:", folder?.error);
  throw new Error(i18n.t("space:create.folderFailed", "工作目录准备失败，请稍后重试"));
}
