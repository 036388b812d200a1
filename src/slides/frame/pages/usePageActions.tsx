/*
 * Gathers what can be done with a page of the row and offers it in two forms: entriesFor builds
 * the menu for an index, and runKey carries out a key pressed on it. Both lead to the same
 * functions, which change the deck through editInStep. The pages are read from the store at the
 * moment of use and not subscribed to, so an action meets the deck as it is then. Without canEdit
 * no key means anything, and only copying is left in the menu.
 */
import {
  ClipboardPaste,
  Copy,
  CopyPlus,
  Eye,
  EyeOff,
  NotebookText,
  Plus,
  Scissors,
  Trash2,
} from "lucide-react";
import type { KeyboardEvent } from "react";
import { useTranslation } from "react-i18next";
import { matchesKeys } from "#src/ui/keys.tsx";
import type { MenuEntry } from "#src/ui/menuEntries.tsx";
import { canvasToolsOf } from "../../canvas/canvasTools.ts";
import { copyShownPage } from "../../canvas/clipboard/useSlidePaste.ts";
import { useSlidePageClipboard } from "../../store/clipboard.ts";
import { editInStep } from "../../store/editInStep.ts";
import { useDeck } from "../../store/deckScope.tsx";
import { hasContent } from "./hasContent.ts";

interface PageActionsOptions {
  canEdit: boolean;
  /**
   * Takes an index, since the notes open at once; askToDelete takes an id, because pages may move
   * before the person has answered.
   */
  openNotes: (index: number) => void;
  /** Asks whether to delete a page. Answers nothing: the person may think twice. */
  askToDelete: (pageId: string) => void;
}

/** What can be done with a page of the row, by its menu and by keys. */
export function usePageActions({ canEdit, openNotes, askToDelete }: PageActionsOptions) {
  const { t } = useTranslation("kivslide");
  const deck = useDeck();
  // Subscribed to, unlike the pages, so that the entry for pasting becomes available once a page
  // has been copied.
  const copied = useSlidePageClipboard(({ page }) => page !== null);
  // Gives an empty list while no deck is loaded, so that lookups by index find undefined and the
  // length checks count 0.
  const pages = () => deck.store.getState().presentation?.pages ?? [];

  const duplicate = (index: number) => editInStep(deck, ({ duplicatePage }) => duplicatePage(index));
  const addAfter = (index: number) => editInStep(deck, ({ addPage }) => addPage(index));
  const paste = (index: number) => {
    if (copied) editInStep(deck, ({ pastePageAfter }) => pastePageAfter(index));
  };
  const remove = (index: number) => {
    const page = pages()[index];
    // The last page can't be deleted. The menu disables its entry by the same count, but the keys
    // come here directly, so the check is needed here too.
    if (!page || pages().length < 2) return;
    // Only a page with content is worth a question; an empty one goes at once.
    if (hasContent(page)) askToDelete(page.id);
    else editInStep(deck, ({ deletePage }) => deletePage(index));
  };

  const show = (index: number, isShown: boolean) =>
    editInStep(deck, ({ setPageShown }) => setPageShown(index, isShown));

  // copying and pasting are the clipboard's own events: only so it is sure what was copied last
  const keys: Record<string, (index: number) => void> = canEdit
    ? { "Mod+D": duplicate, Delete: remove, Backspace: remove }
    : {};
  return {
    addAfter,
    /** Does what a key means in the list of pages; true when it meant something. */
    runKey({ nativeEvent }: KeyboardEvent, index: number): boolean {
      // At most one action runs for a key: the first combination that matches.
      const found = Object.keys(keys).find((combination) => matchesKeys(nativeEvent, combination));
      if (found) keys[found]!(index);
      // Says that the key is known, not that something changed. Delete on a deck's only page gives
      // true although the page stays.
      return found !== undefined;
    },
    // Call it when the menu opens: whether a page is skipped and how many there are is read while
    // the list is built. Where editing isn't allowed, the entries concerned are false in place of
    // an object.
    entriesFor: (index: number): MenuEntry[] => [
      canEdit && {
        label: t("page.context.addAfter", "在后方添加页"),
        icon: <Plus size={16} />,
        onSelect: () => addAfter(index),
      },
      canEdit && {
        label: t("page.context.duplicateCurrent", "复制当前页"),
        icon: <CopyPlus size={16} />,
        shortcut: "Mod+D",
        onSelect: () => duplicate(index),
      },
      canEdit && {
        label: t("page.context.addRemark", "添加备注"),
        icon: <NotebookText size={16} />,
        onSelect: () => openNotes(index),
      },
      canEdit &&
        (pages()[index]?.slideType === "hidden"
          ? {
              label: t("page.context.show", "放映时显示此页"),
              icon: <Eye size={16} />,
              onSelect: () => show(index, true),
            }
          : {
              label: t("page.context.skip", "放映时跳过此页"),
              icon: <EyeOff size={16} />,
              onSelect: () => show(index, false),
            }),
      "separator",
      {
        label: t("page.context.copyToClipboard", "复制到剪贴板"),
        icon: <Copy size={16} />,
        shortcut: "Mod+C",
        onSelect: () => copyShownPage(canvasToolsOf(deck), "copy"),
      },
      canEdit && {
        label: t("page.context.cut", "剪切此页"),
        icon: <Scissors size={16} />,
        shortcut: "Mod+X",
        disabled: pages().length < 2,
        onSelect: () => copyShownPage(canvasToolsOf(deck), "cut"),
      },
      canEdit && {
        label: t("page.context.pasteAfter", "粘贴到此页后"),
        icon: <ClipboardPaste size={16} />,
        shortcut: "Mod+V",
        disabled: !copied,
        onSelect: () => paste(index),
      },
      "separator",
      canEdit && {
        label: t("page.context.delete", "删除此页"),
        icon: <Trash2 size={16} />,
        shortcut: "Delete",
        danger: true,
        disabled: pages().length < 2,
        onSelect: () => remove(index),
      },
    ],
  };
}
