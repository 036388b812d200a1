import { useEffect } from "react";
import { useTranslation } from "react-i18next";
import { openFolderInSpace } from "#src/opening/localFiles.ts";
import { resolveWorkFolder } from "#src/opening/workFolder.ts";
import { contextRegistry } from "#src/shell/contextRegistry.ts";
import { tabScope } from "#src/shell/useSpaceContextTabsStore.ts";
import type { TaskViewMode } from "#src/shell/useSpaceViewPrefsStore.ts";
import { registerShortcuts } from "#src/ui/shortcuts.ts";
import {
  beginTab,
  canOpenFiles,
  closeTabs,
  openChosenFile,
  reopenTab,
  stepThroughTabs,
} from "../canvas/tabCommands.ts";
import { toggleSide } from "./viewMode.ts";

/** The keys for what is open beside a conversation, as people know them from browsers and editors. */
export function useTaskKeys(
  spaceId: string,
  tabScopeKey: string,
  mode: TaskViewMode,
  isTaskInSight: boolean,
): void {
  const { t } = useTranslation(["context", "sidebar"]);
  useEffect(() => {
    if (!isTaskInSight) return undefined;
    const context = { spaceId, tabScopeKey };
    const isInSight = mode !== "chat-focus";
    const closeActive = () => {
      const { activeKey, order } = tabScope(tabScopeKey);
      const tabKey = activeKey ?? order[0];
      if (tabKey) void closeTabs([tabKey], context);
    };
    return registerShortcuts([
      {
        id: "tabs.open",
        keys: "Mod+O",
        label: () => t("tab.openFile", "打开文件…"),
        run: () => void openChosenFile(context),
        isEnabled: canOpenFiles,
      },
      {
        id: "tabs.folder",
        label: () => t("folder.labels.openWorkspace", "打开工作空间的文件夹"),
        run: () => void openFolderInSpace(resolveWorkFolder(spaceId, tabScopeKey)!, context),
        isEnabled: () => resolveWorkFolder(spaceId, tabScopeKey) !== undefined,
      },
      ...contextRegistry.getQuickActions().map((action) => ({
        id: `tabs.begin.${action.type}`,
        label: () => t(action.labelKey),
        run: () => void beginTab(action, context),
        ...(action.keys && { keys: action.keys }),
      })),
      {
        id: "tabs.reopen",
        keys: "Mod+Shift+T",
        label: () => t("tab.menu.reopenClosedTab", "恢复关闭的标签"),
        run: () => reopenTab(tabScopeKey),
      },
      {
        id: "tabs.toggle",
        keys: "Mod+J",
        label: () => (isInSight ? t("sidebar:viewMode.chat") : t("sidebar:viewMode.both")),
        run: () => toggleSide(tabScopeKey, mode),
      },
      {
        id: "tabs.close",
        keys: "Mod+W",
        label: () => t("tab.menu.close", "关闭标签"),
        run: closeActive,
        isEnabled: () => isInSight,
      },
      {
        id: "tabs.next",
        keys: ["Ctrl+Tab", "Ctrl+PageDown"],
        run: () => stepThroughTabs(tabScopeKey, 1),
        isEnabled: () => isInSight,
      },
      {
        id: "tabs.previous",
        keys: ["Ctrl+Shift+Tab", "Ctrl+PageUp"],
        run: () => stepThroughTabs(tabScopeKey, -1),
        isEnabled: () => isInSight,
      },
    ]);
  }, [spaceId, tabScopeKey, mode, isTaskInSight, t]);
}
