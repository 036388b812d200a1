import { expect, test } from "vitest";
import { clampPdfPage, getPdfPageLayout, resolvePdfToolbarPage } from "./pageLayout.ts";

const PAGE = { w: 600, h: 800 };

test.each([
  ["has room", 648, 1.5, [600, 800, 900, 1200]],
  ["has little room", 348, 1, [300, 400, 300, 400]],
  ["has more room than it needs", 2_000, 1, [600, 800, 600, 800]],
  ["has none", 0, 0.1, [1, 1, 1, 1]],
])("a page that %s", (_, width, zoom, expected) => {
  expect(Object.values(getPdfPageLayout(width, PAGE, zoom))).toEqual(expected);
});

test("a page number always leads to a page", () => {
  const asked = [0, 12.7, Number.NaN, 3.9].map((page) => clampPdfPage(page, 10));
  expect(asked).toEqual([1, 10, 1, 3]);
  expect(clampPdfPage(3, 0)).toBe(1);
  expect([4, 10].map((startIndex) => resolvePdfToolbarPage({ startIndex }, 10))).toEqual([5, 10]);
  expect(resolvePdfToolbarPage({ startIndex: 4 }, 0)).toBe(1);
});
