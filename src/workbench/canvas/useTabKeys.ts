/*
 * Binds keyboard shortcuts to the tabs of one scope for as long as that scope is the active place.
 * The hook draws nothing and returns nothing: one effect builds the list, hands it to
 * registerShortcuts and gives React the result as its cleanup, so a change of scope or visibility
 * swaps the whole list. The work itself is left to the functions from tabCommands, which get the
 * scope when a key is pressed.
 */
import { useEffect } from "react";
import { useTranslation } from "react-i18next";
import type { TabContext } from "#src/shell/contextRegistry.ts";
import { tabScope } from "#src/shell/useSpaceContextTabsStore.ts";
import { registerShortcuts } from "#src/ui/shortcuts.ts";
import {
  beginTab,
  canOpenFiles,
  closeTabs,
  openChosenFile,
  quickActionsIn,
  reopenTab,
  stepThroughTabs,
} from "./tabCommands.ts";

interface TabKeysOptions {
  /** The window shows the place to which the tabs belong. */
  isActive: boolean;
  /** It shows the tabs themselves. */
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
  useEffect(() => {
    if (!isActive) return undefined;
    // Built anew from the two strings: the caller's object as a dependency would run the effect
    // again on each render that makes a new one.
    const context = { spaceId, tabScopeKey };
    const closeActive = () => {
      // Read at the press and not at registration, so the effect needn't run again when tabs
      // change. With no active key and the order [a, b] this closes a, or nothing if hasHome is
      // set.
      const { activeKey, order } = tabScope(tabScopeKey);
      const tabKey = activeKey ?? (hasHome ? undefined : order[0]);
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
      ...quickActionsIn(context).map((action) => ({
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
  }, [spaceId, tabScopeKey, isActive, isInSight, hasHome, t]);
}
