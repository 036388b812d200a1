/*
 * Builds the menu entries for the blocks that the selection touches, and none while the menu is
 * closed or no blocks are found. The blocks are read while rendering: commenting, copying and
 * deleting work on those, whereas moving and turning into another kind are given just the editor
 * when they are chosen. Table entries take the place of the kinds wherever there are some.
 */
import type { Editor } from "@tiptap/core";
import { ArrowDown, ArrowUp, CopyPlus, MessageSquarePlus, RefreshCw, Trash2 } from "lucide-react";
import { useTranslation } from "react-i18next";
import type { MenuEntry } from "#src/ui/menuEntries.tsx";
import { paneAction } from "../paneActions.ts";
import { BLOCK_KINDS } from "../selection/blockKinds.ts";
import { useTableEntries } from "../tables/tableEntries.tsx";
import { deleteBlocks, duplicateBlocks } from "./changeBlocks.ts";
import { moveSelectedBlocks, selectBlocks, selectedBlocks } from "./moveBlocks.ts";

/** What can be done with the selected blocks. They are looked at when the menu opens. */
export function useBlockEntries(
  editor: Editor,
  isOpen: boolean,
  runAfterMenu: (work: () => void) => void,
): readonly MenuEntry[] {
  const { t } = useTranslation("kivdoc");
  const tableEntries = useTableEntries(editor, isOpen);
  const blocks = isOpen ? selectedBlocks(editor.state.selection) : null;
  // This return has to stay below the hooks, which React needs in the same order at every render.
  if (!blocks) return [];
  const startComment = paneAction(editor, "startComment");
  // With a whole picture selected the parent is no textblock, so no kinds are offered.
  const isText = editor.state.selection.$from.parent.isTextblock;
  // Several kinds can be active at once; the last in the list gets the only tick.
  const current = BLOCK_KINDS.findLast(({ isActive }) => isActive(editor))?.id;
  return [
    isText &&
      tableEntries.length === 0 && {
        label: t("blockAction.turnInto", "转换为"),
        icon: <RefreshCw />,
        entries: BLOCK_KINDS.map(({ id, nameKey, icon: Icon, shortcut, command }) => ({
          label: t(nameKey),
          icon: <Icon />,
          shortcut,
          checked: id === current,
          exclusive: true,
          onSelect: () => command(editor),
        })),
      },
    ...tableEntries,
    "separator",
    startComment && {
      label: t("comments.startComment", "添加评论"),
      icon: <MessageSquarePlus />,
      shortcut: "Mod+Alt+M",
      onSelect() {
        // The comment's anchor is built from the selection, so the blocks are selected before
        // startComment runs.
        editor.view.dispatch(selectBlocks(editor.state.tr, blocks));
        runAfterMenu(startComment);
      },
    },
    {
      label: t("blockHandle.duplicate", "创建副本"),
      icon: <CopyPlus />,
      onSelect: () => duplicateBlocks(editor, blocks),
    },
    {
      label: t("blockHandle.moveUp", "上移"),
      icon: <ArrowUp />,
      shortcut: "Alt+ArrowUp",
      onSelect: () => void moveSelectedBlocks(editor, -1),
    },
    {
      label: t("blockHandle.moveDown", "下移"),
      icon: <ArrowDown />,
      shortcut: "Alt+ArrowDown",
      onSelect: () => void moveSelectedBlocks(editor, 1),
    },
    "separator",
    {
      label: t("blockHandle.delete", "删除"),
      icon: <Trash2 />,
      danger: true,
      onSelect: () => deleteBlocks(editor, blocks),
    },
  ];
}
