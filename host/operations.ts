import { join } from "node:path";
import type { HostOperations } from "#protocol/host/operations.ts";
import type { Page } from "./bridge/connectedPages.ts";
import { removeFolder } from "./core/files.ts";
import { openExternal } from "./desktop/openExternal.ts";
import { safeName } from "./files/safeName.ts";
import type { HostServices } from "./services.ts";

/** What the host answers to one page. */
export function createOperations(host: HostServices, page: Page): HostOperations {
  page.signal.addEventListener("abort", () => host.grants.setSpaceFolder(page, null));

  return {
    apiRequest: (request) => host.apiRequest(request, page.signal),
    openExternal,

    agentEngine: host.agentEngine.operations,
    auth: host.auth.operationsFor(page),
    checkpoint: host.checkpoints,
    contextMenu: {
      async setLocale(language) {
        host.language.current = language;
      },
    },
    desktop: {
      setDevicePermissions: host.agentEngine.setDevicePermissions,
      getDeviceIdentity: host.identity,
      async openWindow(kind) {
        host.windows?.open(kind === "im-detached" ? "/?mode=im-detached" : "/");
        return { success: host.windows !== undefined };
      },
    },
    diagnostics: { saveBundle: host.saveBundle },
    fileDialog: host.fileDialog,
    fileSystem: host.fileSystem,
    hostLog: { readRecent: host.log.readRecent },
    import: {
      async deleteArchivesForWorkspace({ organizationId, workspaceId }) {
        const folder = join(host.archives, safeName(organizationId), safeName(workspaceId));
        return { deleted: await removeFolder(folder) };
      },
    },
    network: {
      async recoverStack() {
        host.http.dropConnections();
        return { success: true };
      },
    },
    oss: { cancelPresignedObject: host.uploads.cancel },
    space: {
      async setActive(_spaceId, _crawlspaceId, _organizationId, workingDir) {
        host.grants.setSpaceFolder(page, workingDir);
        return { success: true };
      },
    },
    updater: { getAppVersion: async () => host.environment.BUILD_APP_VERSION },
    workspace: {
      async notifyPathsChanged({ workingDir }) {
        host.grants.setSpaceFolder(page, workingDir);
        return { success: true };
      },
    },
  };
}
