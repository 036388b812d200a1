/*
 * Checks that an edit, a selection, a drag and a column resize stay with their records and columns
 * when rows or columns change places. A real GridCore and CellEditing run over rows that are just
 * a list of ids, joined by one textarea, while mocks catch the written values. Typing goes through
 * the textarea into an edit session; a save then looks the record up again by its id and ends in
 * one of the two mocks.
 */
import { expect, test, vi } from "vitest";
import type { GridProps } from "../engine/types.ts";
import { GridCore } from "./core.ts";
import { CellEditing } from "./editing.ts";
import { GridSelection } from "./selection.ts";

function openGrid(ids: string[], more: Partial<GridProps> = {}) {
  const onCellDataChange = vi.fn();
  const onHiddenCellChange = vi.fn();
  const rowsOf = (order: string[]): GridProps["rows"] => ({
    count: order.length,
    idAt: (row) => order[row],
    // The absent id must give undefined: the editor takes only that for a record that is gone, and
    // would write to row -1 if it got the plain indexOf result.
    indexOf: (id) => (order.includes(id) ? order.indexOf(id) : undefined),
    want: () => undefined,
  });
  const props = {
    rows: rowsOf(ids),
    columns: [{ id: "name", name: "Name", width: 150, icon: "text" }],
    groupPoints: null,
    rowHeight: 32,
    freezeColumnCount: 0,
    isRowAppendEnable: true,
    columnStatistics: null,
    getCellContent: () => ({ type: "Text", data: "before", displayData: "before" }),
    onCellDataChange,
    onHiddenCellChange,
    ...more,
  } as unknown as GridProps;
  const nothing = () => undefined;
  const textarea = document.createElement("textarea");
  const core: GridCore = new GridCore(props, {
    kinds: {
      pointerHandling: nothing,
      measure: (_, room) => ({ ...room, totalHeight: room.height }),
    },
    paint: nothing,
    place: () => ({ left: 0, top: 0 }),
    scrollTo: nothing,
    // Moving to another cell ends the edit with a save. The constant is declared further down
    // because the editor needs the core first, so this may run only once both exist.
    onActiveCellChanged: () => editing.finish("save"),
    onSelected: nothing,
  });
  const editing: CellEditing = new CellEditing(core, { textarea, onChanged: nothing });
  return {
    core,
    onCellDataChange,
    onHiddenCellChange,
    /** Types a letter behind what is there. */
    write(letter: string) {
      textarea.value += letter;
      editing.onTyped(false);
    },
    type(text: string) {
      textarea.value = text;
      editing.onTyped(false);
    },
    // The new rows must be in the core before follow runs, since follow looks the edited record up
    // in the core's props.
    reorder(order: string[]) {
      core.set({ ...core.props, rows: rowsOf(order) });
      editing.follow();
    },
    save: () => editing.finish("save"),
  };
}

test("what is written goes to its record, wherever that stands by then", () => {
  const grid = openGrid(["a", "b", "c"]);
  grid.core.select([0, 1]);
  grid.type("after");
  grid.reorder(["c", "a", "x", "b"]);
  expect(grid.onCellDataChange).not.toHaveBeenCalled();
  grid.save();
  // The first save has closed the session, so this one returns before it writes, and the mock
  // keeps a single call.
  grid.save();
  expect(grid.onCellDataChange.mock.calls).toEqual([[[0, 3], "after", "before"]]);
});

test("when its record goes away, the words are handed over and no other cell gets them", () => {
  const grid = openGrid(["a", "b", "c"]);
  grid.core.select([0, 1]);
  grid.type("after");
  // Without "b" the lookup finds no place, so follow itself finishes the edit with a save, and the
  // text goes out under record and field ids instead of a cell address.
  grid.reorder(["a", "c"]);
  expect(grid.onCellDataChange).not.toHaveBeenCalled();
  expect(grid.onHiddenCellChange).toHaveBeenCalledExactlyOnceWith({
    recordId: "b",
    fieldId: "name",
    value: "after",
    base: "before",
  });
});

test("words meant for a record that others took away reach no other one, and the arrows go on beside its place", () => {
  vi.useFakeTimers();
  const grid = openGrid(["a", "b", "c", "d"]);
  grid.core.select([0, 1]);
  grid.reorder(["a", "c", "d"]);
  // No session opens here and the textarea is emptied, so the save after it has nothing to write,
  // and these words don't turn up later when "b" is back.
  grid.type("for b");
  grid.save();
  // its page was only on its way
  grid.reorder(["a", "c", "b", "d"]);
  grid.type("for b, too");
  grid.save();
  expect(grid.onCellDataChange.mock.calls).toEqual([[[0, 2], "for b, too", "before"]]);
  grid.reorder(["a", "c", "d"]);
  vi.advanceTimersByTime(2_000);
  expect([grid.core.activeCell, grid.core.leftAt]).toEqual([null, [0, 2]]);
  vi.useRealTimers();
});

