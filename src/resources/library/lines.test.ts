/*
 * Checks how keys move through lines built by `linesOf`, as tiles and as rows.
 */
import { expect, test } from "vitest";
import { linesOf, stepByKey } from "./lines.ts";

/** Five folders, seven items, four tiles side by side: 0–3, 4, 5–8, 9–11. */
const tiles = linesOf(5, 7, 4);

// From 8, the fourth of its line, down aims at 9 + 3 = 12 and is cut to 11, since the last line
// has three tiles.
test.each([
  [-1, "ArrowDown", 0],
  [1, "ArrowDown", 4],
  [4, "ArrowDown", 5],
  [8, "ArrowDown", 11],
  [11, "ArrowDown", 11],
  [7, "ArrowUp", 4],
  [3, "ArrowRight", 4],
  [0, "ArrowLeft", 0],
  [2, "End", 11],
  [2, "a", undefined],
])("among tiles, from %i %s leads to %s", (at, key, place) => {
  expect(stepByKey(tiles, at, key, 10)).toBe(place);
});

test("rows know only up and down", () => {
  const rows = linesOf(2, 50, 1);
  const steps = ["ArrowDown", "ArrowRight", "PageDown", "End"].map((key) => stepByKey(rows, 1, key, 10));
  expect(steps).toEqual([2, undefined, 11, 51]);
  expect(stepByKey([], -1, "ArrowDown", 10)).toBe(0);
});
