import { expect, test } from "vitest";
import { CANVAS, findPlace } from "./findPlace.ts";

/** Three fields of 100 px with 12 px between them, and room below. */
const RECTS = { a: [0, 100], b: [112, 212], c: [224, 324], [CANVAS]: [0, 400] } as const;

const place = (activeId: string, y: number) => {
  const boxes = Object.entries(RECTS).map(([id, [top, bottom]]) => {
    const rect = { top, bottom, left: 0, right: 100, width: 100, height: bottom - top };
    return { id, rect, container: { id, rect: { current: rect }, disabled: false, data: {} } };
  });
  const found = findPlace({
    active: { id: activeId },
    pointerCoordinates: { x: 50, y },
    droppableContainers: boxes.map(({ container }) => container),
    droppableRects: new Map(boxes.map(({ id, rect }) => [id, rect])),
  } as never);
  return found[0]?.id;
};

test.each([
  ["a", 150, "b"],
  // the gap between b and c, from above, from below and from the sidebar
  ["a", 218, "b"],
  ["c", 218, "c"],
  ["new", 218, "c"],
  ["new", 380, CANVAS],
])("%s carried to %i px takes the place of %s", (active, y, expected) => {
  expect(place(active, y)).toBe(expected);
});
