/*
 * Exports small decks, unzips the result and looks at the XML of its parts, so that the whole way
 * from a deck to a PPTX file is tried. Raw pages go through deckOf, which makes a full deck of
 * them, and partsOf, which gives back the bytes, the part names and a reader. Where the package as
 * a whole matters, faultsOfPptx has to find nothing in the bytes; where a single value matters, a
 * piece of XML is looked for.
 */
import { readFileSync } from "node:fs";
import { strFromU8, unzipSync } from "fflate";
import { expect, it, vi } from "vitest";
import type { Presentation } from "#protocol/slides/model.ts";
import { projectToPresentation } from "#protocol/slides/record.ts";
import { chance, randomDeck } from "#protocol/slides/testing.ts";
import { faultsOfPptx } from "../../../../tests/ooxml.ts";
import { exportPresentationToPptx } from "./exportPresentation.ts";

/**
 * The theme has a single colour, so accent1 is #112233 in the decks made here; the tests of theme
 * colours count on that.
 */
const deckOf = (pages: object[]): Presentation =>
  projectToPresentation({ id: "d", name: "Trial", theme: { themeColors: ["#112233"] }, pages });

async function partsOf(deck: Presentation) {
  const file = new Uint8Array(await (await exportPresentationToPptx(deck)).arrayBuffer());
  const parts = unzipSync(file);
  return { file, names: Object.keys(parts), read: (name: string) => strFromU8(parts[`ppt/${name}`]!) };
}

const box = { x: 0, y: 0, width: 96, height: 96 };
/**
 * What comes as more is spread last, so it can override the fill, the path and even the type.
 */
const star = (id: string, more = {}) => ({
  ...box,
  id,
  type: "shape",
  pathFormula: "star5",
  fill: "#ff0000",
  ...more,
});

it("writes decks of any kind so that office programs ask nothing", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => undefined);
  // The seeds are fixed, so a deck that fails can be made again from the number in its message.
  for (let seed = 1; seed <= 25; seed++) {
    const deck = randomDeck(chance(seed));
    // what has to be painted needs a real browser
    const pages = deck.pages.map((page) => ({
      ...page,
      elements: page.elements.filter(({ type }) => !/^(?:image|latex|video|audio)$/.test(type)),
      masterElements: [],
    }));
    const { file } = await partsOf({ ...deck, pages });
    expect(faultsOfPptx(file), `deck ${seed}`).toEqual([]);
  }
});

it("holds sizes and places that nobody can see within what the format knows", async () => {
  // These numbers are finite, yet 1.7e308 is close to the largest that a double holds: multiplied
  // by 9525, the EMUs in a pixel, it would be Infinity.
  const elements = [
    star("far", { x: 1.7e308, rotate: 1e300 }),
    star("flat", { width: -5, height: 1e9 }),
    star("line", { type: "line", start: [0, 0], end: [400, 0], x: -1e300 }),
  ];
  expect(faultsOfPptx((await partsOf(deckOf([{ elements }]))).file)).toEqual([]);
});

// Each row holds an element and the XML its slide must contain. 99,999 pixels would be about
// 75,000 points, but the line stops at 1584, which at 12,700 EMUs each makes 20116800. The line
// height of 9999 points stops at 1584 too, written in hundredths. A column gap of 10 pixels is 10
// × 9525 = 95250 EMUs, and a list starting at 99999 is held at 32767.
it.each([
  [star("a", { outline: { width: 99_999, color: "#000000" } }), '<a:ln w="20116800">'],
  [
    star("a", { fillThemeKey: "accent1", fillThemeTransforms: { gray: 1, tint: 5 } }),
    '<a:gray/><a:tint val="100000"/>',
  ],
  [
    { ...box, id: "a", type: "text", content: '<p style="line-height:9999pt">A</p>' },
    '<a:spcPts val="158400"/>',
  ],
  // in its own shape, words that came from an office program keep their distances
  [
    star("a", {
      pathFormula: "ellipse",
      pptxShapeType: "ellipse",
      text: { content: "<p>several words</p>", margin: { top: 0, right: 1, bottom: 2, left: 3 } },
    }),
    'prst="ellipse"',
  ],
  // white words need the ground that they have on the page
  [{ ...box, id: "a", type: "table", data: [["A"]], theme: { headerRow: true } }, 'val="4472C4"'],
  [
    { ...box, id: "a", type: "text", content: "<p>A</p>", columns: 2, columnGap: 10 },
    'numCol="2" spcCol="95250"',
  ],
  [star("a", { text: { content: "<p>A</p>", columns: 3 } }), 'numCol="3" spcCol="0"'],
  [{ ...box, id: "a", type: "text", content: '<ol start="99999"><li><p>A</p></li></ol>' }, 'startAt="32767"'],
])("writes what the format knows: %#", async (element, written) => {
  expect((await partsOf(deckOf([{ elements: [element] }]))).read("slides/slide1.xml")).toContain(written);
});

