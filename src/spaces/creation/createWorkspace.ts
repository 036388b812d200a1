import i18n from "#src/services/i18n.ts";
import { useSpaceStore } from "../useSpaceStore.ts";
import { WorkspaceApiService } from "../workspaceApi.ts";
import { prepareDefaultFolder } from "./defaultFolder.ts";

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
  await WorkspaceApiService.create({
    organization_id: organizationId,
    device_installation_id: installationId,
    name,
    working_dir: folder ?? (await ownFolder(organizationId, name)),
    working_dir_type: "mixed",
  });
  await useSpaceStore.getState().loadSpaces(organizationId);
}

async function ownFolder(organizationId: string, name: string): Promise<string> {
  const folder = await prepareDefaultFolder(organizationId, name);
  if (folder?.success && folder.path) return folder.path;
  throw new Error(folder?.error || i18n.t("space:create.folderFailed", "工作目录准备失败，请稍后重试"));
}
