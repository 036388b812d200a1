/*
 * Checks how `colorIn` resolves and changes the colours of a fill, by the exact CSS text it
 * returns.
 */
import { expect, test } from "vitest";
import { colorIn } from "./colors.ts";
import { parseXml } from "./xml.ts";

const PALETTE = new Map([
  ["tx1", "#000000"],
  ["accent1", "#4472c4"],
]);

// Half of accent1's lightness, 0.518, is 0.259, which gives 32 56 100.
test.each([
  ['<a:srgbClr val="146e5a"/>', "rgb(20 110 90)"],
  ['<a:schemeClr val="tx1"><a:tint val="75000"/></a:schemeClr>', "rgb(136 136 136)"],
  ['<a:schemeClr val="accent1"><a:lumMod val="50000"/></a:schemeClr>', "rgb(32 56 100)"],
  [
    '<a:schemeClr val="accent1"><a:lumMod val="40000"/><a:lumOff val="60000"/></a:schemeClr>',
    "rgb(180 199 231)",
  ],
  ['<a:schemeClr val="accent1"><a:alpha val="50000"/></a:schemeClr>', "rgb(68 114 196 / 0.5)"],
  ['<a:schemeClr val="phClr"/>', "rgb(255 0 0)"],
  ['<a:schemeClr val="unknown"/>', undefined],
  ["<a:noFill/>", undefined],
])("%s is %s, as office programs mix it", (color, expected) => {
  // The prefix must be declared for the XML to parse; `colorIn` looks at local names only.
  const fill = parseXml(`<a:solidFill xmlns:a="http://a">${color}</a:solidFill>`);
  expect(colorIn(fill, PALETTE, "#ff0000")).toBe(expected);
});