it("leaves out what a text box says in which nobody has written, in whatever language", async () => {
  const source: unknown = JSON.parse(readFileSync("src/locales/source/kivslide/insert.json", "utf8"));
  const { note: _note, ...texts } = (source as Record<string, Record<string, string>>)["insert.defaultText"]!;
  const elements = [...Object.values(texts), "Pier 4"].map((words, at) => ({
    ...box,
    id: `t${at}`,
    type: "text",
    content: `<p>${words}</p>`,
  }));
  const { file, read } = await partsOf(deckOf([{ elements }]));
  // The default texts have to vanish together with their runs; "Pier 4" shows that other words
  // stay.
  expect(read("slides/slide1.xml").match(/<a:t>.*?<\/a:t>/g)).toEqual(["<a:t>Pier 4</a:t>"]);
  expect(faultsOfPptx(file)).toEqual([]);
});

it("names a colour of the theme only where that is the one on the page", async () => {
  const words = (color: string) => ({
    defaultColor: color,
    defaultColorThemeKey: "accent1",
    content: `<p>A<span style="color: ${color}" data-theme-color-key="accent1">B</span></p>`,
  });
  const colored = (color: string) => [
    star("a", { fill: color, fillThemeKey: "accent1", text: words(color) }),
    star("b", { outline: { width: 1, color, themeKey: "accent1" } }),
    { ...box, ...words(color), id: "t", type: "text" },
    { ...box, id: "l", type: "line", start: [0, 0], end: [9, 9], color, colorThemeKey: "accent1" },
    { ...box, id: "c", type: "table", data: [[{ text: "A", style: { color, colorThemeKey: "accent1" } }]] },
  ];
  // The first page uses #112233, which is accent1 in this theme. The second names accent1 as well
  // but shows #c00000, so the key no longer fits: no scheme colour may stand there, and the colour
  // itself is written in those places.
  const { read } = await partsOf(
    deckOf([{ elements: colored("#112233") }, { elements: colored("#c00000") }]),
  );
  const count = (page: number, text: string) => read(`slides/slide${page}.xml`).split(text).length - 1;
  const names = [1, 2].map((page) => count(page, 'schemeClr val="accent1"'));
  expect(names).toEqual([9, 0]);
  expect(count(2, 'srgbClr val="C00000"')).toBeGreaterThanOrEqual(9);
});

it("has one title on a page, and none beneath it, where no page would show it", async () => {
  const title = { ...box, type: "text", textType: "title", content: "<p>A</p>" };
  const elements = [
    { ...title, id: "a" },
    { ...title, id: "b" },
  ];
  // Of two titles on the page one may be a placeholder, and the third, on the master, may not be
  // one in the layout made from it.
  const { read } = await partsOf(deckOf([{ elements, masterElements: [{ ...title, id: "m" }] }]));
  expect(read("slides/slide1.xml").match(/<p:ph /g)).toHaveLength(1);
  expect(read("slideLayouts/slideLayout2.xml")).not.toContain("<p:ph ");
});

it("keeps the middle of a round gradient", async () => {
  const colors = [{ color: "#ff0000" }, { color: "#0000ff" }];
  // The centre becomes insets in thousandths of a percent: 0.2 gives 20000 on the left and the
  // remaining 80000 on the right, 0.3 gives 30000 at the top and 70000 at the bottom.
  const gradient = { type: "radial", center: { x: 0.2, y: 0.3 }, colors };
  const { read } = await partsOf(deckOf([{ elements: [star("a", { gradient })] }]));
  expect(read("slides/slide1.xml")).toContain('<a:fillToRect l="20000" t="30000" r="80000" b="70000"/>');
});

