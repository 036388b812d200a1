/*
 * Turns a gap between table lines into a command plus the cell to run it in, and carries that out.
 * `describeTableInsertion` only calculates, so a control can use it to learn whether the place
 * exists; `insertLine` puts the caret in the anchor cell, runs the command there and moves the
 * caret into the new line.
 */
import type { Editor } from "@tiptap/core";
import { TextSelection } from "@tiptap/pm/state";
import { TableMap } from "@tiptap/pm/tables";

export type TableLine = "row" | "col";

/** A place between two rows or columns, or before the first. */
export interface TableInsertionTarget {
  kind: TableLine;
  /** The line after which the new one goes; -1 before the first. */
  afterIndex: number;
  count: number;
  placement: "before-first" | "middle" | "at-end";
  /**
   * Set just for a place in the middle: the line in front of the gap, counted from 1, so
   * `afterIndex` 1 gives 2.
   */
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

/** Adds the line, in which the person then writes. */
export function insertLine(editor: Editor, tablePos: number, target: TableInsertionTarget): void {
  const { kind, afterIndex, anchorRow, anchorCol, command } = target;
  const enter = (row: number, col: number) => {
    // Read anew on each call, because the command in between changes the document; `tablePos`
    // still holds, since the change lies behind it.
    const { doc, tr } = editor.state;
    const table = doc.nodeAt(tablePos);
    if (table?.type.name !== "table") return false;
    const map = TableMap.get(table);
    const cell = tablePos + 1 + map.map[row * map.width + col]!;
    editor.view.dispatch(tr.setSelection(TextSelection.near(tr.doc.resolve(cell + 1))));
    return true;
  };
  if (!enter(anchorRow, anchorCol) || !editor.commands[command]()) return;
  // The new line stands right after `afterIndex`: -1 leads to 0, 1 leads to 2.
  enter(kind === "row" ? afterIndex + 1 : anchorRow, kind === "col" ? afterIndex + 1 : anchorCol);
  editor.view.focus();
}
