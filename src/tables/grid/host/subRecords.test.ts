import { expect, test } from "vitest";
import { stayInPlace, subRecordMovePlan } from "./subRecords.ts";

/** a > b > c > d, and e. */
const tree: Record<string, { parentId: string | null; depth: number }> = {
  a: { parentId: null, depth: 0 },
  b: { parentId: "a", depth: 1 },
  c: { parentId: "b", depth: 2 },
  d: { parentId: "c", depth: 3 },
  e: { parentId: null, depth: 0 },
};

test.each([
  ["into another", ["e"], "b", "inside", "b", false],
  ["between the children of another", ["e"], "c", "before", "b", false],
  ["out of its parent", ["b", "c"], "a", "before", null, false],
  ["too deep", ["e"], "d", "inside", "d", true],
  ["with all that hangs below it", ["b", "c", "d"], "e", "inside", "e", false],
] as const)("a dragged record goes %s", (_, moved, targetRowId, dropMode, newParentId, depthExceeded) => {
  const plan = subRecordMovePlan((id) => tree[id], moved, { targetRowId, dropMode });
  expect(plan).toEqual({ recordId: moved[0], newParentId, depthExceeded });
});

test("nothing hangs elsewhere when the parent stays, or when strangers are dragged together", () => {
  const plan = (moved: string[], targetRowId: string) =>
    subRecordMovePlan((id) => tree[id], moved, { targetRowId, dropMode: "after" });
  expect(plan(["e"], "a")).toBeNull();
  expect(plan(["c", "e"], "a")).toBeNull();
});

test.each([
  [[5], 5, true],
  [[5], 6, true],
  [[5], 4, false],
  [[5], 7, false],
  [[4, 5], 6, true],
  // gathered
  [[3, 5], 5, false],
  // a, with what hangs below it, stands before e already
  [[0], 4, true],
  [[4], 1, true],
  [[1], 4, true],
])("rows %j dropped before %i stay: %s", (rows, dropIndex, stays) => {
  expect(stayInPlace(rows, dropIndex, (row) => [0, 1, 2, 3][row] ?? 0)).toBe(stays);
});
