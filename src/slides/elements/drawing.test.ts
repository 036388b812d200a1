/*
 * Checks the small calculations behind drawn elements: dashes, shape handles, mouse ways, font
 * lists, mirrored words, list marks and boxes of text. The cases share no data, and only the one
 * for fonts changes a global, which it puts back at its end.
 */
import { expect, it, vi } from "vitest";
import { flipTransform, wordsTransform } from "#protocol/slides/appearance.ts";
import { presetShapeFormulas } from "#protocol/slides/shapes/formulas.ts";
import { adjustedValue, handlePlace } from "./shapes/adjust.ts";
import { dashArray } from "./strokes.ts";
import { wayAlong } from "./followMouse.ts";
import { drawnFontFamily, storedFontFamily } from "./fonts.ts";
import { boxWithLength } from "./text/fit.ts";
import { MARKED_LISTS, styleOfBullets } from "./text/bullets.ts";

// The third column is the length of a dot and comes back unchanged where the style has dots. A
// solid line has no dashes at all, hence undefined.
it.each([
  ["dotted", 3, 3, "3 6"],
  ["dashed", 2, 0.01, "6 3"],
  ["longDashDot", 1, 0.01, "8 2 0.01 2"],
  ["solid", 3, 3, undefined],
] as const)("draws a %s line of width %d", (style, width, dot, dashes) => {
  expect(dashArray(style, width, dot)).toBe(dashes);
});

it("moves the handle of a shape as far as the mouse", () => {
  const size = { width: 200, height: 100 };
  // A quarter of the shorter side, 100, is 25 from both edges.
  expect(handlePlace("topLeft", 0.25, size)).toEqual([25, 25]);
  // 40 pixels of the screen at a zoom of 2
  expect(adjustedValue(presetShapeFormulas["roundRect"]!, 0, 0.25, [20, 0], size)).toBeCloseTo(0.35);
  // However far the handle is pulled, the value stops at 0.5.
  expect(adjustedValue(presetShapeFormulas["roundRect"]!, 0, 0.25, [900, 0], size)).toBe(0.5);
});

it("follows the mouse along the sides of what is turned and mirrored", () => {
  // The flip makes 20 of -20, the zoom makes it 10, and turning back by 90 degrees points it
  // upwards as -10. Rounding removes what the sine and cosine leave over.
  const { x, y } = wayAlong({ rotate: 90, flipH: true }, [-20, 0], 2);
  expect([x, y].map(Math.round)).toEqual([0, -10]);
});

it("draws a text's fonts by the deck's own names, and keeps the plain ones", () => {
  const drawn = drawnFontFamily(`Consolas, 'Microsoft YaHei', monospace`);
  // The list already ends in a generic name, so no substitutes are added.
  expect(drawn).toBe(`"deck-Consolas", "Consolas", "deck-Microsoft YaHei", "Microsoft YaHei", monospace`);
  expect(storedFontFamily(drawn)).toBe(`"Consolas", "Microsoft YaHei", monospace`);
  // without a last resort a browser takes a font that looks like nothing in the deck
  expect(drawnFontFamily("Cambria")).toMatch(/^"deck-Cambria", "Cambria", .*, serif, .*, sans-serif$/);
  // Everything from the marker "deck-else" on is cut off, so substitutes don't get into the stored
  // text.
  expect(storedFontFamily(drawnFontFamily("Cambria"))).toBe(`"Cambria"`);
  // the same sign is written differently there
  vi.stubGlobal("document", { documentElement: { lang: "ja-JP" } });
  // The order counts: the font for the page's language must come before the general one.
  expect(drawnFontFamily("Cambria")).toMatch(/"Yu Gothic".*"Noto Sans SC"/);
  vi.unstubAllGlobals();
});

it.each([{ flipH: true }, { flipV: true }, { flipH: true, flipV: true }, {}])(
  "mirrors no words in an element with %j",
  (element) => {
    // Each -1 mirrors once, so an even number over both transforms leaves the words readable.
    // Without a flip the match is null, which counts as none.
    const mirrored = `${flipTransform(element)} ${wordsTransform(element)}`.match(/-1/g) ?? [];
    expect(mirrored.length % 2).toBe(0);
  },
);

it("numbers lists by the letters that they ask for", () => {
  const { body } = new DOMParser().parseFromString(
    '<ol type="A"><li>a</li></ol><ul data-bullet-color="#f00"><li>b</li></ul><ol><li>c</li></ol>',
    "text/html",
  );
  // The third list has neither a type nor a colour, so the selector passes it over and two styles
  // remain.
  expect([...body.querySelectorAll(MARKED_LISTS)].map(styleOfBullets)).toEqual([
    "--bullet-numbers: upper-alpha",
    "--bullet-color: #f00",
  ]);
});

it("a box whose lines run downwards grows away from its first line", () => {
  const box = { x: 100, width: 60 };
  // The right edge stays at 160: 100 + 60 before, 70 + 90 after.
  expect(boxWithLength({ ...box, vertical: true }, 90)).toEqual({ x: 70, width: 90 });
  expect(boxWithLength(box, 90)).toEqual({ height: 90 });
});
