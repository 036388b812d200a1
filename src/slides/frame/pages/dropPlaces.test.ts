/*
 * Checks pageDropIndexAt on a made-up row, with plain objects in place of elements, since their
 * left and right edges are all that is read. Page 1 spans 130 to 230 and page 2 spans 240 to 340,
 * so 235 falls into gap 2.
 */
import { expect, it } from "vitest";
import { pageDropIndexAt } from "./dropPlaces.ts";

/** Pages of 100 pixels with gaps of 10, the first one at 20; of them `from` to `to` are drawn. */
const drawn = (from: number, to: number) =>
  new Map(
    Array.from({ length: to - from + 1 }, (_, at) => {
      const left = 20 + (from + at) * 110;
      return [from + at, { getBoundingClientRect: () => ({ left, right: left + 100 }) }];
    }),
  );
const container = { left: 0, right: 2000 };

// At 455 the pointer is just behind page 3, but page 4 isn't drawn, so that gap has no known end.
it.each([
  ["before the first page", 5, drawn(0, 2), 3, 0],
  ["between two pages", 125, drawn(0, 2), 3, 1],
  ["over a page", 60, drawn(0, 2), 3, undefined],
  ["just behind the last page", 345, drawn(0, 2), 3, 3],
  ["far behind the last page", 600, drawn(0, 2), 3, undefined],
  ["between drawn pages of a long row", 235, drawn(1, 3), 9, 2],
  ["beside a page that isn't drawn", 455, drawn(1, 3), 9, undefined],
  ["without any page", 700, new Map(), 0, 0],
])("%s", (_, x, pages, count, index) => {
  expect(pageDropIndexAt(x, container, pages, count)).toBe(index);
});
