import { openLocalFileInSpace } from "#src/opening/localFiles.ts";
import { openRemoteFolder, resolveRemoteFile } from "#src/opening/remoteFolder.ts";
import { resolveTabScopeSpaceId } from "#src/opening/tabScopes.ts";
import i18n from "#src/services/i18n.ts";
import { resolveSpaceExecutionControl } from "#src/spaces/runLocation.ts";
import { toast } from "#src/ui/toast.tsx";

/** Shows a file that an agent named, beside the conversation. Why it can't be shown is said in words. */
export async function openFile(path: string, tabScopeKey: string | null, line?: number): Promise<void> {
  if (openElsewhere(path, tabScopeKey)) return;
  const spaceId = spaceOf(tabScopeKey);
  const opened = await openLocalFileInSpace(spaceId, path, { tabScopeKey: tabScopeKey ?? undefined, line });
  if (!opened.ok) toast.warning(opened.message);
}

/**
 * Opens a file of an agent that works on another device: those of its folder show here, of others the person is told.
 * False for an agent of this device.
 */
export function openElsewhere(path: string, tabScopeKey: string | null): boolean {
  const spaceId = spaceOf(tabScopeKey);
  const { isRemoteViewer, controlDeviceName: device } = resolveSpaceExecutionControl(spaceId);
  if (!isRemoteViewer) return false;
  const file = resolveRemoteFile(spaceId, path);
  if (spaceId && tabScopeKey && file) {
    openRemoteFolder(spaceId, tabScopeKey, file);
    return true;
  }
  const where = device
    ? i18n.t("chat:card.openFile.remoteUnavailableWithDevice", { device })
    : i18n.t("chat:card.openFile.remoteUnavailableNoDevice");
  toast.info(where, { title: i18n.t("chat:card.openFile.remoteUnavailableTitle", "文件在远程设备上") });
  return true;
}

const spaceOf = (tabScopeKey: string | null) =>
  tabScopeKey ? (resolveTabScopeSpaceId(tabScopeKey) ?? null) : null;
