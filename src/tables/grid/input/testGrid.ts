import { createGeometry } from "../engine/geometry.ts";
import { buildLinearRows } from "../engine/linearRows.ts";
import type { GroupPoint } from "../engine/types.ts";

/** The grid of the tests: six columns of 150 px, the first one frozen, rows of 32 px. */
export function testGeometry(points: readonly GroupPoint[] = [{ type: "Row", count: 20 }]) {
  const rows = buildLinearRows(points, true);
  const coordInstance = createGeometry({
    rows,
    columns: Array.from({ length: 6 }, () => ({ width: 150 })),
    rowHeight: 32,
    freezeColumnCount: 1,
    width: 600,
    height: 400,
    hasSummary: true,
  });
  return { rows, coordInstance };
}
