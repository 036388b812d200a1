import type { GroupPoint, LinearRow } from "./types.ts";
import { ADD_ROW_HEIGHT, GROUP_HEIGHT } from "./sizes.ts";

/** All that is drawn below each other: group headers, data rows and the lines that add one. */
export interface LinearRows {
  readonly rowCount: number;
  /** The number of data rows, also of those in folded groups. */
  readonly pureRowCount: number;
  getLinearRow(index: number): LinearRow | undefined;
  /** The linear row of a data row; nothing for one in a folded group. */
  real2RowIndex(realIndex: number): number | undefined;
  /** Rows of one kind and height that follow each other, so that a long table costs as little as a short one. */
  readonly runs: readonly RowRun[];
}

interface RowRun {
  /** Linear index of the run's first row. */
  first: number;
  count: number;
  /** The height of each row; data rows have the table's. */
  height: number | null;
  /** Data index of the run's first row. */
  realIndex: number;
  /** The row itself, for all but data rows. */
  row: LinearRow | null;
}

/** Folded groups keep their places among the data rows, but nothing of them is drawn below the header. */
export function buildLinearRows(points: readonly GroupPoint[], hasAppendRow: boolean): LinearRows {
  const runs: RowRun[] = [];
  let realIndex = 0;
  let rowCount = 0;
  let value: unknown;
  /** The depth of the folded group whose content is being left out. */
  let foldedDepth = Infinity;

  const add = (row: LinearRow | null, count: number, height: number | null) => {
    if (count > 0) runs.push({ first: rowCount, count, height, realIndex, row });
    rowCount += count;
  };
  const addAppendRow = (point: GroupPoint | undefined) => {
    if (!hasAppendRow) return;
    const { groupPath, groupValues } = point?.type === "Append" ? point : {};
    add(
      {
        kind: "Append",
        value,
        realIndex: realIndex - 1,
        ...(groupPath !== undefined && { groupPath }),
        ...(groupValues && { groupValues }),
      },
      1,
      ADD_ROW_HEIGHT,
    );
  };

  for (const [at, point] of points.entries()) {
    if (point.type === "Group") {
      if (point.depth > foldedDepth) continue;
      foldedDepth = point.isCollapsed ? point.depth : Infinity;
      const { type: _, ...group } = point;
      add({ kind: "Group", ...group, realIndex }, 1, GROUP_HEIGHT);
      value = point.value;
    } else if (point.type === "Row") {
      if (foldedDepth === Infinity) add(null, point.count, null);
      realIndex += point.count;
      if (foldedDepth === Infinity) addAppendRow(points[at + 1]);
    } else if (foldedDepth === Infinity && points[at - 1]?.type !== "Row") {
      // behind data rows it stands already
      addAppendRow(point);
    }
  }

  const dataRuns = runs.filter(({ row }) => !row);
  return {
    rowCount,
    pureRowCount: realIndex,
    runs,
    getLinearRow(index) {
      const run = runs[lastAtOrBefore(runs, index, firstOf)];
      if (!run || index >= run.first + run.count) return undefined;
      const within = index - run.first;
      return run.row ?? { kind: "Row", displayIndex: within + 1, realIndex: run.realIndex + within };
    },
    real2RowIndex(real) {
      const run = dataRuns[lastAtOrBefore(dataRuns, real, realIndexOf)];
      return run && real < run.realIndex + run.count ? run.first + real - run.realIndex : undefined;
    },
  };
}

/** The data row that somebody has reached who draws from another one to this line: a group's header comes before its first. */
export function reachedRow(line: LinearRow | undefined, from: number): number | undefined {
  if (!line) return undefined;
  return Math.max(0, line.kind === "Group" && line.realIndex > from ? line.realIndex - 1 : line.realIndex);
}

const firstOf = (run: RowRun) => run.first;
const realIndexOf = (run: RowRun) => run.realIndex;

/** The last item whose start isn't behind `value`; -1 when all are. */
export function lastAtOrBefore<Item>(
  items: readonly Item[],
  value: number,
  startOf: (item: Item) => number,
): number {
  let [low, high] = [0, items.length];
  while (low < high) {
    const middle = (low + high) >> 1;
    if (startOf(items[middle]!) <= value) low = middle + 1;
    else high = middle;
  }
  return low - 1;
}
