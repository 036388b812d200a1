/*
 * Drives a real `GridPointer` on a real `GridCore` with pixel positions and checks the selection,
 * the fill callback and a log of what presses have led to. `openGrid` builds both with stubbed
 * surroundings and returns helpers that send the calls of a double click or of a drag in the order
 * a browser would. The expected rows follow from the layout: group headers and the lines that add
 * rows take up height but hold no data.
 */
import { expect, test, vi } from "vitest";
import { rendererForKind } from "../cells/renderers.ts";
import { canvasTheme } from "../engine/theme.ts";
import type { GridCell, GridProps } from "../engine/types.ts";
import { GridCore } from "./core.ts";
import { GridPointer } from "./pointer.ts";

/**
 * Two groups of three and two rows below a header of 36 px: each has a header of 36 px, and a line that adds a row.
 * `grown`: how high the active cell is.
 */
function openGrid(
  cell: [column: number, row: number] | null,
  grown = 32,
  content: GridCell = { type: "Text", data: "", displayData: "" },
) {
  const nothing = () => undefined;
  const onFill = vi.fn();
  /** What presses on cells have led to. */
  const done: unknown[] = [];
  // From the top the lines are a group header, data rows 0 to 2, an adding line, the second
  // header, rows 3 and 4, and another adding line.
  const row = { type: "Row" as const, count: 3 };
  const group = { type: "Group" as const, depth: 0, value: null, isCollapsed: false };
  const props = {
    rows: { count: 5, idAt: String, indexOf: Number, want: nothing },
    columns: ["a", "b", "c"].map((id) => ({ id, name: id, width: 100, icon: "text" })),
    groupPoints: [{ ...group, id: "one" }, row, { ...group, id: "two" }, { ...row, count: 2 }],
    rowHeight: 32,
    freezeColumnCount: 0,
    isRowAppendEnable: true,
    isMultiSelectionEnable: true,
    selectable: "All",
    rowControls: [],
    columnStatistics: null,
    commentCountMap: {},
    getCellContent: () => content,
    getCellEditor: () => ({ kind: "open", base: null, open: nothing }),
    theme: canvasTheme("light", () => ""),
    onFill,
    onCellDataChange: (_: unknown, value: unknown) => done.push(["change", value]),
    onCellPreview: (_: unknown, id: unknown) => done.push(["open", id]),
  } as unknown as GridProps;
  const core = new GridCore(props, {
    kinds: {
      pointerHandling: rendererForKind,
      // Stands in for measuring text: the active cell takes the height that the test asks for.
      measure: (_, room) => ({ ...room, height: grown, totalHeight: grown }),
    },
    paint: nothing,
    place: () => ({ left: 0, top: 0 }),
    scrollTo: nothing,
    onActiveCellChanged: nothing,
    onSelected: nothing,
  });
  core.resize(600, 600);
  // Chosen before the first press, so that the cell already counts as active when it is pressed.
  if (cell) core.select(cell);
  const pointer = new GridPointer(core, {
    scrollBy: nothing,
    paint: nothing,
    setCursor: nothing,
    startEditing: () => done.push("edit"),
    endEditing: nothing,
  });
  const at = (x: number, y: number, isRepeated = false) => ({
    x,
    y,
    clientX: x,
    clientY: y,
    shiftKey: false,
    metaKey: false,
    isRepeated,
  });
  return {
    core,
    onFill,
    done,
    // Both clicks come before the double click itself, and the second is marked as repeated.
    doubleClick(x: number, y: number) {
      for (const isRepeated of [false, true]) {
        pointer.press(at(x, y));
        pointer.release(at(x, y));
        pointer.click(at(x, y, isRepeated));
      }
      pointer.doubleClick(at(x, y));
    },
    draw(from: [x: number, y: number], to: [x: number, y: number]) {
      pointer.press(at(...from));
      pointer.move(at(...to));
      pointer.release(at(...to));
    },
  };
}

/**
 * The column header and the first group's header; the first data row starts below them. Sideways,
 * cells start at 64 px and are 100 px wide.
 */
const TOP = 36 + 36;
/** The handle of the second cell in the first row. */
const HANDLE: [number, number] = [64 + 200, TOP + 32];

