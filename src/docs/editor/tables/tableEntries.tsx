/*
 * Builds the menu entries for the table around the caret. Which entries there are is decided from
 * the selection while rendering; what an entry does is worked out when it is chosen, on the
 * selection of that moment. A closed menu or a caret outside tables gives an empty list.
 */
import type { Editor } from "@tiptap/core";
import { CellSelection } from "@tiptap/pm/tables";
import {
  ArrowDownToLine,
  ArrowLeftToLine,
  ArrowRightToLine,
  ArrowUpToLine,
  PanelTop,
  TableCellsMerge,
  TableCellsSplit,
  TableColumnsSplit,
  TableRowsSplit,
} from "lucide-react";
import { useTranslation } from "react-i18next";
import type { MenuEntry } from "#src/ui/menuEntries.tsx";
import { tableAround } from "./leaving.ts";

/** What can be done with the table around the caret; none elsewhere. */
export function useTableEntries(editor: Editor, isOpen: boolean): readonly MenuEntry[] {
  const { t } = useTranslation("kivdoc");
  if (!isOpen || !tableAround(editor.state.selection.$from)) return [];
  // A function, so that each choice starts a fresh chain on the current state; `focus` comes first
  // because the menu may have taken the focus.
  const chain = () => editor.chain().focus();
  // Tries commands without changing the document.
  const can = editor.can();
  const headerRow = {
    label: t("tableChrome.headerRow", "标题行"),
    icon: <PanelTop />,
    onSelect: () => chain().toggleHeaderRow().run(),
  };
  const { selection } = editor.state;
  // no single row or column is meant
  if (selection instanceof CellSelection && selection.isRowSelection() && selection.isColSelection())
    return [headerRow];
  // Merging needs several selected cells and splitting a merged one. Where `can` refuses, `false`
  // stands in the list in place of the entry, so a reader of the list has to skip it.
  return [
    {
      label: t("tableChrome.rowAbove", "在上方插入行"),
      icon: <ArrowUpToLine />,
      onSelect: () => chain().addRowBefore().run(),
    },
    {
      label: t("tableChrome.rowBelow", "在下方插入行"),
      icon: <ArrowDownToLine />,
      onSelect: () => chain().addRowAfter().run(),
    },
    {
      label: t("tableChrome.columnLeft", "在左侧插入列"),
      icon: <ArrowLeftToLine />,
      onSelect: () => chain().addColumnBefore().run(),
    },
    {
      label: t("tableChrome.columnRight", "在右侧插入列"),
      icon: <ArrowRightToLine />,
      onSelect: () => chain().addColumnAfter().run(),
    },
    "separator",
    headerRow,
    can.mergeCells() && {
      label: t("tableChrome.merge", "合并单元格"),
      icon: <TableCellsMerge />,
      onSelect: () => chain().mergeCells().run(),
    },
    can.splitCell() && {
      label: t("tableChrome.split", "拆分单元格"),
      icon: <TableCellsSplit />,
      onSelect: () => chain().splitCell().run(),
    },
    "separator",
    {
      label: t("tableChrome.deleteRow", "删除此行"),
      icon: <TableRowsSplit />,
      onSelect: () => chain().deleteRow().run(),
    },
    {
      label: t("tableChrome.deleteColumn", "删除此列"),
      icon: <TableColumnsSplit />,
      onSelect: () => chain().deleteColumn().run(),
    },
  ];
}
