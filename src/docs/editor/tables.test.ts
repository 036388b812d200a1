/*
 * Checks the table helpers on two levels: the functions that only calculate get plain numbers and
 * a faked cell, while those that change a document run in an editor built from Markdown. The
 * editor tests go by the resulting text, node types and caret, not by the calls made.
 */
import { expect, test } from "vitest";
import { editorWith, markdownOf, placeOf, putCaret } from "./testEditor.ts";
import { measureTableColumns } from "./tables/geometry.ts";
import { describeTableInsertion, insertLine } from "./tables/insertion.ts";
import { ensureParagraphAfterTable } from "./tables/leaving.ts";

const TABLE = "| a | b |\n| --- | --- |\n| c | d |";

test.each([
  [
    "col",
    1,
    3,
    { placement: "middle", displayIndex: 2, command: "addColumnAfter", anchorRow: 0, anchorCol: 1 },
  ],
  [
    "col",
    2,
    3,
    { placement: "at-end", displayIndex: null, command: "addColumnAfter", anchorRow: 0, anchorCol: 2 },
  ],
  [
    "col",
    -1,
    3,
    { placement: "before-first", displayIndex: null, command: "addColumnBefore", anchorRow: 0, anchorCol: 0 },
  ],
  ["row", 0, 2, { placement: "middle", displayIndex: 1, command: "addRowAfter", anchorRow: 0, anchorCol: 0 }],
] as const)("a new %s after %i of %i", (kind, afterIndex, count, expected) => {
  expect(describeTableInsertion(kind, afterIndex, count)).toEqual({ kind, afterIndex, count, ...expected });
});

test.each([
  [3, 3],
  [-2, 3],
  [0, 0],
  [0.5, 3],
])("there is no place after %d of %d", (afterIndex, count) => {
  // With three lines the last index is 2, so 3 is past the end; -2 lies below -1, the one negative
  // index allowed; a count of 0 has no line to stand after, and 0.5 is no index.
  expect(describeTableInsertion("row", afterIndex, count)).toBeNull();
});

test("a new column gets what is typed next", () => {
  const editor = editorWith(TABLE);
  insertLine(editor, 0, describeTableInsertion("col", 0, 2)!);
  editor.commands.insertContent("new");
  // The lower row got an empty cell too, which shows as two separators in a row.
  expect(editor.state.doc.textBetween(0, editor.state.doc.content.size, "|")).toBe("a|new|b|c||d");
});

test("a cell over two columns gives each half of its width, and one that isn't drawn gets its share", () => {
  const wide = { getBoundingClientRect: () => new DOMRect(10, 0, 200, 20) } as HTMLElement;
  const columns = measureTableColumns(
    { width: 3 },
    { left: 10, width: 300 },
    (column) => (column === 0 ? wide : null),
    (column) => (column === 0 ? 2 : 1),
  );
  // The wide cell gives 200 / 2 = 100 to columns 0 and 1 and ends at 210; column 2 has no element,
  // so it starts there with 300 / 3 = 100.
  expect(columns).toEqual([
    { left: 10, width: 100 },
    { left: 110, width: 100 },
    { left: 210, width: 100 },
  ]);
});

test("below a table that ends the document there is room to write", () => {
  const editor = editorWith(`${TABLE}`);
  putCaret(editor, "d");
  const { from } = editor.state.selection;
  expect(ensureParagraphAfterTable(editor)).toBe(true);
  expect(editor.state.doc.lastChild!.type.name).toBe("paragraph");
  expect(editor.state.selection.from).toBe(from);
  // The paragraph from the first call is found and used again, so the count stays at 2 and just
  // the caret moves.
  ensureParagraphAfterTable(editor, false);
  expect(editor.state.doc.childCount).toBe(2);
  expect(editor.state.selection.$from.parent).toBe(editor.state.doc.lastChild);
  expect(ensureParagraphAfterTable(editor)).toBe(false);
});

test("Enter leaves a table only from an empty last line of its last row", () => {
  const editor = editorWith(`${TABLE}\n\nend`);
  const press = () =>
    editor.view.someProp("handleKeyDown", (read) =>
      read(editor.view, new KeyboardEvent("keydown", { key: "Enter" })),
    );
  editor.commands.setTextSelection(placeOf(editor, "d") + 1);
  press();
  expect(editor.state.selection.$from.node(-1).type.name).toBe("tableCell");
  // The first Enter split the paragraph behind "d", so the caret now stands in an empty last line
  // and this one leads out.
  press();
  expect(editor.state.selection.$from.depth).toBe(1);
  expect(markdownOf(editor)).toContain("end");
});
