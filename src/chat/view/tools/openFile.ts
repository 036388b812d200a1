import { openLocalFileInSpace } from "#src/opening/localFiles.ts";
import { resolveTabScopeSpaceId } from "#src/opening/tabScopes.ts";
import i18n from "#src/services/i18n.ts";
import { resolveSpaceExecutionControl } from "#src/spaces/runLocation.ts";
import { toast } from "#src/ui/toast.tsx";

/** Shows a file that an agent named, beside the conversation. Why it can't be shown is said in words. */
export async function openFile(path: string, tabScopeKey: string | null, line?: number): Promise<void> {
  const spaceId = tabScopeKey ? (resolveTabScopeSpaceId(tabScopeKey) ?? null) : null;
  const { isRemoteViewer, controlDeviceName: device } = resolveSpaceExecutionControl(spaceId);
  if (isRemoteViewer) {
    const where = device
      ? i18n.t("chat:card.openFile.remoteUnavailableWithDevice", { device })
      : i18n.t("chat:card.openFile.remoteUnavailableNoDevice");
    toast.info(where, { title: i18n.t("chat:card.openFile.remoteUnavailableTitle", "文件在远程设备上") });
    return;
  }
  const opened = await openLocalFileInSpace(spaceId, path, { tabScopeKey: tabScopeKey ?? undefined, line });
  if (!opened.ok) toast.warning(opened.message);
}
