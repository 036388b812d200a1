/*
 * Checks how group points become linear rows, how those rows and the columns get their places, and
 * where a grown cell is put. The first part compares rows written out as short strings; the second
 * uses one layout with a very long run of data rows, so that offsets and their inverse are tried
 * at both ends of each run. Expected places are built from the size constants where these matter.
 */
import { describe, expect, it } from "vitest";
import { createGeometry, regionInSight } from "./geometry.ts";
import { buildLinearRows } from "./linearRows.ts";
import { topOfGrown } from "./places.ts";
import { ADD_ROW_HEIGHT, GROUP_HEIGHT, COLUMN_HEADER_HEIGHT, ROW_HEADER_WIDTH } from "./sizes.ts";
import type { GroupPoint } from "./types.ts";

const group = (id: string, isCollapsed = false, depth = 0): GroupPoint => ({
  type: "Group",
  id,
  depth,
  value: id,
  isCollapsed,
});
const append = (groupPath: string): GroupPoint => ({ type: "Append", groupPath });

/**
 * Writes a data row as "display index: data index", a group as "id from data index" and an adding
 * line as "+ path data index".
 */
function rowsOf(points: GroupPoint[], hasAppendRow = true) {
  const rows = buildLinearRows(points, hasAppendRow);
  const names = Array.from({ length: rows.rowCount }, (_, index) => {
    const row = rows.getLinearRow(index)!;
    if (row.kind === "Row") return `${row.displayIndex}: ${row.realIndex}`;
    return row.kind === "Group" ? `${row.id} from ${row.realIndex}` : `+ ${row.groupPath} ${row.realIndex}`;
  });
  return { rows, names };
}

describe("linear rows", () => {
  it("leave out what is in folded groups, and keep its places among the data rows", () => {
    const { rows, names } = rowsOf([
      group("A"),
      { type: "Row", count: 2 },
      append("A"),
      group("B", true),
      group("B1", false, 1),
      { type: "Row", count: 3 },
      append("B"),
      group("C"),
      { type: "Row", count: 1 },
      append("C"),
    ]);
    // B is folded, so B1, its three rows and its adding line are gone, yet they still use up data
    // indexes 2 to 4: C starts from 5. Display numbers begin at 1 again in C.
    expect(names).toEqual(["A from 0", "1: 0", "2: 1", "+ A 1", "B from 2", "C from 5", "1: 5", "+ C 5"]);
    expect(rows.pureRowCount).toBe(6);
    // Data rows 2 and 4 are in the folded group, and 6 is past the last one.
    expect([0, 1, 2, 4, 5, 6].map(rows.real2RowIndex)).toEqual([1, 2, undefined, undefined, 6, undefined]);
  });

  it("let people add to an empty group, where adding is possible", () => {
    const points = [group("A"), append("A"), group("B"), { type: "Row", count: 1 } as const];
    // With no data row before it, A's line gets -1. No append point follows B's row, so its line
    // is added without a path.
    expect(rowsOf(points).names).toEqual(["A from 0", "+ A -1", "B from 0", "1: 0", "+ undefined 0"]);
    expect(rowsOf(points, false).names).toEqual(["A from 0", "B from 0", "1: 0"]);
  });
});

describe("geometry", () => {
  // Linear rows: 0 is A, 1 to 100,000 are data, 100,001 adds a record and 100,002 is B.
  const layout = {
    rows: buildLinearRows([group("A"), { type: "Row", count: 100_000 }, append("A"), group("B")], true),
    columns: [100, 200, 300, 400].map((width) => ({ width })),
    rowHeight: 40,
    freezeColumnCount: 1,
    width: 800,
    height: 600,
    hasSummary: false,
  };

  it("finds each row again at its own place, whatever stands above it", () => {
    const geometry = createGeometry(layout);
    expect(geometry.getRowOffset(1)).toBe(COLUMN_HEADER_HEIGHT + GROUP_HEIGHT);
    const lastTop = COLUMN_HEADER_HEIGHT + GROUP_HEIGHT + 100_000 * 40 + ADD_ROW_HEIGHT;
    expect(geometry.getRowOffset(100_002)).toBe(lastTop);
    expect(geometry.totalHeight).toBe(lastTop + GROUP_HEIGHT);
    // Both ends of the data run, its middle and the single rows around it. The first and the last
    // pixel of each must lead back to it.
    for (const row of [0, 1, 2, 50_000, 100_000, 100_001, 100_002]) {
      const top = geometry.getRowOffset(row);
      expect(geometry.getRowStartIndex(top)).toBe(row);
      expect(geometry.getRowStartIndex(top + geometry.getRowHeight(row) - 1)).toBe(row);
    }
    expect(geometry.getRowStartIndex(1e9)).toBe(100_002);
  });

  it("keeps room to scroll beside the frozen columns", () => {
    const frozen = (freezeColumnCount: number, width = 800) =>
      createGeometry({ ...layout, freezeColumnCount, width }).freezeColumnCount;
    // At 800 wide only two columns fit the share, at 150 none. Width 0 means a hidden pane, which
    // keeps the setting of 4.
    expect([frozen(1), frozen(2), frozen(4), frozen(4, 150), frozen(4, 0)]).toEqual([1, 2, 2, 0, 4]);
  });

  it("tells what is in sight behind header and frozen columns", () => {
    const geometry = createGeometry(layout);
    // Scrolled by the height of A's header, row 1 stands right below the column header. Column 1
    // is 200 wide and scrolled by 200, so it is just hidden behind the frozen one.
    expect(regionInSight(geometry, { scrollLeft: 200, scrollTop: GROUP_HEIGHT })).toEqual({
      startRowIndex: 1,
      stopRowIndex: 15,
      startColumnIndex: 2,
      stopColumnIndex: 3,
    });
    expect(geometry.getColumnRelativeOffset(0, 200)).toBe(ROW_HEADER_WIDTH);
    expect(geometry.getColumnRelativeOffset(1, 200)).toBe(ROW_HEADER_WIDTH + 100 - 200);
  });
});

// Each case has y, grown height and expected top, in a body from 0 to 400 with rows of 32. A cell
// without room below grows upwards from its row's lower edge: at 384 that edge is 416, and 416 -
// 200 = 216. At 368 with height 500 this would give -100, so it stops at 0.
it.each([
  ["with room below it", 100, 200, 100],
  ["in the last row", 368, 200, 200],
  ["in a row that is half out of sight", 384, 200, 216],
  ["higher than the grid", 368, 500, 0],
  ["as high as its row", 384, 32, 384],
  ["behind the header", -20, 200, -20],
])("a cell that has grown stays in sight: %s", (_, y, height, top) => {
  expect(topOfGrown({ y, height }, 32, { top: 0, bottom: 400 })).toBe(top);
});
