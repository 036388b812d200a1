/*
 * Offers the tab commands of one scope as shortcuts, most of them with a label and an icon, while
 * that scope is the active place. Rendering works out which quick actions belong to enabled apps,
 * and an effect then builds the list and registers it, with the result of registerShortcuts as its
 * cleanup. What can change between two presses, such as the active tab or the number of tabs, is
 * looked up inside run and isEnabled, so it doesn't cause a new registration.
 */
import { ArrowLeft, ArrowRight, FileText, RotateCw, Undo2, X } from "lucide-react";
import { useEffect } from "react";
import { useTranslation } from "react-i18next";
import { useIsAppEnabled } from "#src/resources/appSettings.ts";
import type { TabContext } from "#src/shell/contextRegistry.ts";
import { tabScope } from "#src/shell/useSpaceContextTabsStore.ts";
import { registerShortcuts, type Shortcut } from "#src/ui/shortcuts.ts";
import {
  activeTab,
  beginTab,
  canOpenFiles,
  canRefresh,
  closeTabs,
  goToTab,
  moveActiveTab,
  openChosenFile,
  quickActionsIn,
  refreshTab,
  reopenTab,
  stepThroughTabs,
} from "./tabCommands.ts";

interface TabKeysOptions {
  /** Whether the window shows the place to which the tabs belong. */
  isActive: boolean;
  /** Whether the window shows the tabs themselves. */
  isInSight: boolean;
  /** Where no tab is active, something else is in sight. */
  hasHome?: boolean;
}

/** The keys for what is open, as people know them from browsers and editors. */
export function useTabKeys(
  { spaceId, tabScopeKey }: TabContext,
  { isActive, isInSight, hasHome = false }: TabKeysOptions,
): void {
  const { t } = useTranslation("context");
  const isAppEnabled = useIsAppEnabled(spaceId);
  const actions = quickActionsIn({ spaceId, tabScopeKey });
  // The enabled types as one string, such as "doc sheet", because effects compare dependencies by
  // identity: a new array would register everything again on every render, while an equal string
  // changes nothing. A type must not contain a space, or the split in the effect would take it
  // apart.
  const offered = actions.flatMap(({ type, appId }) => (isAppEnabled(appId) ? type : [])).join(" ");
  useEffect(() => {
    if (!isActive) return undefined;
    const context = { spaceId, tabScopeKey };
    // The actions are fetched again here so that the effect depends only on the string. With
    // nothing offered the split yields one empty word, which matches no named type.
    const beginnings = quickActionsIn(context).filter(({ type }) => offered.split(" ").includes(type));
    const closeActive = () => {
      // The same lookup serves closing and refreshing, so both mean the same tab where none is
      // marked active.
      const tab = activeTab(tabScopeKey, hasHome);
      if (tab) void closeTabs([tab.tabKey], context);
    };
    const shortcuts: Shortcut[] = [
      {
        id: "tabs.open",
        keys: "Mod+O",
        label: () => t("tab.openFile", "打开文件…"),
        icon: <FileText />,
        run: () => void openChosenFile(context),
        isEnabled: canOpenFiles,
      },
      ...beginnings.map((action) => ({
        id: `tabs.begin.${action.type}`,
        label: () => t(action.labelKey),
        icon: action.icon,
        run: () => void beginTab(action, context),
        ...(action.keys && { keys: action.keys }),
      })),
      {
        id: "tabs.reopen",
        keys: "Mod+Shift+T",
        label: () => t("tab.menu.reopenClosedTab", "恢复关闭的标签"),
        icon: <Undo2 />,
        run: () => reopenTab(tabScopeKey),
      },
      {
        id: "tabs.close",
        keys: "Mod+W",
        label: () => t("tab.menu.close", "关闭标签"),
        icon: <X />,
        run: closeActive,
        isEnabled: () => isInSight,
      },
      {
        id: "tabs.moveLeft",
        keys: "Ctrl+Shift+PageUp",
        label: () => t("tab.menu.moveLeft", "标签左移"),
        icon: <ArrowLeft />,
        run: () => moveActiveTab(tabScopeKey, -1, hasHome),
        // The order is read when the question is asked: a single tab has nowhere to go, and a
        // second one makes the key work without a new registration.
        isEnabled: () => isInSight && tabScope(tabScopeKey).order.length > 1,
      },
      {
        id: "tabs.moveRight",
        keys: "Ctrl+Shift+PageDown",
        label: () => t("tab.menu.moveRight", "标签右移"),
        icon: <ArrowRight />,
        run: () => moveActiveTab(tabScopeKey, 1, hasHome),
        isEnabled: () => isInSight && tabScope(tabScopeKey).order.length > 1,
      },
      {
        id: "tabs.next",
        keys: ["Ctrl+Tab", "Ctrl+PageDown"],
        run: () => stepThroughTabs(tabScopeKey, 1, hasHome),
        isEnabled: () => isInSight,
      },
      ...Array.from({ length: 9 }, (_, index) => ({
        id: `tabs.at.${index + 1}`,
        keys: `Mod+${index + 1}`,
        // The keys count from 1 and the places from 0: Mod+1 asks for index 0, Mod+9 for index 8.
        run: () => goToTab(tabScopeKey, index, hasHome),
        isEnabled: () => isInSight,
      })),
      {
        id: "tabs.refresh",
        keys: ["Mod+R", "F5"],
        label: () => t("tab.menu.refresh", "刷新标签"),
        icon: <RotateCw />,
        run: () => refreshTab(activeTab(tabScopeKey, hasHome)),
        isEnabled: () => isInSight && canRefresh(activeTab(tabScopeKey, hasHome)),
      },
      {
        id: "tabs.previous",
        keys: ["Ctrl+Shift+Tab", "Ctrl+PageUp"],
        run: () => stepThroughTabs(tabScopeKey, -1, hasHome),
        isEnabled: () => isInSight,
      },
    ];
    // Set in one place for the whole list, so that an entry added above can't lack it.
    return registerShortcuts(shortcuts.map((shortcut) => ({ ...shortcut, ofWindow: true })));
  }, [spaceId, tabScopeKey, offered, isActive, isInSight, hasHome, t]);
}
