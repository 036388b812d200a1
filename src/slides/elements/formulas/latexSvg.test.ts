/*
 * Checks how SVG drawings of formulas are cleaned, measured, coloured and reduced to a single
 * path. Most cases compare the resulting text itself, so the order of attributes and styles
 * matters in them.
 */
import { expect, it } from "vitest";
import {
  buildLatexSvgFromPath,
  cleanLatexSvg,
  rasterSize,
  readSvgViewBox,
  sanitizeSvg,
  setLatexSvgStroke,
  setSvgColor,
} from "./latexSvg.ts";

/**
 * Extra attributes need a leading space, since they follow the viewBox directly. The xlink
 * namespace is declared so that `xlink:href` can be parsed.
 */
const svg = (content: string, attributes = "") =>
  `<svg xmlns="http://www.w3.org/2000/svg" xmlns:xlink="http://www.w3.org/1999/xlink" viewBox="0 0 20 10"${attributes}>${content}</svg>`;

it.each([
  ["scripts and handlers", svg("<script>x()</script>", ' onload="x()"'), /script|onload/],
  ["pages within it", svg("<foreignObject><p>a</p></foreignObject>"), /foreignObject|<p/],
  ["parts of other files", svg('<use href="https://x.example/a.svg#b"/>'), /x\.example/],
  ["pictures", svg('<image href="https://x.example/a.png"/>'), /x\.example/],
  ["addresses in styles", svg('<path d="M0 0" style="fill:url(https://x.example)"/>'), /x\.example/],
  ["addresses in colours", svg('<path d="M0 0" fill="url(https://x.example)"/>'), /x\.example/],
])("takes %s out of a drawing", (_what, unsafe, gone) => {
  // Without this check an empty result would pass the next one too.
  expect(sanitizeSvg(unsafe)).toContain("<svg");
  expect(sanitizeSvg(unsafe)).not.toMatch(gone);
});

it("keeps what formulas are drawn of, and is nothing for other documents", () => {
  const letters = svg(
    '<defs><path id="g" d="M0 0L1 1"/></defs><g transform="scale(1,-1)"><use xlink:href="#g"/></g>',
  );
  // A reference to a part of the same drawing stays, unlike the one to another file above.
  expect(sanitizeSvg(letters)).toMatch(/<path id="g" d="M0 0L1 1".*scale\(1,-1\).*xlink:href="#g"/);
  expect(sanitizeSvg("<p>a</p>")).toBe("");
});

// The expected text is width, height and then the viewBox. Commas are read like spaces, a viewBox
// of height 0 gives way to the width and height attributes, and with neither the size is 100 by
// 32.
it.each([
  ['viewBox="0,0,200,50"', "200 50 0 0 200 50"],
  ['viewBox="0 0 200 0" width="120px" height="30px"', "120 30 0 0 120 30"],
  ["", "100 32 0 0 100 32"],
])("reads the size of a drawing with %s", (attributes, size) => {
  const holder = document.createElement("div");
  holder.innerHTML = `<svg ${attributes}></svg>`;
  const read = readSvgViewBox(holder.firstElementChild!);
  expect(`${read.width} ${read.height} ${read.viewBox}`).toBe(size);
});

it("gives a drawing one colour, the last one, and a stroke that goes away again", () => {
  const drawn = setSvgColor(
    setSvgColor(svg('<path d="M0 0"/>', ' style="color:red;opacity:1"'), "#00ff00"),
    "#0000ff",
  );
  // Both the red of the start and the green set in between must be gone.
  expect(drawn.match(/color:/g)).toHaveLength(1);
  expect(drawn).toMatch(/style="opacity:1;color:#0000ff"/);
  const bold = setLatexSvgStroke(drawn, 1.5);
  expect(bold).toContain('stroke-width="1.5"');
  // A width of 0 has to give back exactly the text from before the stroke.
  expect(setLatexSvgStroke(bold, 0)).toBe(drawn);
});

it("keeps a path by itself only where it is the whole formula", () => {
  expect(cleanLatexSvg(svg('<path d="M0 0L1 1"/>')).path).toBe("M0 0L1 1");
  // The path alone would lose the scale of its group and stand upside down.
  expect(cleanLatexSvg(svg('<g transform="scale(1,-1)"><path d="M0 0L1 1"/></g>')).path).toBeUndefined();
  // With two paths the key itself is absent, which is stricter than being undefined.
  expect(cleanLatexSvg(svg('<path d="M0 0"/><path d="M1 1"/>'))).not.toHaveProperty("path");
  expect(() => cleanLatexSvg("<p>a</p>")).toThrow("LaTeX SVG 解析失败");
  expect(buildLatexSvgFromPath("M0 0L1 1", [20, 10], "#ff0000", 1)).toMatch(
    /viewBox="0 0 20 10".*d="M0 0L1 1"/,
  );
});

it("makes no picture larger than what can be drawn", () => {
  expect(rasterSize(320, 96, 3)).toEqual([960, 288]);
  // Three times 3000 would be 9000, so both sides stop at 4000.
  expect(rasterSize(3000, 3000, 3)).toEqual([4000, 4000]);
});