test.each([
  ["over a row", TOP + 32 + 16, 1],
  ["over the line that adds a row", TOP + 3 * 32 + 16, 2],
  ["over the next group's header", TOP + 4 * 32 + 16, 2],
  ["far below the last row", 900, 4],
])("cells are filled up to the last row that was reached: %s", (_, y, row) => {
  // The adding line and the next header belong to no data row, so the fill ends at row 2, the last
  // one above them. At 900 px the pointer is outside the grid, and its height is limited to the
  // grid's.
  const grid = openGrid([1, 0]);
  grid.draw(HANDLE, [200, y]);
  expect(grid.onFill).toHaveBeenCalledExactlyOnceWith(
    [
      [1, 0],
      [1, 0],
    ],
    row,
  );
});

test("whoever draws over cells and leaves the grid has chosen them up to its edge", () => {
  const grid = openGrid([0, 0]);
  const second = TOP + 32 + 16;
  // The point is pulled back inside, to the first column and the first group's header, which
  // counts as row 0. The range keeps the cell where the drag began as its first corner.
  grid.draw([64 + 150, second], [-50, -50]);
  expect(grid.core.selection.ranges).toEqual([
    [1, 1],
    [0, 0],
  ]);
  grid.draw([64 + 150, second], [700, 900]);
  expect(grid.core.selection.ranges).toEqual([
    [1, 1],
    [2, 4],
  ]);
});

test("cells that lie below a grown one can be chosen with it, and are seen then", () => {
  const grid = openGrid([1, 0], 200);
  grid.draw([64 + 150, TOP + 16], [64 + 150, TOP + 2 * 32 + 16]);
  expect(grid.core.selection.ranges).toEqual([
    [1, 0],
    [1, 2],
  ]);
  // With several cells chosen the active one is back at the height of a row and hides none of
  // them.
  expect(grid.core.activeCellBound?.height).toBe(32);
  // in its lower lines only it itself is pressed
  grid.core.select([1, 0]);
  // This press lands where the grown cell covers the second row. It counts as a press on the grown
  // cell, and so does the whole drag.
  grid.draw([64 + 150, TOP + 32 + 16], [64 + 150, TOP + 2 * 32 + 16]);
  expect(grid.core.selection.ranges).toEqual([
    [1, 0],
    [1, 0],
  ]);
});

const ANN = { id: "ann", name: "Ann", title: "Ann" };
const KINDS = {
  text: { type: "Text", data: "Ann", displayData: "Ann" },
  address: { type: "Text", data: "a.b", displayData: "a.b", isLink: true },
  choice: { type: "Select", data: ["Ann"], displayData: ["Ann"], isMultiple: true },
  person: { type: "User", data: [ANN], displayData: "Ann" },
  record: { type: "Link", data: [ANN], displayData: "Ann" },
  file: { type: "Attachment", data: [{ id: "ann", url: "", name: "Ann.pdf", mimeType: "" }] },
  box: { type: "Boolean", data: false },
  stars: { type: "Rating", data: 0, icon: "star", max: 5 },
} satisfies Record<string, GridCell>;

/** Pixels from the cell's left edge: within its words, on the sign that takes a chip away, on a box or a star. */
test.each([
  ["text", 12, ["edit"], ["edit"]],
  ["address", 12, ["edit"], [["open", "a.b"]]],
  ["choice", 48, ["edit"], [["change", null]]],
  ["person", 66, ["edit"], [["change", null]]],
  ["record", 16, ["edit"], [["open", "ann"]]],
  ["file", 40, ["edit"], [["open", "ann"]]],
  ["box", 50, [["change", true]], [["change", true]]],
  ["box", 10, ["edit"], ["edit"]],
  ["stars", 12, [["change", 1]], [["change", 1]]],
] as const)(
  "a double click on a cell with %s opens it, and does nothing twice: %i px",
  (kind, x, others, active) => {
    // Eight pixels a character make the places of words, chips and links inside a cell
    // predictable.
    const context = { measureText: (text: string) => ({ width: text.length * 8 }) };
    vi.spyOn(HTMLCanvasElement.prototype, "getContext").mockReturnValue(context as never);
    // Each place is tried with no active cell, then with the pressed cell active beforehand. Chips
    // and links react only in the second case, while boxes and stars react in both. The log must
    // hold a single entry: the first click acts, and neither the second nor the double click adds
    // to it.
    for (const [cell, done] of [[null, others] as const, [[1, 0] as [number, number], active] as const]) {
      const grid = openGrid(cell, 32, KINDS[kind]);
      grid.doubleClick(64 + 100 + x, TOP + 16);
      expect(grid.done).toEqual(done);
    }
  },
);