it("shows words as faintly as the object in which they stand", async () => {
  const text = { ...box, id: "t", type: "text", opacity: 0.4, content: "<p>A</p>", defaultColor: "#112233" };
  const { read } = await partsOf(deckOf([{ elements: [text] }]));
  expect(read("slides/slide1.xml")).toMatch(
    /<a:rPr.*<a:srgbClr val="112233"><a:alpha val="40000"\/>.*<a:t>A/,
  );
});

it("says of each page what its writer alone doesn't know", async () => {
  // The second stop is half transparent by itself: hex 80 is 128 of 255, about 0.50196. Together
  // with the opacity of 0.5 on star a this makes 0.25098, the alpha of 25098 expected below.
  const gradient = {
    type: "linear",
    rotate: 45,
    colors: [
      { pos: 0, color: "#ff0000" },
      { pos: 1, color: "#0000ff80" },
    ],
  };
  // The second page gets the same logo under another id. Ids must not count when masters are
  // compared, or a third layout would be written.
  const master = [star("logo", { fill: "#112233", fillThemeKey: "accent1" })];
  const { file, names, read } = await partsOf(
    deckOf([
      {
        masterElements: master,
        background: { type: "gradient", gradient },
        turningMode: "scaleX",
        notes: "Say\nthis",
        elements: [
          star("a", { groupId: "g", gradient, opacity: 0.5 }),
          star("b", { groupId: "g", rotate: 30, flipH: true }),
          star("c", { visible: false, link: { type: "slide", target: "page-2" } }),
          {
            ...box,
            id: "t",
            type: "text",
            content: "<p>Title &amp; more</p>",
            textType: "title",
            name: "My title",
          },
        ],
        animations: [
          { id: "1", elId: "a", type: "in", effect: "fadeIn", duration: 500, trigger: "click" },
          { id: "3", elId: "b", type: "in", effect: "fadeIn", duration: 500, trigger: "meantime" },
          { id: "2", elId: "t", type: "out", effect: "zoomOut", duration: 300, trigger: "auto" },
        ],
      },
      { masterElements: master.map((each) => ({ ...each, id: "copy" })), slide_type: "hidden", elements: [] },
    ]),
  );
  expect(faultsOfPptx(file)).toEqual([]);
  const first = read("slides/slide1.xml");
  expect(first).toMatch(/<p:bgPr><a:gradFill/);
  // Star b is turned by 30 degrees and mirrored, which is written as a flip with 330 degrees: 330
  // × 60000 = 19800000.
  expect(first).toMatch(
    /<p:grpSp>.*name="Group".*<a:gradFill.*<a:alpha val="25098"\/>.*rot="19800000" flipH="1".*<\/p:grpSp>/,
  );
  expect(first).toMatch(
    /name="Shape" hidden="1"><a:hlinkClick r:id="rId\d+" action="ppaction:\/\/hlinksldjump"/,
  );
  expect(first).toContain('name="My title"');
  expect(first).toContain("Title &amp; more");
  expect(first).toContain('<p:split orient="horz" dir="out"/></p:transition><p:timing>');
  // nothing moves within a group, which comes as a whole
  const groupId = /<p:grpSp><p:nvGrpSpPr><p:cNvPr id="(\d+)"/.exec(first)![1]!;
  // Stars a and b both fade in, b at the same time as a. One entrance is left of the two, and its
  // target is the id of their group.
  expect(first.match(/presetClass="entr"/g)).toHaveLength(1);
  expect(/presetClass="entr".*?spid="(\d+)"/.exec(first)![1]).toBe(groupId);
  // one click: it fades in, and the other one leaves when that has ended
  expect(first.match(/delay="indefinite"/g)).toHaveLength(1);
  expect(first).toMatch(/delay="500".*presetID="23" presetClass="exit".*filter="box\(in\)"/);
  expect(read("slides/slide2.xml")).toContain('show="0"');
  expect(read("notesSlides/notesSlide1.xml")).toContain("<a:t>this</a:t>");
  expect(read("theme/theme1.xml")).toContain('<a:accent1><a:srgbClr val="112233"/>');
  // what lies behind both pages stands in the file once
  expect(names.filter((name) => /slideLayout\d+\.xml$/.test(name))).toHaveLength(2);
  expect(read("slideLayouts/slideLayout2.xml")).toContain('<a:schemeClr val="accent1"/>');
});

