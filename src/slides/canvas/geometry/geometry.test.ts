/*
 * Checks the geometry of the canvas: aligning, selecting by rectangle, resizing, snapping, moving
 * and turning, and finding what lies at a point. Elements are written as short texts or a few line
 * fields and pass through the page projection before the functions under test get them. Each test
 * builds its own elements and compares ids, places or sizes that can be worked out by hand, so no
 * state or order is shared between tests.
 */
import { describe, expect, it } from "vitest";
import { frameOf, turned } from "#protocol/slides/boxes.ts";
import { lineEnds } from "#protocol/slides/connections.ts";
import type { SlideElement, SlideLineElement } from "#protocol/slides/model.ts";
import { projectPageToSlidePage } from "#protocol/slides/record.ts";
import { type AlignCommand, computeAlignment } from "./align.ts";
import { movedBy, resizedInto, turnedBy } from "./drafts.ts";
import { elementAt } from "./hit.ts";
import { resolveMarqueeSelection } from "./marquee.ts";
import { type Handle, sizeAfter, snapSize, withSize } from "./resize.ts";
import { guidesAt, snapMove, stopsOf } from "./snap.ts";

/** "a 0 0 100 50 group" */
const elementsOf = (...texts: string[]): SlideElement[] => {
  const elements = texts.map((text) => {
    // All four numbers must be given, as a missing one becomes NaN. The marks after them may come
    // in any order.
    const [id, x, y, width, height, ...marks] = text.split(" ");
    const locked = marks.includes("locked");
    // The first mark that isn't "locked" is the group; without one the element belongs to none.
    const groupId = marks.find((mark) => mark !== "locked");
    return { id, type: "shape", x: +x!, y: +y!, width: +width!, height: +height!, locked, groupId };
  });
  return projectPageToSlidePage({ elements } as never).elements;
};
const lineOf = (fields: object) =>
  projectPageToSlidePage({ elements: [{ id: "line", type: "line", ...fields }] } as never)
    .elements[0] as SlideLineElement;
/**
 * Turning leaves small fractions in coordinates, so points are compared in whole pixels.
 */
const round = ({ x, y }: { x: number; y: number }) => [Math.round(x), Math.round(y)];

describe("aligning", () => {
  const places = (command: AlignCommand, ...texts: string[]) =>
    computeAlignment(command, elementsOf(...texts), 1280, 720).map(({ id, x, y }) => `${id} ${x} ${y}`);

  // The gaps of 125 come from a span of 500 less widths of 250, shared by two gaps: b goes to 100
  // + 125 = 225. A group counts as one thing, so b and c in g leave just two to distribute and
  // nothing moves. Elements that already lie right, such as a, are still in the result.
  it.each<[string, AlignCommand, string[], string[]]>([
    [
      "makes gaps alike",
      "distributeH",
      ["a 0 0 100 10", "b 150 5 50 10", "c 400 0 100 10"],
      ["a 0 0", "b 225 5", "c 400 0"],
    ],
    ["needs three for gaps", "distributeH", ["a 0 0 9 9", "b 50 0 9 9 g", "c 90 0 9 9 g"], []],
    [
      "tidies a row",
      "tidyUp",
      ["a 0 0 100 50", "b 130 3 100 50", "c 250 0 100 50", "d 380 0 100 50"],
      ["a 0 0", "b 120 0", "c 240 0", "d 360 0"],
    ],
    [
      "takes a group for one",
      "canvasHCenter",
      ["a 0 0 100 50 g", "b 100 80 100 50 g"],
      ["a 540 0", "b 640 80"],
    ],
    [
      "leaves out what is locked",
      "left",
      ["a 10 0 9 9", "b 0 0 9 9 locked", "c 30 5 9 9"],
      ["a 10 0", "c 10 5"],
    ],
    ["leaves out its group, too", "canvasCenter", ["a 0 0 9 9 g", "b 0 0 9 9 g locked"], []],
    ["aligns a single one with the page", "right", ["a 10 7 80 9"], ["a 1200 7"]],
  ])("%s", (_what, command, elements, moved) => {
    expect(places(command, ...elements)).toEqual(moved);
  });

  it("leaves out lines that are connected with what is aligned: they follow", () => {
    const joined = { ...lineOf({ start: [100, 25], end: [300, 225], fromId: "a", toId: "b" }), id: "l" };
    const elements = [...elementsOf("a 0 0 100 50", "b 300 200 100 50"), joined];
    expect(computeAlignment("top", elements, 1280, 720).map(({ id }) => id)).toEqual(["a", "b"]);
  });
});

