/*
 * Lays out small sets of rows and checks that the lookups by row, by place and by id agree.
 */
import { expect, test } from "vitest";
import { layRows, type LayoutRules } from "./layout.ts";

/**
 * Lays out six places with nothing hidden or inserted unless the rules say otherwise, and lists
 * each row as its place number or its inserted id.
 */
const show = (rules: Partial<LayoutRules>) => {
  const layout = layRows({ places: 6, hidden: [], inserted: [], ...rules });
  const rows = Array.from({ length: layout.count }, (_, row) => {
    const found = layout.at(row)!;
    return "id" in found ? found.id : found.place;
  });
  return { layout, rows };
};

test.each<[string, Partial<LayoutRules>, (number | string)[]]>([
  ["as the server has them", {}, [0, 1, 2, 3, 4, 5]],
  ["without a folded group", { hidden: [[1, 4]] }, [0, 4, 5]],
  [
    "without overlapping ones",
    {
      hidden: [
        [2, 5],
        [1, 3],
        [5, 6],
      ],
    },
    [0],
  ],
  [
    "with rows made here",
    { inserted: [{ place: 2, isEnd: true, ids: ["a", "b"] }] },
    [0, 1, "a", "b", 2, 3, 4, 5],
  ],
  [
    "at the end, behind what is hidden",
    { hidden: [[4, 6]], inserted: [{ place: 6, isEnd: true, ids: ["a"] }] },
    [0, 1, 2, 3, "a"],
  ],
  [
    "what ends a group before what begins the next",
    {
      inserted: [
        { place: 3, isEnd: false, ids: ["next"] },
        { place: 3, isEnd: true, ids: ["end"] },
      ],
    },
    [0, 1, 2, "end", "next", 3, 4, 5],
  ],
  ["an empty table", { places: 0, inserted: [{ place: 0, isEnd: true, ids: ["a"] }] }, ["a"]],
])("rows show %s", (_, rules, expected) => {
  const { layout, rows } = show(rules);
  expect(rows).toEqual(expected);
  // The way back must lead to the same row: strings are ids found in `extra`, numbers are places
  // found by `rowOf`.
  for (const [row, shown] of rows.entries())
    expect(typeof shown === "string" ? layout.extra.get(shown) : layout.rowOf(shown)).toBe(row);
  expect(layout.at(rows.length)).toBeUndefined();
});

test("says where a group begins and ends, and what lies between two rows", () => {
  const { layout } = show({ hidden: [[2, 4]], inserted: [{ place: 2, isEnd: true, ids: ["a"] }] });
  // The rows are 0, 1, a, 4, 5. Since a ends what lies before place 2, three rows precede that
  // place, and still three precede place 4, as 2 and 3 are hidden.
  expect([0, 2, 4, 6].map(layout.rowsBefore)).toEqual([0, 3, 3, 5]);
  expect([2, 3].map(layout.rowOf)).toEqual([undefined, undefined]);
  // Rows 1 to 3 include both ends, while `to` in a stretch of places is the first place behind it.
  expect(layout.between(1, 3)).toEqual([{ from: 1, to: 2 }, { ids: ["a"] }, { from: 4, to: 5 }]);
});
