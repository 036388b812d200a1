/*
 * Builds the entries of a tab's menu from the tab, its scope and the tab that shows. What is
 * offered or disabled is worked out from the scope at render, while the actions go to the tab
 * store or the tab commands when chosen. Two splits matter here: the one the tab itself is in, and
 * the one that shows.
 */
import { Columns2, MessageSquarePlus, RotateCw, Rows2, Undo2, X } from "lucide-react";
import { useTranslation } from "react-i18next";
import { type ContextTabItem, contextRegistry, type TabContext } from "#src/shell/contextRegistry.ts";
import { splitKeys } from "#src/shell/splits.ts";
import {
  MAX_SPLIT_TABS,
  splitOf,
  type TabScope,
  useSpaceContextTabsStore,
} from "#src/shell/useSpaceContextTabsStore.ts";
import type { MenuEntry } from "#src/ui/menuEntries.tsx";
import { keysOf } from "#src/ui/shortcuts.ts";
import { currentItem, iconOf, labelOf } from "./tabLook.tsx";
import { addTabToChat, closeTabs, reopenTab } from "./tabCommands.ts";

/**
 * Fetches the store's state at the moment of the call, so that an action chosen later doesn't work
 * on what was there at render.
 */
const tabs = () => useSpaceContextTabsStore.getState();

interface TabPlace {
  scope: TabScope;
  /** The tab that shows. */
  activeKey: string | null;
  context: TabContext;
}

/** What people do with a tab. */
export function useTabMenu(
  item: ContextTabItem | undefined,
  { scope, activeKey, context }: TabPlace,
): MenuEntry[] {
  const { t } = useTranslation("context");
  const { tabScopeKey: scopeKey } = context;
  // Stands after the hook, which has to run at every render. TabStrip opens its menu only for a
  // list that isn't empty.
  if (!item) return [];
  const { tabKey } = item;
  const handler = contextRegistry.getHandler(item.type);

  const { order } = scope;
  const ownSplit = splitOf(scope, tabKey);
  const shown = activeKey === null ? undefined : splitOf(scope, activeKey);
  const isBesideActive = shown !== undefined && splitKeys(shown).includes(tabKey);
  // Counts the split that shows, since that is the one to grow. With no split there, a new one can
  // be made.
  const hasRoom = !shown || splitKeys(shown).length < MAX_SPLIT_TABS;
  // Returns the handler for a side. The tab becomes the active one only if the store did split.
  const showBeside = (side: "right" | "bottom") => () => {
    const { splitTab, setActiveKey } = tabs();
    if (activeKey && splitTab(scopeKey, activeKey, tabKey, side)) setActiveKey(scopeKey, tabKey);
  };
  // Leaves out the tab and those already beside it: with order a, b, c, d and a split of a and b,
  // the menu of a offers c and d.
  const others = order.filter((key) => key !== tabKey && !(ownSplit && splitKeys(ownSplit).includes(key)));
  const splitWith = (key: string): MenuEntry => {
    const other = scope.items[key];
    return (
      other && {
        label: labelOf(currentItem(other, context)),
        icon: iconOf(other),
        onSelect: () => tabs().splitTab(scopeKey, tabKey, key, "right"),
      }
    );
  };
  // False for the active tab, for one that already shows beside it, and when no tab is active:
  // there is then nothing to stand beside.
  const canSplit = activeKey !== null && activeKey !== tabKey && !isBesideActive;

  // The place divides the order for closing to the left and right: for b in a, b, c it is 1, so
  // left closes a and right closes c.
  const at = order.indexOf(tabKey);
  const close = (keys: readonly string[]) => () => void closeTabs(keys, context);
  return [
    handler?.attachToChat && {
      label: t("tab.menu.addToChat", "添加到对话"),
      icon: <MessageSquarePlus />,
      onSelect: () => addTabToChat(item, context),
    },
    canSplit && {
      label: t("tab.menu.showRight", "在右侧并排显示"),
      icon: <Columns2 />,
      disabled: !hasRoom,
      onSelect: showBeside("right"),
    },
    canSplit && {
      label: t("tab.menu.showBelow", "在下方并排显示"),
      icon: <Rows2 />,
      disabled: !hasRoom,
      onSelect: showBeside("bottom"),
    },
    tabKey === activeKey &&
      others.length > 0 && {
        label: t("tab.menu.splitRight", "向右分屏"),
        icon: <Columns2 />,
        disabled: !hasRoom,
        entries: others.map(splitWith),
      },
    ownSplit && {
      label: t("tab.menu.leaveSplit", "移出分屏"),
      icon: <Columns2 />,
      onSelect: () => tabs().leaveSplit(scopeKey, tabKey),
    },
    handler?.onRefresh && {
      label: t("tab.menu.refresh", "刷新标签"),
      icon: <RotateCw />,
      onSelect: () => handler.onRefresh?.(item),
    },
    "separator",
    {
      label: t("tab.menu.reopenClosedTab", "恢复关闭的标签"),
      icon: <Undo2 />,
      shortcut: keysOf("tabs.reopen"),
      disabled: scope.closed.length === 0,
      onSelect: () => reopenTab(scopeKey),
    },
    {
      label: t("tab.menu.close", "关闭标签"),
      icon: <X />,
      shortcut: tabKey === activeKey ? keysOf("tabs.close") : undefined,
      onSelect: close([tabKey]),
    },
    ownSplit && {
      label: t("tab.menu.closeGroup", "关闭此分屏"),
      onSelect: close(splitKeys(ownSplit)),
    },
    {
      label: t("tab.menu.closeOthers", "关闭其他标签"),
      disabled: order.length < 2,
      onSelect: close(order.filter((key) => key !== tabKey)),
    },
    {
      label: t("tab.menu.closeLeft", "关闭左侧标签"),
      disabled: at < 1,
      onSelect: close(order.slice(0, at)),
    },
    {
      label: t("tab.menu.closeRight", "关闭右侧标签"),
      disabled: at === order.length - 1,
      onSelect: close(order.slice(at + 1)),
    },
  ];
}
