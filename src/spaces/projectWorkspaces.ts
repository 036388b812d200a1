import {
  type CreateProjectRequest,
  PROJECT,
  type ProjectRecord,
  type ProjectWorkspaceRequest,
} from "#protocol/api/project.ts";
import { useDeviceStore } from "#src/accounts/deviceStore.ts";
import { apiService } from "#src/services/api.ts";
import { inWords } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { SentenceError } from "#src/services/sentenceError.ts";
import { makeOwnFolder } from "./creation/defaultFolder.ts";
import { reloadSpaces, useSpaceStore, workplaceOf } from "./useSpaceStore.ts";

/** A project has no folder: each member works for it in a workspace of their own, on one of their devices. */

/** Makes a project and its maker's workspace for it, on this device; answers its id. Fails with a sentence. */
export async function createProjectWithWorkspace({
  organization_id,
  name,
  description,
}: Omit<CreateProjectRequest, "workspace">): Promise<string> {
  const workspace = await prepareWorkspace(organization_id, name);
  const { project } = await inWords(
    apiService.call(PROJECT.CREATE, {
      body: { organization_id, name, workspace, ...(description && { description }) },
    }),
    i18n.t("project:createProjectDialog.createFailed", "Project 创建失败"),
  );
  await reloadSpaces(organization_id);
  return project.id;
}

/** Makes sure that the person has a workspace for the project. Fails with a sentence. */
export async function ensureProjectWorkspace({
  id,
  organization_id,
  name,
}: Pick<ProjectRecord, "id" | "organization_id" | "name">): Promise<void> {
  if (workplaceOf(useSpaceStore.getState().spaces, id)) return;
  const workspace = await prepareWorkspace(organization_id, name);
  await inWords(
    apiService.call(PROJECT.ENSURE_WORKSPACE(id), { body: workspace }),
    i18n.t("project:execution.failed", "执行位置准备失败"),
  );
  await reloadSpaces(organization_id);
}

interface Invitation {
  id: string;
  organization_id: string;
  project_name: string;
}

/** Joins a project, with a workspace for it on this device. Fails with a sentence. */
export async function acceptProjectInvitation({
  id,
  organization_id,
  project_name,
}: Invitation): Promise<void> {
  const workspace = await prepareWorkspace(organization_id, project_name);
  await inWords(
    apiService.call(PROJECT.RESPOND(id), { body: { accept: true, workspace } }),
    i18n.t("project:invitations.failed", "加入失败，请稍后重试"),
  );
  await reloadSpaces(organization_id);
}

/** Makes the person's workspace for a project, in a folder of its own on this device. */
export async function prepareWorkspace(
  organizationId: string,
  name: string,
): Promise<ProjectWorkspaceRequest> {
  const device = useDeviceStore.getState().currentDevice;
  if (!device) throw new SentenceError(i18n.t("space:create.folderFailed"));
  return { device_id: device.id, working_dir: await makeOwnFolder(organizationId, name) };
}
