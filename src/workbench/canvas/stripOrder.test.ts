/*
 * Runs each drag through the three steps of the strip: the pointer gives a place, the place gives
 * the shifts, and both give the new order of tabs.
 */
import { expect, test } from "vitest";
import { moveTabBlock, placeFor, shiftsFor } from "./stripOrder.ts";

// 100, 200 and 50 px wide, 2 px apart
const SLOTS = [
  { left: 10, width: 100 },
  { left: 112, width: 200 },
  { left: 314, width: 50 },
];

// The second slot's middle is 112 + 200 / 2 = 212, so 211 stays and 213 passes.
test.each([
  ["on its own place", 0, 60, 0, [0, 0, 0], "a b c d"],
  ["not yet past the middle of its neighbour", 0, 211, 0, [0, 0, 0], "a b c d"],
  ["past it", 0, 213, 1, [202, -102, 0], "b c a d"],
  ["behind all others", 0, 999, 2, [254, -102, -102], "b c d a"],
  ["side by side, as one", 1, 20, 0, [202, -102, 0], "b c a d"],
  ["the last one to the front", 2, 5, 0, [52, 52, -304], "d a b c"],
] as const)("a dragged tab: %s", (_where, dragged, x, place, shifts, order) => {
  expect(placeFor(SLOTS, dragged, x)).toBe(place);
  expect(shiftsFor(SLOTS, dragged, place)).toEqual(shifts);
  expect(moveTabBlock([["a"], ["b", "c"], ["d"]], dragged, place).join(" ")).toBe(order);
});