it("selects what lies in the rectangle as a whole, groups only with all members", () => {
  const elements = elementsOf(
    "a 0 0 10 10",
    "b 20 0 10 10 g",
    "c 200 0 10 10 g",
    "d 40 0 10 10",
    "e 0 0 900 900",
  );
  const select = (prevSelectedIds: string[], appendMode: boolean, width = 60) =>
    resolveMarqueeSelection({
      elements,
      selectionInCanvas: { x: -1, y: -1, width, height: 60 },
      prevSelectedIds,
      appendMode,
    });
  // The rectangle reaches from -1 to 59. It holds b, but c at 200 is outside and so group g drops
  // out; e is larger than the rectangle.
  expect(select(["c"], false)).toEqual({ type: "select", ids: ["a", "d"] });
  // Appending toggles: a was selected and is caught again, so it goes; c wasn't caught and stays;
  // d is new and comes last.
  expect(select(["a", "c"], true)).toEqual({ type: "select", ids: ["c", "d"] });
  // A width of 5 ends at 4, so not even a is caught as a whole. An empty catch keeps the selection
  // when appending and clears it otherwise.
  expect(select(["a"], true, 5)).toEqual({ type: "noop" });
  expect(select(["a"], false, 5)).toEqual({ type: "clear" });
});

it.each<[string, Handle, object]>([
  ["a corner", { x: 1, y: 1 }, {}],
  ["a side", { x: -1, y: 0 }, {}],
  ["a corner, evenly", { x: -1, y: 1 }, { keepsRatio: true }],
])("keeps the opposite side of a turned box in its place when %s is moved", (_which, handle, wishes) => {
  const box = { x: 100, y: 100, width: 200, height: 80, turn: 30 };
  // Where the side or corner across from the handle lies on the page. For handle 1, 1 it is the
  // middle 200, 140 less 100, 40, so the corner 100, 100, which is then turned about the middle. A
  // 0 in the handle gives the middle of a side.
  const opposite = ({ x, y, width, height, turn }: typeof box) => {
    const middle = { x: x + width / 2, y: y + height / 2 };
    const local = { x: middle.x - (handle.x * width) / 2, y: middle.y - (handle.y * height) / 2 };
    return round(turned(local, turn, middle));
  };
  const size = sizeAfter(box, handle, { x: 33, y: -21 }, wishes);
  const after = withSize(box, handle, size);
  expect(size.width).not.toBe(200);
  expect(opposite(after)).toEqual(opposite(box));
  if ("keepsRatio" in wishes) expect(after.width / after.height).toBeCloseTo(2.5);
});

it("stays a box where there is something to align with beyond its other side", () => {
  const stops = stopsOf([{ x: 0, y: 0, width: 98, height: 0 }]);
  // The right edge at 104 has a stop at 98 within reach. Following it would make the width 4 - 6 =
  // -2, so that step is dropped and the size stays.
  const size = snapSize(
    { x: 100, y: 0, width: 50, height: 50, turn: 0 },
    { x: 1, y: 0 },
    { width: 4, height: 50 },
    {},
    { stops, reach: 8 },
  );
  expect(size).toEqual({ width: 4, height: 50 });
});

