/*
 * Checks how `normalizeSvgCode` finds a drawing and its size in what agents write, and that the
 * outcome parses as strict XML, also after `withColors` has put its style inside.
 */
import { expect, test } from "vitest";
import { normalizeSvgCode, withColors } from "./drawing.ts";

test.each([
  ["its view box counts before its size", '<svg viewBox="0 0 100 50" width="300"/>', 100, 50],
  ["one length stands for both", '<svg height="90"></svg>', 90, 90],
  ["a part of the page says nothing", '<svg width="100%"></svg>', 680, 400],
  [
    "words around it, and an end that is still to come",
    'Here: <svg viewBox="0 0 20 10"><g><text>a &nbsp; b',
    20,
    10,
  ],
])("a drawing of an agent: %s", (_case, code, width, height) => {
  const drawing = normalizeSvgCode(code)!;
  expect([drawing.width, drawing.height]).toEqual([width, height]);
  // as a picture it must be well-formed
  const { documentElement: svg } = new DOMParser().parseFromString(drawing.svg, "image/svg+xml");
  // Strict parsing fails on a missing namespace, an open tag or HTML's `&nbsp;`, so the last row
  // shows that all three are mended.
  expect([svg.localName, svg.namespaceURI]).toEqual(["svg", "http://www.w3.org/2000/svg"]);
  expect(svg.getAttribute("viewBox")).toBe(`0 0 ${width} ${height}`);
});

test("one that has only begun can hold the window's colours, too", () => {
  // The HTML parser drops the unfinished `<re`, which leaves an `svg` without children. It still
  // needs a separate end tag, or the style would land behind the closed element.
  const drawing = normalizeSvgCode('<svg viewBox="0 0 20 10"><re')!;
  const { documentElement: svg } = new DOMParser().parseFromString(withColors(drawing), "image/svg+xml");
  expect([drawing.isEmpty, svg.firstElementChild?.localName]).toEqual([true, "style"]);
});

test("without a drawing there is none", () => expect(normalizeSvgCode("graph LR")).toBeNull());
