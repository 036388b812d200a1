/*
 * Checks the .pptx reader on tiny files built in memory. Small helpers write the markup of shapes,
 * pptx() zips it into a deck of one slide, and the tests compare the elements, counts, warnings
 * and errors that come back. The last table skips the zip and gives picture markup straight to
 * parsePictureEffects.
 */
import { strToU8, zipSync } from "fflate";
import { expect, it } from "vitest";
import type { SlideElement } from "#protocol/slides/model.ts";
import { importPPTXFromBuffer, inPoints } from "./importPptx.ts";
import { parsePictureEffects } from "./localPptx/pictures.ts";

/**
 * Office files measure in EMU, 914,400 to the inch; at 96 pixels to the inch that makes 9525 for
 * each pixel.
 */
const px = (value: number) => value * 9525;
const place = (x: number, y: number, width: number, height: number) =>
  `<a:xfrm><a:off x="${px(x)}" y="${px(y)}"/><a:ext cx="${px(width)}" cy="${px(height)}"/></a:xfrm>`;
/**
 * The inner markup lands beside the frame within spPr. A text becomes one bold run of sz 1800,
 * hundredths of a point: 18 points, or 24 pixels.
 */
const shape = (inner: string, text = "") =>
  `<p:sp><p:spPr>${place(10, 20, 200, 100)}${inner}</p:spPr>${text && `<p:txBody><a:p><a:r><a:rPr sz="1800" b="1"/><a:t>${text}</a:t></a:r></a:p></p:txBody>`}</p:sp>`;
const preset = (name: string) => `<a:prstGeom prst="${name}"/>`;
/**
 * Its rId1 is resolved by the slide's relationships in pptx(), which lead to the media file.
 */
const picture =
  '<p:pic><p:blipFill><a:blip r:embed="rId1"/></p:blipFill><p:spPr>' +
  place(0, 0, 9, 9) +
  "</p:spPr></p:pic>";

/**
 * Holds just the parts these tests need, and declares no XML namespaces, so the reader has to do
 * without them. Size and theme are left out unless given.
 */
function pptx(shapes: string, { size = "", theme = "" } = {}) {
  const parts: Record<string, string> = {
    "ppt/presentation.xml": `<p:presentation>${size}</p:presentation>`,
    "ppt/_rels/presentation.xml.rels":
      '<Relationships><Relationship Id="r" Type="x/slide" Target="slides/slide1.xml"/></Relationships>',
    "ppt/slides/slide1.xml": `<p:sld><p:cSld><p:spTree>${shapes}</p:spTree></p:cSld></p:sld>`,
    "ppt/slides/_rels/slide1.xml.rels":
      '<Relationships><Relationship Id="rId1" Type="x/image" Target="../media/a.png"/></Relationships>',
    "ppt/media/a.png": "png",
    ...(theme && { "ppt/theme/theme1.xml": theme }),
  };
  const entries = Object.entries(parts).map(([name, text]) => [name, strToU8(text)]);
  return zipSync(Object.fromEntries(entries)) as Uint8Array<ArrayBuffer>;
}

/**
 * A failed import has no presentation, so the test breaks here and not at a comparison.
 */
const elementsOf = async (shapes: string): Promise<SlideElement[]> =>
  (await importPPTXFromBuffer(pptx(shapes))).presentation!.pages[0]!.elements;

// Font sizes are expected in pixels: 18 points × 96 / 72 = 24. The picture's "cG5n" is base64 for
// the letters "png", the whole content of its media file.
it.each([
  [
    "a frame without a fill is a text",
    shape(`${preset("rect")}<a:noFill/>`, "a"),
    { type: "text", defaultFontSize: 24, content: '<p><span style="font-weight: bold">a</span></p>' },
  ],
  [
    "the number of its page is told from other digits",
    shape(`${preset("rect")}<a:noFill/>`, "3")
      .replace("<a:r>", '<a:fld type="slidenum">')
      .replace("</a:r>", "</a:fld>"),
    { content: expect.stringContaining('<span data-page-number="true">3</span>') },
  ],
  [
    "a filled one is a shape",
    shape(`${preset("rect")}<a:solidFill><a:srgbClr val="FF0000"/></a:solidFill>`, "a"),
    { type: "shape", fill: "#FF0000", text: { align: "center", verticalAlign: "middle" } },
  ],
  [
    "the fill of its line isn't its own",
    shape(`${preset("ellipse")}<a:ln><a:solidFill><a:srgbClr val="FF0000"/></a:solidFill></a:ln>`),
    { fill: "#5b9bd5" },
  ],
  ["a plus has another name here", shape(preset("plus")), { pathFormula: "cross", pptxShapeType: "plus" }],
  [
    "a picture comes along",
    picture,
    { type: "image", src: "data:image/png;base64,cG5n", offlinePendingUpload: true },
  ],
])("%s", async (_, markup, expected) => {
  // Compares just the named fields, but the array must match in length: each markup has to give
  // exactly one element.
  expect(await elementsOf(markup)).toMatchObject([expected]);
});

