/*
 * Checks row numbers within nested groups and without any.
 */
import { expect, test } from "vitest";
import { numberInGroup, placeGroups } from "./groups.ts";

test("the rows of each innermost group are counted from one", () => {
  const groups = placeGroups({
    fields: [],
    nodes: [
      {
        group_value: "north",
        count: 3,
        children: [
          { group_value: "open", count: 2 },
          { group_value: "paid", count: 1 },
        ],
      },
      { group_value: "south", count: 2 },
    ],
  });
  const numbers = (within: typeof groups) => [0, 1, 2, 3, 4].map((place) => numberInGroup(within, place));
  // Places 0 and 1 are in open, 2 in paid, 3 and 4 in south, so counting restarts at 2 and 3.
  expect(numbers(groups)).toEqual([1, 2, 1, 1, 2]);
  expect(numbers([])).toEqual([1, 2, 3, 4, 5]);
});
