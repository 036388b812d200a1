/*
 * Tries how loose HTML is cut into paragraphs and a list of fonts at its first comma.
 */
import { expect, it } from "vitest";
import { firstFontFamily, normalizeTextContentHtml } from "./looseText.ts";

// A `div` ends the line before it, so the `b` behind one gets its own paragraph; a `br` doesn't.
it.each([
  ["plain", "<p>plain</p>"],
  ['<div style="text-align: center">a</div><b>b</b>', '<p style="text-align: center">a</p><p><b>b</b></p>'],
  ["<h2>a</h2><ul><li>b</li></ul>", "<h2>a</h2><ul><li>b</li></ul>"],
  ["one <b>line</b><br>of words<div>next</div>", "<p>one <b>line</b><br>of words</p><p>next</p>"],
  ["<br>", undefined],
  ["<p></p>", undefined],
  [" <!-- a --> ", undefined],
])("makes paragraphs of %s", (html, paragraphs) => {
  expect(normalizeTextContentHtml(html)).toBe(paragraphs);
});

// Commas within quotes or brackets don't count.
it.each([
  ['"A, B", serif', '"A, B"'],
  ["var(--a, b), c", "var(--a, b)"],
  ["Arial", "Arial"],
])("finds the first font of %s", (families, first) => expect(firstFontFamily(families)).toBe(first));
