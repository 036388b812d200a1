import type { WorkFolder } from "#protocol/api/workspace.ts";
import { inWords } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { reloadSpaces } from "./useSpaceStore.ts";
import { WorkspaceApiService } from "./workspaceApi.ts";
import { makeOwnFolder } from "./creation/defaultFolder.ts";

interface NewWorkspace {
  organizationId: string;
  /** The installation of the device on which the workspace works. */
  installationId: string;
  name: string;
  /** The folder on that device; without one the workspace gets one of its own on this device. */
  folder: WorkFolder | undefined;
}

/** Creates a workspace, brings it into the list and answers its id. Fails with a sentence for the user. */
export async function createSpace({
  organizationId,
  installationId,
  name,
  folder,
}: NewWorkspace): Promise<string> {
  const { path, type } = folder ?? {
    path: await makeOwnFolder(organizationId, name),
    type: "mixed",
  };
  const workspace = await inWords(
    WorkspaceApiService.create({
      organization_id: organizationId,
      device_installation_id: installationId,
      name,
      working_dir: path,
      working_dir_type: type,
    }),
    i18n.t("space:create.failed", "工作空间创建失败，请稍后重试"),
  );
  await reloadSpaces(organizationId);
  return workspace.id;
}
