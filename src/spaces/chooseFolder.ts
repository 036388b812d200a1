import type { WorkFolder } from "#protocol/api/workspace.ts";
import { norvane } from "#src/bridge/host.ts";
import { accounts } from "#src/services/accountsPort.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { isSamePath } from "#src/services/paths.ts";
import { SentenceError } from "#src/services/sentenceError.ts";
import { type SpaceRecord, useSpaceStore } from "./useSpaceStore.ts";

const log = createLogger("WorkFolder");

/** Lets the person choose where a workspace works on this device; nothing when they don't. Fails with a sentence. */
export async function chooseWorkFolder(startAt?: string): Promise<WorkFolder | null> {
  const path = await pickFolder(startAt);
  if (!path) return null;
  // the home folder, whole disks and folders of the system hold too much that is nobody's work
  const found = await norvane()?.fileSystem?.pathExists?.(path);
  if (!found?.success)
    throw new SentenceError(
      i18n.t("space:create.folderTooWide", "这里不能作为工作目录，请选择其中的一个文件夹"),
    );
  return { path, type: (await isRepository(path)) ? "code" : "mixed" };
}

/** The same for a workspace that stands. No other one may work there. */
export async function chooseOtherFolder(space: SpaceRecord): Promise<WorkFolder | null> {
  const folder = await chooseWorkFolder(space.working_dir);
  const user = folder && findWorkingDirConflict(space.organization_id, folder.path, space.id);
  if (user) throw new SentenceError(textOfConflict(user));
  return folder;
}

/** Where the workspace worked on this device before it went to another one; nothing where another one works by now. */
export function folderLeftHere({ id, organization_id, left_folders }: SpaceRecord): WorkFolder | undefined {
  const folder = left_folders?.[accounts().deviceId() ?? ""];
  return folder && !findWorkingDirConflict(organization_id, folder.path, id) ? folder : undefined;
}

export const textOfConflict = ({ name }: SpaceRecord) =>
  i18n.t(
    "space:create.workingDirConflictNamed",
    "该目录已被工作空间「{{space}}」占用，请换一个目录或打开已有工作空间",
    { space: name },
  );

async function pickFolder(defaultFolder: string | undefined): Promise<string | undefined> {
  const { showOpenDialog } = norvane() ?? {};
  if (!showOpenDialog)
    throw new SentenceError(i18n.t("space:create.pickDirUnavailable", "文件夹选择器不可用，请稍后重试"));
  try {
    const [path] = await showOpenDialog({ properties: ["openDirectory"], defaultFolder });
    return path;
  } catch (error) {
    log.error("the folder dialog failed:", error);
    throw new SentenceError(i18n.t("space:create.pickDirFailed", "选择目录失败，请重试"), { cause: error });
  }
}

async function isRepository(path: string): Promise<boolean> {
  try {
    return (await norvane()?.git?.isGitRepo?.(path))?.isRepo ?? false;
  } catch (error) {
    log.warn("the folder counts as one without a repository:", error);
    return false;
  }
}

/** The workspace that already works in this folder of this device: a folder has one in each organisation. */
export function findWorkingDirConflict(
  organizationId: string,
  folder: string,
  exceptSpaceId?: string,
): SpaceRecord | undefined {
  const here = accounts().deviceId();
  return useSpaceStore
    .getState()
    .spaces.find(
      ({ id, organization_id, is_archived, device_id, working_dir }) =>
        organization_id === organizationId &&
        !is_archived &&
        id !== exceptSpaceId &&
        (!here || device_id === here) &&
        Boolean(working_dir) &&
        isSamePath(working_dir!, folder),
    );
}