it("draws letters of 18 points at that size, in boxes and in shapes", async () => {
  const filled = '<a:solidFill><a:srgbClr val="FF0000"/></a:solidFill>';
  const shapes = shape(preset("rect"), "a") + shape(preset("rect") + filled, "b");
  const { presentation } = await importPPTXFromBuffer(pptx(shapes));
  // inPoints turns the 24 of the text box back into 18, while the text within the shape keeps its
  // 24.
  expect(inPoints(presentation!).pages[0]!.elements).toMatchObject([
    { type: "text", defaultFontSize: 18 },
    { type: "shape", text: { defaultFontSize: 24 } },
  ]);
});

it("keeps a photo beneath its words, and counts what it can't draw", async () => {
  // The upper-case ending has to come off the name too. The custom shape counts as unsupported yet
  // stays among the elements, with a warning that it's shown as a rectangle.
  const read = await importPPTXFromBuffer(pptx(picture + shape("<a:custGeom/>")), "Trip.PPTX");
  expect(read.presentation).toMatchObject({ name: "Trip", canvasWidth: 1280, preset: "16:9" });
  expect(read.presentation!.pages[0]!.elements.map(({ type }) => type)).toEqual(["image", "shape"]);
  expect(read.stats).toEqual({ totalSlides: 1, totalElements: 3, unsupportedElements: 1, mediaFiles: 1 });
  expect(read.warnings).toEqual(["部分形状以矩形显示"]);
});

// Two kinds of failure, both answered and not thrown: a sound zip without a presentation, and nine
// zero bytes that are no zip. The 200,000 open tags must be read without searching the rest of the
// text anew for each, or the test would run out of time.
it("says what is wrong with a file, also with one made to hold it up", async () => {
  expect(await importPPTXFromBuffer(zipSync({ a: strToU8("a") }) as Uint8Array<ArrayBuffer>)).toEqual({
    success: false,
    error: "无效的 PPTX 文件：缺少 presentation.xml",
  });
  expect((await importPPTXFromBuffer(new Uint8Array(9))).error).toMatch(/^PPTX 解析失败: /);
  // a great many that begin, and one end
  expect(await elementsOf(`${"<p:sp><a:p>".repeat(200_000)}</p:sp>`)).toEqual([]);
});

// How the numbers come about: t="10000" is in thousandths of a percent, so a tenth is cut off the
// top. The radius is the preset's usual 16.667% of the shorter side, 100, rounded to 17. A
// distance of 38100 EMU is 4 pixels, and 5400000 is 90° in sixty-thousandths of a degree, straight
// down, so h is 0 and v is 4.
it.each([
  [
    '<a:srcRect t="10000"/>',
    {
      clip: {
        shape: "rect",
        range: [
          [0, 0.1],
          [1, 0.1],
          [1, 1],
          [0, 1],
        ],
      },
    },
  ],
  ['<a:srcRect t="10000"/><a:prstGeom prst="ellipse"/>', { clip: { shape: "ellipse", range: [] } }],
  ['<a:prstGeom prst="roundRect"/>', { radius: 17 }],
  ["<a:duotone/>", { filters: { sepia: 0.8, saturate: 1.5 } }],
  ['<a:outerShdw dist="38100" dir="5400000"/>', { shadow: { h: 0, v: 4, blur: 0, color: "#000000" } }],
])("reads the looks of a picture: %s", (markup, expected) => {
  // Unlike toMatchObject, toEqual also fails on an effect that the markup didn't ask for.
  expect(parsePictureEffects(markup, 200, 100)).toEqual(expected);
});