it("catches edges and middles before the grid, and says with what", () => {
  const stops = stopsOf([
    { x: 0, y: 0, width: 1280, height: 720 },
    { x: 303, y: 500, width: 100, height: 50 },
  ]);
  const box = { x: 300, y: 96, width: 50, height: 40 };
  // Across, 300 already lies on the grid, yet the stop at 303 wins and gives 3. Down, no stop is
  // within 5 of 96, 116 or 136, so the grid takes the corner from 96 to 100.
  const by = snapMove(box, { stops, gridSize: 10, reach: 5 });
  expect(by).toEqual({ x: 3, y: 4 });
  const moved = { ...box, x: 303, y: 100 };
  // its left edge, and its right one in the middle of the other
  expect(guidesAt(moved, stops)).toEqual([
    { axis: "x", at: 303, from: 100, to: 550 },
    { axis: "x", at: 353, from: 100, to: 550 },
  ]);
  expect(snapMove(box, { reach: 5 })).toEqual({ x: 0, y: 0 });
});

describe("lines", () => {
  // The line runs from the middle of a's right side at 100, 50 to the middle of b's left side at
  // 300, 50.
  const connected = () => [
    ...elementsOf("a 0 0 100 100", "b 300 0 100 100"),
    lineOf({ x: 100, y: 50, start: [0, 0], end: [200, 0], fromId: "a", toId: "b" }),
  ];
  // Both ends and the ids they are tied to after a move, or undefined if the move doesn't touch
  // the line.
  const endsAfter = (ids: string[], by: { x: number; y: number }) => {
    const line = movedBy(connected(), new Set(ids), by).get("line") as SlideLineElement | undefined;
    return line && [...Object.values(lineEnds(line)).map(round), line.fromId, line.toId];
  };

  it.each([
    ["follow a shape", ["a"], [[110, 70], [300, 50], "a", "b"]],
    ["stay at what stays", ["a", "line"], [[110, 70], [300, 50], "a", "b"]],
    ["go along with all", ["a", "b", "line"], [[110, 70], [310, 70], "a", "b"]],
    ["let go when they alone are moved", ["line"], [[110, 70], [310, 70], undefined, undefined]],
  ])("%s", (_what, ids, expected) => {
    expect(endsAfter(ids, { x: 10, y: 20 })).toEqual(expected);
  });

  it("follow a shape that grows or turns", () => {
    const elements = connected();
    const a = new Set(["a"]);
    const grown = resizedInto(elements, a, frameOf(elements[0]!), { x: 0, y: 0, width: 200, height: 50 });
    // The end keeps to the middle of the right side, now at x 200 and half of the height 50.
    expect(round(lineEnds(grown.get("line") as SlideLineElement).start)).toEqual([200, 25]);
    const after = turnedBy(elements, a, 90, { x: 50, y: 50 });
    expect(after.get("a")!.rotate).toBe(90);
    // A quarter turn brings the right side to the bottom, and the end goes with it.
    expect(round(lineEnds(after.get("line") as SlideLineElement).start)).toEqual([50, 100]);
  });

  it("are hit near their stroke, not in their whole box", () => {
    const elements = [...elementsOf("below 0 0 400 400"), lineOf({ start: [0, 0], end: [400, 400] })];
    // The point is about 2 from the diagonal. The next one is about 141 away, though inside the
    // line's box, so the shape below is found.
    expect(elementAt(elements, { x: 203, y: 200 }, 4)?.id).toBe("line");
    expect(elementAt(elements, { x: 300, y: 100 }, 4)?.id).toBe("below");
    // With its pull at y 200, the curve passes through 100, 100 halfway along.
    const curve = lineOf({ start: [0, 0], end: [200, 0], curve: [100, 200] });
    expect(elementAt([curve], { x: 100, y: 100 }, 4)).toBe(curve);
  });
});

it("turns a mirrored element the way one sees it", () => {
  const [shape] = elementsOf("a 0 0 100 100");
  const mirrored = { ...shape!, flipH: true, rotate: 20 };
  // Mirroring reverses the sense of the stored angle, so 30 is taken off: 20 - 30 = -10.
  expect(turnedBy([mirrored], new Set(["a"]), 30, { x: 50, y: 50 }).get("a")!.rotate).toBe(-10);
});