it("lets lines hold on to their shapes, also with a bend that office programs know", async () => {
  // The corner in broken decides the sites. With [200, 0] a line runs right and then down: it
  // leaves a at the right side, site 3, and enters b at the top, site 0. With [0, 96] it runs down
  // and then right, from the bottom, site 2, to the left side, site 1. The point [100, 20] is no
  // corner of the box between the ends, so the third line is no connector.
  const ends = { ...box, type: "line", start: [0, 0], end: [200, 96], fromId: "a", toId: "b" };
  const elements = [
    star("a", { pathFormula: "rect" }),
    star("b", { pathFormula: "rect", x: 296, y: 192 }),
    { ...ends, id: "level", x: 96, y: 48, broken: [200, 0] },
    { ...ends, id: "upright", x: 48, y: 96, broken: [0, 96] },
    { ...ends, id: "free", x: 96, y: 48, broken: [100, 20] },
  ];
  const { file, read } = await partsOf(deckOf([{ elements }]));
  expect(faultsOfPptx(file)).toEqual([]);
  const lines = read("slides/slide1.xml").match(/<p:cxnSp>.*?<\/p:cxnSp>/g)!;
  expect(lines).toHaveLength(2);
  expect(lines[0]).toMatch(/<a:stCxn id="2" idx="3"\/><a:endCxn id="3" idx="0"\/>.*<a:xfrm><a:off/);
  expect(lines[1]).toMatch(/<a:stCxn id="2" idx="2"\/><a:endCxn id="3" idx="1"\/>.*rot="16200000" flipH="1"/);
});

it.each([
  [false, '<c:axId val="111"/><c:axId val="222"/></c:lineChart><c:catAx>'],
  [true, '<c:axId val="333"/><c:axId val="444"/></c:lineChart><c:catAx>'],
])("writes lines over bars, with an axis of their own: %s", async (hasLineAxis, written) => {
  // Growth is the series drawn as a line. Without an axis of its own it refers to axes 111 and
  // 222, with one to a second pair, 333 and 444.
  const data = { labels: ["A"], legends: ["Sold", "Growth"], series: [[1], [2]] };
  const chart = { ...box, id: "c", type: "chart", chartType: "bar", data };
  const options = { lines: ["Growth"], hasLineAxis };
  const { file, read } = await partsOf(deckOf([{ elements: [{ ...chart, options }] }]));
  expect(faultsOfPptx(file)).toEqual([]);
  expect(read("charts/chart1.xml")).toContain(written);
});

it("parts a group of which one member moves for itself", async () => {
  // Each member waits for its own click, unlike the pair above, where the second moves along with
  // the first. A group has one entrance, so two clicks need it split.
  const animations = [
    { id: "1", elId: "a", type: "in", effect: "fadeIn", duration: 500, trigger: "click" },
    { id: "2", elId: "b", type: "in", effect: "fadeIn", duration: 500, trigger: "click" },
  ];
  const elements = [star("a", { groupId: "g" }), star("b", { groupId: "g" })];
  const { read } = await partsOf(deckOf([{ elements, animations }]));
  expect(read("slides/slide1.xml")).not.toContain("<p:grpSp>");
  expect(read("slides/slide1.xml").match(/delay="indefinite"/g)).toHaveLength(2);
});

it("leaves out what fails, and no more", async () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => undefined);
  // nothing can be painted here
  const formula = {
    ...box,
    id: "formula",
    type: "latex",
    latex: "x",
    svg: "<svg xmlns='http://www.w3.org/2000/svg'/>",
  };
  // The formula stands between two stars, so the test sees that the loop goes on after a failure
  // and that nothing named is left of the formula.
  const { read } = await partsOf(deckOf([{ elements: [star("a"), formula, star("b")] }]));
  expect(read("slides/slide1.xml").match(/name="\w+"/g)).toEqual(['name="Shape"', 'name="Shape"']);
  expect(warn).toHaveBeenCalledWith("[PPTX Export] 元素 formula (latex) 导出失败:", expect.anything());
});
