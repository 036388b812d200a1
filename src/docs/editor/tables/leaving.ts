import { type Editor, Extension, findParentNodeClosestToPos } from "@tiptap/core";
import type { Node, ResolvedPos } from "@tiptap/pm/model";
import { type Selection, TextSelection, type Transaction } from "@tiptap/pm/state";
import { TableMap } from "@tiptap/pm/tables";

/** At a table's lower end the keyboard finds a way out, also where the document ends there. */
export const leavesTables = Extension.create({
  name: "leavesTables",
  // before the keys that move within a table
  priority: 1_500,
  addKeyboardShortcuts() {
    const { editor } = this;
    return {
      ArrowDown: () => isAtLowerEnd(editor) && leave(editor),
      Enter: () => isInEmptyLastLine(editor.state.selection) && leave(editor),
    };
  },
});

export const tableAround = ($place: ResolvedPos) =>
  findParentNodeClosestToPos($place, (node) => node.type.name === "table");

/**
 * Makes a paragraph behind a table; false outside tables. The selection stays where it is unless `keepSelection` is
 * false.
 */
export function ensureParagraphAfterTable({ state, view }: Editor, keepSelection = true): boolean {
  const table = tableAround(state.selection.$from);
  if (!table) return false;
  const { tr } = state;
  const after = addParagraphAfter(tr, table.pos + table.node.nodeSize);
  if (!keepSelection) tr.setSelection(TextSelection.create(tr.doc, after + 1));
  if (tr.docChanged || tr.selectionSet) view.dispatch(tr);
  return true;
}

function addParagraphAfter(tr: Transaction, after: number): number {
  if (tr.doc.nodeAt(after)?.type.name !== "paragraph")
    tr.insert(after, tr.doc.type.schema.nodes.paragraph!.create());
  return after;
}

function leave(editor: Editor): boolean {
  const isOut = ensureParagraphAfterTable(editor, false);
  if (isOut) editor.commands.scrollIntoView();
  return isOut;
}

interface CellPlace {
  cell: Node;
  depth: number;
  isInLastRow: boolean;
}

function cellAround($place: ResolvedPos): CellPlace | null {
  const table = tableAround($place);
  if (!table || $place.depth < table.depth + 3) return null;
  const depth = table.depth + 2;
  const map = TableMap.get(table.node);
  const { bottom } = map.findCell($place.before(depth) - table.start);
  return { cell: $place.node(depth), depth, isInLastRow: bottom === map.height };
}

/** Whether the caret is on the last line of its cell, below which there is nothing but the end of the table. */
function isAtLowerEnd({ state: { selection }, view }: Editor): boolean {
  const { $from } = selection;
  const place = selection instanceof TextSelection ? cellAround($from) : null;
  if (!place?.isInLastRow) return false;
  const isInLastBlock = $from.after(place.depth + 1) === $from.end(place.depth);
  return isInLastBlock && view.endOfTextblock("down");
}

function isInEmptyLastLine({ $from, empty }: Selection): boolean {
  const place = empty ? cellAround($from) : null;
  return (
    place !== null &&
    place.isInLastRow &&
    $from.depth === place.depth + 1 &&
    $from.parent.type.name === "paragraph" &&
    $from.parent.content.size === 0 &&
    $from.index(place.depth) === place.cell.childCount - 1
  );
}
