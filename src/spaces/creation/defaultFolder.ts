import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { norvane } from "#src/bridge/host.ts";
import { failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { SentenceError } from "#src/services/sentenceError.ts";
import { findWorkingDirConflict } from "../chooseFolder.ts";

const log = createLogger("Space");

/** The folder that the host keeps on this device for a space of the organisation; made when it is missing. */
export async function prepareDefaultFolder(organizationId: string, spaceName: string) {
  const { selectedOrganization, organizations } = useOrganizationStore.getState();
  const organization = [...organizations, selectedOrganization].find((known) => known?.id === organizationId);
  return norvane()?.fileSystem?.ensureDefaultAgentDir?.({
    organizationName: organization?.name ?? "",
    spaceName,
    organizationId,
  });
}

/**
 * A folder by the space's name in which no other workspace works, though it may be called the same, and none has left
 * anything. Fails with a sentence for the user.
 */
export async function makeOwnFolder(organizationId: string, spaceName: string): Promise<string> {
  for (let count = 1; ; count++) {
    const folder = await makeDefaultFolder(organizationId, count === 1 ? spaceName : `${spaceName} ${count}`);
    if (findWorkingDirConflict(organizationId, folder)) continue;
    const found = await norvane()?.fileSystem?.pathExists?.(folder);
    if (found?.isEmpty !== false) return folder;
  }
}

async function makeDefaultFolder(organizationId: string, spaceName: string): Promise<string> {
  const folder = await prepareDefaultFolder(organizationId, spaceName);
  if (folder?.success && folder.path) return folder.path;
  log.error("no folder for the workspace:", folder?.error);
  throw new SentenceError(
    failureText(folder, i18n.t("space:create.folderFailed", "工作目录准备失败，请稍后重试")),
  );
}
