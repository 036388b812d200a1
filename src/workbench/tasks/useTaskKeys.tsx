import { Columns2, FolderOpen, MessageSquare } from "lucide-react";
import { useEffect } from "react";
import { useTranslation } from "react-i18next";
import { openWorkFolder, resolveRemoteFolder } from "#src/opening/remoteFolder.ts";
import { resolveWorkFolder } from "#src/opening/workFolder.ts";
import type { TaskViewMode } from "#src/shell/useSpaceViewPrefsStore.ts";
import { registerShortcuts } from "#src/ui/shortcuts.ts";
import { useTabKeys } from "../canvas/useTabKeys.tsx";
import { toggleSide } from "./viewMode.ts";

/** The keys for a conversation and what is open beside it. */
export function useTaskKeys(
  spaceId: string,
  tabScopeKey: string,
  mode: TaskViewMode,
  isTaskInSight: boolean,
): void {
  const { t } = useTranslation(["context", "sidebar"]);
  const isInSight = mode !== "chat-focus";
  useTabKeys({ spaceId, tabScopeKey }, { isActive: isTaskInSight, isInSight });
  useEffect(() => {
    if (!isTaskInSight) return undefined;
    return registerShortcuts([
      {
        id: "tabs.folder",
        label: () => t("folder.labels.openWorkspace", "打开工作空间的文件夹"),
        icon: <FolderOpen />,
        run: () => openWorkFolder({ spaceId, tabScopeKey }),
        isEnabled: () =>
          (resolveWorkFolder(spaceId, tabScopeKey) ?? resolveRemoteFolder(spaceId)) !== undefined,
      },
      {
        id: "tabs.toggle",
        keys: "Mod+J",
        ofWindow: true,
        label: () => (isInSight ? t("sidebar:viewMode.chat") : t("sidebar:viewMode.both")),
        icon: isInSight ? <MessageSquare /> : <Columns2 />,
        run: () => toggleSide(tabScopeKey, mode),
      },
    ]);
  }, [spaceId, tabScopeKey, mode, isInSight, isTaskInSight, t]);
}
