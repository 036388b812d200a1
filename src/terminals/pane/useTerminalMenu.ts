/*
 * Builds the actions of one terminal pane and the menu entries that call them. One hook binds the
 * actions to a place: a pane, its session, and the root session under which the layout is kept.
 * The other turns the pane's state into entries, leaving out or disabling what doesn't fit. That
 * state only shapes the menu, so splitting and closing carry checks of their own for callers that
 * come another way.
 */
import { useTranslation } from "react-i18next";
import type { SplitSide } from "#src/shell/splits.ts";
import { copyText } from "#src/ui/copy.tsx";
import type { MenuEntry } from "#src/ui/menuEntries.tsx";
import { toast } from "#src/ui/toast.tsx";
import { mayEndPrograms } from "../guardPrograms.ts";
import {
  clearTerminal,
  focusTerminal,
  getTerminalSelection,
  scrollTerminalToBottom,
} from "../screen/terminalCache.ts";
import { closeTerminalPane, splitTerminalPane } from "../splits/terminalSplitActions.ts";
import { MAX_TERMINAL_PANES, useTerminalSplitLayoutStore } from "../splits/useTerminalSplitLayoutStore.ts";
import { pasteCopied } from "./insertFiles.ts";
import { terminalKeys } from "./terminalKeys.ts";

export interface TerminalPlace {
  /**
   * Key of the tab's split layout; it stays the same for whichever pane of the tab is meant, while
   * `sessionId` is the shell in this pane.
   */
  rootSessionId: string;
  paneId: string;
  sessionId: string;
  /** The scope of the tab. */
  spaceId: string;
}

/** What people do with a terminal, from its head, by its menu and by key. */
export function useTerminalCommands(place: TerminalPlace, openSearch: () => void) {
  const { t } = useTranslation("terminal");
  const { rootSessionId, paneId, sessionId, spaceId } = place;
  // Takes the side first and returns the handler, so both directions share one path and one answer
  // to a full tab.
  const split = (side: SplitSide) => () => {
    const newPaneId = splitTerminalPane({
      rootSessionId,
      targetPaneId: paneId,
      side,
      spaceId,
      defaultTitle: t("title", "终端"),
      inheritFromSessionId: sessionId,
    });
    // the key is there also where the buttons aren't
    if (!newPaneId)
      toast.info(t("split.maxPanesReached", "已达最大面板数 ({{max}})", { max: MAX_TERMINAL_PANES }), {
        id: "terminal-panes",
      });
  };
  return {
    // The selection is read when the command runs, not when the hook renders, so it is the current
    // one that gets copied.
    copy: () => void copyText(tidySelection(getTerminalSelection(sessionId))),
    paste: () => void pasteCopied(sessionId),
    search: openSearch,
    scrollToBottom: () => scrollTerminalToBottom(sessionId),
    clear: () => clearTerminal(sessionId),
    splitRight: split("right"),
    splitDown: split("bottom"),
    equalize: () => useTerminalSplitLayoutStore.getState().equalizeAllSizes(rootSessionId),
    toggleMaximize: () => {
      useTerminalSplitLayoutStore.getState().toggleMaximize(rootSessionId, paneId);
      // The keyboard goes to this pane's terminal once the layout has changed, both when
      // maximizing and when restoring.
      focusTerminal(sessionId);
    },
    close: async () => {
      // Asks about this pane's session alone; unless the answer is yes, the pane stays as it is.
      if (await mayEndPrograms([sessionId])) await closeTerminalPane(place);
    },
  };
}

/**
 * Follows from what the hook returns, so an action added or renamed there changes the menu's
 * parameter too.
 */
export type TerminalCommands = ReturnType<typeof useTerminalCommands>;

/** The blanks up to the edge of the screen were never printed. */
export const tidySelection = (text: string) => text.replace(/[^\S\r\n]+$/gm, "");

interface MenuState {
  paneCount: number;
  isMaximized: boolean;
  isReadOnly: boolean;
  hasSelection: boolean;
}

export function useTerminalMenu(commands: TerminalCommands, state: MenuState): MenuEntry[] {
  const { t } = useTranslation("terminal");
  const { paneCount, isMaximized, isReadOnly, hasSelection } = state;
  const keys = terminalKeys();
  const isSplit = paneCount > 1;
  // Also true above the limit, so splitting stays disabled even if a layout ever held more panes
  // than allowed.
  const isFull = paneCount >= MAX_TERMINAL_PANES;
  // A condition that fails leaves `false` in the list, while separators stay whatever is around
  // them. With one pane, not maximized, the last separator is followed by two `false`, so whoever
  // draws the entries has to cope with that.
  return [
    {
      label: t("contextMenu.copy", "复制"),
      shortcut: keys.copy,
      disabled: !hasSelection,
      onSelect: commands.copy,
    },
    !isReadOnly && {
      label: t("contextMenu.paste", "粘贴"),
      shortcut: keys.paste,
      onSelect: commands.paste,
    },
    "separator",
    { label: t("contextMenu.search", "搜索"), shortcut: keys.search, onSelect: commands.search },
    { label: t("contextMenu.scrollToBottom", "滚动到底部"), onSelect: commands.scrollToBottom },
    { label: t("contextMenu.clear", "清除终端"), shortcut: keys.clear, onSelect: commands.clear },
    "separator",
    !isMaximized && {
      label: t("contextMenu.splitRight", "向右分屏"),
      shortcut: keys.splitRight,
      disabled: isFull,
      onSelect: commands.splitRight,
    },
    !isMaximized && {
      label: t("contextMenu.splitDown", "向下分屏"),
      shortcut: keys.splitDown,
      disabled: isFull,
      onSelect: commands.splitDown,
    },
    isSplit &&
      !isMaximized && { label: t("contextMenu.equalize", "均分所有面板"), onSelect: commands.equalize },
    "separator",
    isSplit && {
      label: isMaximized ? t("contextMenu.restore", "还原") : t("contextMenu.maximize", "最大化"),
      onSelect: commands.toggleMaximize,
    },
    isSplit && {
      label: t("contextMenu.close", "关闭面板"),
      shortcut: keys.close,
      danger: true,
      onSelect: commands.close,
    },
  ];
}
