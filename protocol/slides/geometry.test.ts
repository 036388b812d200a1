/*
 * Pins down the number work beneath slides with exact values: rounding, translucent colours, page
 * scale, letter sizes, and the boxes and paths of lines. The cases call pure helpers directly and
 * compare what they return. The line cases spread one shared `line` into variants and never change
 * it, so their order doesn't matter.
 */
import { describe, expect, it } from "vitest";
import { colorWithOpacity, fitCanvasScale, flipTransform } from "./appearance.ts";
import { buildLinePath, fitLineToBox, type LineGeometry, normalizeLineBox } from "./lines.ts";
import { pointsOf, roundTo, sizeFrom } from "./units.ts";
import { toShapeElement, toTextElement } from "./records/elements.ts";

// Halves go up, so -2.5 gives -2. `toBe` tells -0 from 0, so -0.0001 must give a plain 0. 1e307
// has to survive although scaling it by 1000 would overflow.
it.each([
  [1.23456, 3, 1.235],
  [2.5, 0, 3],
  [-2.5, 0, -2],
  [-0.0001, 3, 0],
  [Infinity, 3, 0],
  [1e307, 3, 1e307],
])("rounds %d to %d decimals", (value, decimals, rounded) => {
  expect(roundTo(value, decimals)).toBe(rounded);
});

// The opacity given replaces the colour's own: 0.9 with 0.25 gives 0.25, not 0.225.
it.each([
  ["#abc", 0.5, "rgba(170,187,204,0.5)"],
  ["#11223380", 0.5, "rgba(17,34,51,0.5)"],
  ["rgba(1, 2, 3, 0.9)", 0.25, "rgba(1,2,3,0.25)"],
  ["red", 0.5, "red"],
  ["#000000", 1.2, "#000000"],
  ["#000000", -1, "rgba(0,0,0,0)"],
])("lets %s shine through at %d", (color, opacity, result) => {
  expect(colorWithOpacity(color, opacity)).toBe(result);
});

it("fits a page into its place, never beyond its size", () => {
  expect(fitCanvasScale(0, 500, 1280, 720)).toBe(1);
  expect(fitCanvasScale(2000, 1000, 1280, 720)).toBe(1);
  // Some room stays free around the page, since 760 / 1280 alone would be about 0.59.
  expect(fitCanvasScale(760, 1000, 1280, 720)).toBe(0.5);
  expect(flipTransform({ flipH: true, flipV: true })).toBe("scaleX(-1) scaleY(-1)");
});

it("counts letters in points, also where a deck counts pixels", () => {
  const shape = toShapeElement({ text: { content: "A", defaultFontSize: 24 } });
  // 24 pixels are 18 points, at 0.75 points each; a text element's size is in points already.
  expect(pointsOf(shape)).toBe(18);
  expect(pointsOf(toTextElement({ defaultFontSize: 18 }))).toBe(18);
  expect([sizeFrom(18, { type: "shape" }), sizeFrom(18, { type: "text" })]).toEqual([24, 18]);
});

describe("lines", () => {
  const line: LineGeometry = { x: 0, y: 0, start: [10, 10], end: [110, 10], lineWidth: 2 };

  it("get a box around their stroke without moving", () => {
    // 8.667 + 1.333 is still 10, where the line started.
    expect(normalizeLineBox(line)).toEqual({
      x: 8.667,
      y: 8.667,
      width: 102.667,
      height: 2.667,
      lineWidth: 2,
      start: [1.333, 1.333],
      end: [101.333, 1.333],
    });
    // Rounding may shift the first results, so stability is asked only after two passes.
    const again = normalizeLineBox(normalizeLineBox({ ...line, end: [60, 90], curve: [0, 40] }));
    expect(normalizeLineBox(again)).toEqual(again);
  });

  it("are drawn by the bends they have", () => {
    const bent = { ...line, start: [0, 0], end: [10, 10] } as LineGeometry;
    expect(buildLinePath(bent)).toBe("M 0 0 L 10 10");
    expect(buildLinePath({ ...bent, broken: [0, 10] })).toBe("M 0 0 L 0 10 L 10 10");
    expect(buildLinePath({ ...bent, broken2: [5, 0] })).toBe("M 0 0 L 5 0 L 5 5 L 10 10");
    expect(buildLinePath({ ...bent, curve: [5, 0] })).toBe("M 0 0 Q 5 0, 10 10");
    // With both kinds of bend set, `cubic` wins.
    const cubic: LineGeometry = {
      ...bent,
      curve: [5, 0],
      cubic: [
        [1, 2],
        [3, 4],
      ],
    };
    expect(buildLinePath(cubic)).toBe("M 0 0 C 1 2, 3 4, 10 10");
  });

  it("are scaled by their box", () => {
    const upright = fitLineToBox({ ...line, end: [10, 60] }, 5, 6, 40, 100);
    expect(upright).toMatchObject({ x: 5, y: 6, width: 40, height: 100 });
    // A line without breadth isn't stretched sideways: scaling by 40 / 2.667 would put it at 20.
    expect([upright.start[0], upright.end[0]].map((x) => roundTo(x))).toEqual([1.333, 1.333]);
  });
});
