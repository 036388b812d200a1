/*
 * Works out where rows and columns stand, and which of them a point or a scroll position meets.
 * Offsets count from the grid's upper left corner before scrolling, with the header and the row
 * headers included. Columns keep a list of edges, rows only one entry per run of equal height, and
 * both are searched by halving, so a long table costs little.
 */
import { type LinearRows, lastAtOrBefore } from "./linearRows.ts";
import { FROZEN_SHARE, COLUMN_HEADER_HEIGHT, ROW_HEADER_WIDTH, SUMMARY_BAR_HEIGHT } from "./sizes.ts";
import type { CanvasColumn, GridGeometry, ScrollState, VisibleRegion } from "./types.ts";

interface GridLayout {
  rows: LinearRows;
  columns: readonly Pick<CanvasColumn, "width">[];
  rowHeight: number;
  /** The number of frozen columns as the person has set it; what would leave too little to scroll isn't frozen. */
  freezeColumnCount: number;
  /** The width of the whole grid. */
  width: number;
  height: number;
  hasSummary: boolean;
}

export function createGeometry(layout: GridLayout): GridGeometry {
  const { rows, columns, rowHeight, width, height, hasSummary } = layout;
  const [rowInitSize, columnInitSize] = [COLUMN_HEADER_HEIGHT, ROW_HEADER_WIDTH];

  // One entry more than columns, the last being the right edge of all. Row headers of 50 and
  // widths 100 and 200 give 50, 150, 350.
  const columnOffsets = [columnInitSize];
  for (const column of columns) columnOffsets.push(columnOffsets.at(-1)! + column.width);
  const offsetOfColumn = (column: number) => columnOffsets[Math.max(0, Math.min(column, columns.length))]!;

  let top = rowInitSize;
  // Data runs carry null as their height and get the table's. Each run's top is the sum of all
  // runs before it.
  const runs = rows.runs.map(({ first, count, height = rowHeight }) => {
    const run = { first, top, height: height ?? rowHeight };
    top += run.height * count;
    return run;
  });
  const totalHeight = top;
  // An index behind the last row gives the last run; without rows there is none.
  const runOf = (index: number) =>
    runs[
      Math.max(
        0,
        lastAtOrBefore(runs, index, (run) => run.first),
      )
    ];

  // a hidden pane has no width
  const fitting =
    width > 0 ? lastAtOrBefore(columnOffsets, width * FROZEN_SHARE, (offset) => offset) : Infinity;
  // Edge k is where k frozen columns end, so the last edge within the share is also their number:
  // edges 50, 150, 350, 650 and a limit of 400 give 2. If not even the row headers fit, the search
  // gives -1, raised to 0 here.
  const freezeColumnCount = Math.max(0, Math.min(layout.freezeColumnCount, columns.length, fitting));

  return {
    rowCount: rows.rowCount,
    pureRowCount: rows.pureRowCount,
    columnCount: columns.length,
    rowHeight,
    rowInitSize,
    columnInitSize,
    freezeColumnCount,
    freezeRegionWidth: offsetOfColumn(freezeColumnCount),
    containerWidth: width,
    containerHeight: Math.max(0, height - (hasSummary ? SUMMARY_BAR_HEIGHT : 0)),
    totalWidth: columnOffsets.at(-1)!,
    totalHeight,

    getRowHeight: (index) => runOf(index)?.height ?? rowHeight,
    getRowOffset(index) {
      // Any index past the end stands at the lower edge of all rows.
      if (index >= rows.rowCount) return totalHeight;
      const run = runOf(index);
      return run ? run.top + (index - run.first) * run.height : rowInitSize;
    },
    getRowStartIndex(y) {
      const run =
        runs[
          Math.max(
            0,
            lastAtOrBefore(runs, y, (run) => run.top),
          )
        ];
      // Without rows the answer is still 0, so callers have to check `rowCount` themselves.
      if (!run) return 0;
      // For a run that starts with row 1 at 70 and has rows of 40, y = 155 gives 1 + floor(85 /
      // 40) = 3.
      const index = run.first + Math.floor((y - run.top) / run.height);
      return Math.max(0, Math.min(index, rows.rowCount - 1));
    },
    getColumnWidth: (column) => columns[column]?.width ?? 0,
    getColumnOffset: offsetOfColumn,
    getColumnStartIndex(x) {
      const column = lastAtOrBefore(columnOffsets, x, (offset) => offset);
      // A point over the row headers counts as the first column, one behind the last edge as the
      // last column.
      return Math.max(0, Math.min(column, columns.length - 1));
    },
    // Frozen columns stay where they are; the others move left by the scroll.
    getColumnRelativeOffset: (column, scrollLeft) =>
      offsetOfColumn(column) - (column < freezeColumnCount ? 0 : scrollLeft),
  };
}

/** The rows and columns of which at least an edge shows. Frozen columns show besides. */
export function regionInSight(
  geometry: GridGeometry,
  { scrollLeft, scrollTop }: Pick<ScrollState, "scrollLeft" | "scrollTop">,
): VisibleRegion {
  // Both ends are included, and a row that starts exactly at the lower edge counts too. The first
  // column is looked for behind the frozen ones.
  return {
    startRowIndex: geometry.getRowStartIndex(scrollTop + geometry.rowInitSize),
    stopRowIndex: geometry.getRowStartIndex(scrollTop + geometry.containerHeight),
    startColumnIndex: geometry.getColumnStartIndex(scrollLeft + geometry.freezeRegionWidth),
    stopColumnIndex: geometry.getColumnStartIndex(scrollLeft + geometry.containerWidth),
  };
}