test("ticked rows stay ticked when others move them", () => {
  const grid = openGrid(["a", "b", "c", "d"]);
  grid.core.setSelection(new GridSelection("Rows", [[0, 1]]));
  // Rows 0 and 1 held "a" and "b", which now stand at 3 and 0, so one range becomes two, in row
  // order.
  grid.reorder(["b", "d", "c", "a"]);
  expect(grid.core.selection.ranges).toEqual([
    [0, 0],
    [3, 3],
  ]);
});

test("all of very many rows stay all of them when others add some", () => {
  const ids = Array.from({ length: 3_000 }, (_, row) => `r${row}`);
  const grid = openGrid(ids);
  grid.core.setSelection(new GridSelection("Rows", [[0, 2_999]]));
  grid.reorder(["new", ...ids]);
  expect(grid.core.selection.ranges).toEqual([[0, 3_000]]);
  // fewer than all, chosen by their places, are others by now
  grid.core.setSelection(new GridSelection("Rows", [[10, 2_900]]));
  grid.reorder(ids);
  expect(grid.core.selection.type).toBe("None");
});

test("chosen cells are those of the same records when others move these, and only one where they were parted", () => {
  const { core, reorder } = openGrid(["a", "b", "c", "d"]);
  core.select([0, 1]);
  // A cell range is two corners, each a column and a row: here "b" to "c" in column 0. Row and
  // column ranges hold a first and a last index instead.
  core.setSelection(
    new GridSelection("Cells", [
      [0, 1],
      [0, 2],
    ]),
  );
  reorder(["new", "a", "b", "c", "d"]);
  expect([core.activeCell, core.selection.ranges]).toEqual([
    [0, 2],
    [
      [0, 2],
      [0, 3],
    ],
  ]);
  // "b" stays at row 2 while "c" goes to 4. A rectangle over both would take in "between", so only
  // the active cell stays chosen.
  reorder(["new", "a", "b", "between", "c", "d"]);
  expect(core.selection.ranges).toEqual([
    [0, 2],
    [0, 2],
  ]);
});

test("what is chosen stays the same fields when columns come, go and change places", () => {
  const { core } = openGrid(["a", "b"]);
  // Each letter becomes one column whose id is that letter, so "nzyx" puts "y" at index 2.
  const show = (names: string) =>
    core.set({
      ...core.props,
      columns: Array.from(names, (id) => ({ id, name: id, width: 150, icon: "text" })),
    });
  show("xyz");
  core.select([1, 0]);
  show("nzyx");
  expect([core.activeCell, core.selection.ranges[0]]).toEqual([
    [2, 0],
    [2, 0],
  ]);
  show("zx");
  expect([core.activeCell, core.selection.type]).toEqual([null, "None"]);
  core.setSelection(new GridSelection("Columns", [[0, 1]]));
  show("xyz");
  expect(core.selection.ranges).toEqual([
    [0, 0],
    [2, 2],
  ]);
  show("y");
  expect(core.selection.type).toBe("None");
});

test("a column that is dragged or gets wider stays the same one when others insert another", () => {
  const { core } = openGrid(["a", "b"]);
  const show = (names: string) =>
    core.set({
      ...core.props,
      columns: Array.from(names, (id) => ({ id, name: id, width: 150, icon: "text" })),
    });
  show("xyz");
  core.resizing.setColumnResizeState({ x: 300, columnIndex: 1, width: 150 });
  core.dragging.setDragState({ type: "Columns", ranges: [[0, 1]], delta: 0, isDragging: true });
  // "n" lands inside the dragged pair, which splits into 0 and 2 so that "n" isn't dragged along.
  show("xnyz");
  const dragged = [
    [0, 0],
    [2, 2],
  ];
  expect([core.columnResizeState.columnIndex, core.dragState.ranges]).toEqual([2, dragged]);
  show("z");
  expect([core.columnResizeState.columnIndex, core.dragState.type]).toEqual([-1, "None"]);
});

test("the list of a cell with links is searched for all that was typed until it came, and the next cell has none of it", () => {
  const open = vi.fn();
  const grid = openGrid(["a", "b"], {
    getCellContent: () => ({ type: "Link", data: [], displayData: "" }),
    getCellEditor: () => ({ kind: "open", base: null, open }),
  });
  grid.core.select([0, 0]);
  grid.write("L");
  grid.write("i");
  // Nothing is being edited, yet finishing still empties the textarea, which is why the next
  // search is "M" and not "LiM".
  grid.core.select([0, 1]);
  grid.write("M");
  expect(open.mock.calls).toEqual([["L"], ["Li"], ["M"]]);
});
