import type { Editor } from "@tiptap/core";
import { TextSelection } from "@tiptap/pm/state";
import { TableMap } from "@tiptap/pm/tables";

export type TableLine = "row" | "col";

/** A place between two rows or columns, or before the first. */
export interface TableInsertionTarget {
  kind: TableLine;
  /** -1 before the first. */
  afterIndex: number;
  count: number;
  placement: "before-first" | "middle" | "at-end";
  displayIndex: number | null;
  command: "addRowBefore" | "addRowAfter" | "addColumnBefore" | "addColumnAfter";
  /** The cell in which the command runs. */
  anchorRow: number;
  anchorCol: number;
}

export function describeTableInsertion(
  kind: TableLine,
  afterIndex: number,
  count: number,
): TableInsertionTarget | null {
  if (![afterIndex, count].every(Number.isInteger) || afterIndex < -1 || afterIndex >= count) return null;
  const isFirst = afterIndex < 0;
  const placement = isFirst ? "before-first" : afterIndex === count - 1 ? "at-end" : "middle";
  const anchor = Math.max(afterIndex, 0);
  return {
    kind,
    afterIndex,
    count,
    placement,
    displayIndex: placement === "middle" ? afterIndex + 1 : null,
    command: `add${kind === "row" ? "Row" : "Column"}${isFirst ? "Before" : "After"}`,
    anchorRow: kind === "row" ? anchor : 0,
    anchorCol: kind === "col" ? anchor : 0,
  };
}

export function insertLine(editor: Editor, tablePos: number, target: TableInsertionTarget): void {
  const table = editor.state.doc.nodeAt(tablePos);
  if (table?.type.name !== "table") return;
  const map = TableMap.get(table);
  const cell = tablePos + 1 + map.map[target.anchorRow * map.width + target.anchorCol]!;
  editor
    .chain()
    .focus(undefined, { scrollIntoView: false })
    .command(({ tr }) => {
      tr.setSelection(TextSelection.near(tr.doc.resolve(cell + 1)));
      return true;
    })
    [target.command]()
    .run();
}
