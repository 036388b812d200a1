/*
 * Checks the preset shapes from their names to their drawn paths. Names and keypoints are taken to
 * office files and back, and each formula is drawn at sizes and keypoints at the edge of what it
 * must bear. Several tests loop over the table of formulas itself, so a new shape is covered as
 * soon as it is added, and must also survive the way into office files.
 */
import { expect, it } from "vitest";
import { adjustedShapeOf, keypointsOfShape } from "./adjustments.ts";
import { presetShapeFormulas } from "./formulas.ts";
import { ooxmlShapeFromPreset, presetFromOoxmlShape } from "./names.ts";
import { getPresetShapePath, shapeMenuPresets } from "./shapes.ts";
import { wordsAreaOf } from "./wordsArea.ts";

it.each([
  ["round_2_same_rect", "roundRect", [0.1, 0, 0, 0.1]],
  ["round2SameRect", "roundRect", [0.1, 0, 0, 0.1]],
  ["round2DiagRect", "roundRect", [0.1, 0, 0.1, 0]],
  ["RIGHT_ARROW", "rightArrow", presetShapeFormulas["rightArrow"]!.defaultValue],
  ["RightArrow", "rightArrow", presetShapeFormulas["rightArrow"]!.defaultValue],
  ["snipRoundRect", "cutRect", presetShapeFormulas["cutRect"]!.defaultValue],
  [" plus ", "cross", presetShapeFormulas["cross"]!.defaultValue],
  ["ellipse", "ellipse", undefined],
])("knows the office shape %s", (name, pathFormula, keypoints) => {
  // A row without keypoints expects the field to be missing, as for shapes that can't be adjusted.
  expect(presetFromOoxmlShape(name)).toEqual({ pathFormula, ...(keypoints && { keypoints }) });
});

// Capitals without an underscore lose only their first one, so "RECT" becomes "rECT" and matches
// nothing. "constructor" would be found on any object if the lookup didn't ask for own keys.
it.each(["RECT", "wave", "constructor", "roundRectSingle", " ", undefined])(
  "knows no office shape %s",
  (name) => {
    expect(presetFromOoxmlShape(name)).toBeUndefined();
  },
);

it("gives each shape back under a name that comes in as itself or its like", () => {
  for (const formula of Object.keys(presetShapeFormulas))
    expect(presetFromOoxmlShape(ooxmlShapeFromPreset(formula)), formula).toBeDefined();
  expect(ooxmlShapeFromPreset("roundRectSingle")).toBe("round1Rect");
  expect(ooxmlShapeFromPreset("toString")).toBeUndefined();
});

it("brings keypoints into office files and back", () => {
  const ownOutline = ["callout1", "callout2"];
  for (const [formula, { defaultValue }] of Object.entries(presetShapeFormulas)) {
    // Moved off the defaults, so that a setting lost on the way shows up instead of being hidden
    // by the standard value.
    const keypoints = defaultValue.map((value) => value - 0.05);
    const written = adjustedShapeOf(formula, keypoints);
    if (ownOutline.includes(formula)) expect(written).toBeUndefined();
    else if (keypoints.length > 0) {
      const { shape, adjustments } = written!;
      const read = keypointsOfShape(shape, (name, standard) => (adjustments[name] ?? standard) / 100_000)!;
      // The single round corner is read back as four radii, with its own in the last place, the
      // top right.
      const drawn = formula === "roundRectSingle" ? [0, 0, 0, ...keypoints] : keypoints;
      read.forEach((keypoint, at) => expect(keypoint, formula).toBeCloseTo(drawn[at]!, 4));
    } else expect(written!.adjustments).toEqual({});
  }
  expect(adjustedShapeOf("rightArrow", [0.25, 0.5])).toEqual({
    shape: "rightArrow",
    adjustments: { adj1: 50_000, adj2: 50_000 },
  });
  expect(adjustedShapeOf("roundRect", [0.1, 0.2, 0.1, 0.2])?.shape).toBe("round2DiagRect");
  expect(adjustedShapeOf("roundRect", [0, 0, 0, 0.3])).toEqual(adjustedShapeOf("roundRectSingle", [0.3]));
  expect(adjustedShapeOf("roundRect", [0.1, 0.2, 0.3, 0.4])).toBeUndefined();
});

it.each(Object.entries(presetShapeFormulas))(
  "draws %s within its box, whatever its keypoints",
  (name, preset) => {
    const { formula, defaultValue, range = [], relative = [] } = preset;
    expect([range.length, relative.length]).toEqual(Array(2).fill(defaultValue.length));
    // The last list is out of range on purpose, and longer than some shapes need; each formula has
    // to limit it by itself.
    const extremes = [defaultValue, range.map(([min]) => min), range.map(([, max]) => max), [NaN, 9, -9, 9]];
    for (const [width, height] of [
      [200, 100],
      [30, 400],
      [1, 1],
      [0, 0],
    ] as const)
      for (const keypoints of extremes) {
        const path = formula(width, height, keypoints);
        // Also catches NaN, which a box of no size would bring out of a division by zero, as its
        // letters don't match.
        expect(path).toMatch(/^M [-\d. ]+(?: [LC] [-\d., ]+)+ Z$/);
        // only where a curve ends lies on the outline
        const ends = [...path.matchAll(/([-\d.]+) ([-\d.]+) (?=[LCZ])/g)].map(([, x, y]) => [
          Number(x),
          Number(y),
        ]);
        for (const [x, y] of ends as [number, number][]) {
          expect(x, `${name} ${path}`).toBeGreaterThanOrEqual(0);
          expect(y, `${name} ${path}`).toBeGreaterThanOrEqual(0);
          // Leaves room for the rounding of written coordinates.
          expect(x, `${name} ${path}`).toBeLessThanOrEqual(width + 0.001);
          expect(y, `${name} ${path}`).toBeLessThanOrEqual(height + 0.001);
        }
      }
  },
);

it("draws what has no formula as it is stored, else as a box", () => {
  expect(getPresetShapePath(undefined, "", 100, 50)).toBe("M 0 0 L 100 0 L 100 50 L 0 50 Z");
  expect(getPresetShapePath("valueOf", "M 0 0 L 1 1", 100, 50)).toBe("M 0 0 L 1 1");
  const presets = Object.values(shapeMenuPresets).flat();
  // Names are counted once over all groups of the menu, so a name used twice makes the number fall
  // short.
  expect(new Set(presets.map(({ name }) => name)).size).toBe(31);
});

it.each([
  ["rect", [0, 0, 0, 0]],
  ["ellipse", [15, 29, 15, 29]],
  // in the shaft, and on into the head
  ["rightArrow", [25, 25, 25, 0]],
  ["constructor", [0, 0, 0, 0]],
])("knows where words lie in a shape of office programs: %s", (formula, sides) => {
  // For the arrow, the shaft leaves 25 above and below. The head is 50 long, and its slope meets
  // the shaft's upper edge at x = 175, which leaves 25 on the right.
  const { top, right, bottom, left } = wordsAreaOf(formula, undefined, 200, 100);
  expect([top, right, bottom, left].map(Math.round)).toEqual(sides);
});
