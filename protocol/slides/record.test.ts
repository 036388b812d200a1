/*
 * Checks how decks are read from the loose form in which they are sent, and how their parts are
 * normalized. The round trip comes first: random decks are written as project pages, passed
 * through JSON and read again. After it come inputs with gaps, wrong types or values out of range,
 * for whole pages and then for backgrounds, gradients, chart data, links, shapes, formulas and
 * list items. Expected values are mostly written out, so a changed default or limit shows up here.
 */
import { describe, expect, it, vi } from "vitest";
import { decodeLatexAltText, encodeLatexAltText, buildLatexFallbackSvg } from "./formulas.ts";
import { withItemParagraphs } from "./listItems.ts";
import {
  normalizeElementUpdate,
  normalizeSlideElement,
  normalizeSlideLayout,
  updatedElement,
} from "./normalize.ts";
import { projectPageToSlidePage, projectToPresentation, slidePagesToProjectPages } from "./record.ts";
import { normalizeGradient, projectBackgroundToSlideBackground } from "./records/backgrounds.ts";
import { normalizeChartData } from "./records/charts.ts";
import { normalizeElementLink, projectElementToSlideElement, toShapeElement } from "./records/elements.ts";
import { presetShapeFormulas } from "./shapes/formulas.ts";
import { chance, randomDeck } from "./testing.ts";

// `slidePagesToProjectPages` writes pages alone, so the deck's own fields are put under their sent
// names by hand. A new field of a page has to be both written and read to get through here.
it("gives any deck back as it was sent", () => {
  for (let seed = 0; seed < 300; seed++) {
    const deck = randomDeck(chance(seed));
    const { id, name, theme, preset, createdAt, updatedAt } = deck;
    const project = {
      id,
      name,
      theme,
      preset,
      canvas_width: deck.canvasWidth,
      canvas_height: deck.canvasHeight,
      created_at: createdAt,
      updated_at: updatedAt,
      pages: slidePagesToProjectPages(deck.pages),
    };
    // Going through JSON drops undefined fields and shared objects, as sending does. The seed in
    // the message lets a failing deck be made again.
    expect(projectToPresentation(JSON.parse(JSON.stringify(project))), `seed ${seed}`).toEqual(deck);
  }
});

// A width of 0 counts as missing, so both sizes fall back and the preset follows from them. A null
// page becomes an empty page instead of vanishing, which keeps the number of pages.
it("makes a deck of nothing at all", () => {
  const deck = projectToPresentation({ canvas_width: 0, pages: [null, { notes: "Old", elements: "none" }] });
  expect(deck).toMatchObject({
    name: "导入的演示文稿",
    canvasWidth: 1280,
    canvasHeight: 720,
    preset: "16:9",
  });
  expect(deck.theme).toMatchObject({ backgroundColor: "#ffffff", fontName: "Microsoft YaHei" });
  expect(deck.theme.themeColors).toHaveLength(6);
  expect(deck.pages.map(({ remark }) => remark)).toEqual([undefined, "Old"]);
  // An empty `remark` is still a string and therefore hides `notes`; only a `remark` that is no
  // string lets `notes` through.
  expect(projectPageToSlidePage({ notes: "Old", remark: "" }).remark).toBeUndefined();
});

it("holds what strangers send within bounds", () => {
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  // Nine elements go in and eight come out, as the unknown type is dropped. The names taken from
  // `normalized` below depend on this order.
  const elements = [
    { type: "smartart", id: "unknown" },
    { type: "table", data: [] },
    {
      type: "table",
      data: [["a", "b"], [], [{ id: "x" }, { id: "x" }, { colspan: -3 }]],
      colWidths: [1, "x"],
    },
    { type: "line" },
    { type: "chart", data: { series: [Array(100_000).fill(1)] } },
    { type: "shape", width: -5, height: NaN, x: 1e9, rotate: Infinity, opacity: 1.7, viewBox: [0, -1] },
    { type: "latex", latex: "{".repeat(4096) },
    { type: "text", id: "twice" },
    {
      type: "text",
      id: "twice",
      x: 7,
      content: "Old",
      props: { x: 9, y: 8, content: "Hello", default_font_size: "18" },
    },
  ];
  // Only the first can stay: the second names an element that is merely among the master elements,
  // the third has an unknown trigger.
  const animations = [
    { id: "a", elId: "twice", type: "in", trigger: "click", effect: "explode", duration: 0, delay: 0 },
    { id: "b", elId: "gone", type: "in", trigger: "click" },
    { id: "c", elId: "twice", type: "in", trigger: "hover" },
  ];
  const page = projectPageToSlidePage({
    elements,
    animations,
    masterElements: [{ id: "gone", type: "text" }],
  });
  expect(warn).toHaveBeenCalledExactlyOnceWith("[backend-adapter] 不支持的元素类型: smartart");

  const normalized = page.elements.map((element) => normalizeSlideElement(element));
  const [empty, table, line, chart, shape, latex, first, second] = normalized;
  expect(new Set(normalized.map(({ id }) => id)).size).toBe(8);
  expect(empty).toMatchObject({ data: [], colWidths: [] });
  const cells = (table as { data: { id: string }[][] }).data;
  // The longest row has three cells, so the shorter and the empty one are filled up to three. That
  // makes nine cells, whose ids differ although "x" was sent twice.
  expect(cells.map((row) => row.length)).toEqual([3, 3, 3]);
  expect(new Set(cells.flat().map(({ id }) => id)).size).toBe(9);
  expect(line).toMatchObject({ start: [1.333, 1.333], end: [201.333, 1.333] });
  // A single series of 100,000 values is cut to 10,000, and the labels made for it are as many.
  expect((chart as { data: { labels: string[] } }).data.labels).toHaveLength(10_000);
  // Finite numbers are brought to the nearest bound, such as -5 to 1 and 1e9 to 100,000. NaN and
  // Infinity have no nearest bound and get the default.
  expect(shape).toMatchObject({ width: 1, height: 100, x: 100_000, rotate: 0, opacity: 1 });
  // Source that can't be drawn as a formula is shown as shortened text.
  expect((latex as { svg: string }).svg).toContain("{{{...</text>");
  expect(first).toMatchObject({ content: "<p></p>", defaultFontName: "Microsoft YaHei" });
  // For `x` the element's own 7 wins over the 9 in `props`, but for `content` the one in `props`
  // wins. `y` is only in `props`, and the font size is read from a string.
  expect(second).toMatchObject({ x: 7, y: 8, content: "<p>Hello</p>", defaultFontSize: 18 });
  // The unknown effect becomes "fadeIn", a duration of 0 becomes 500, and a delay of 0 is left
  // out.
  expect(page.animations).toEqual([
    { id: "a", elId: "twice", type: "in", trigger: "click", effect: "fadeIn", duration: 500 },
  ]);
});

// A known theme key is kept under the model's name, so "dark1" becomes "tx1"; an unknown one
// leaves just its colour. A gradient without colours turns white, while an image without a source
// remains an image.
it.each([
  [
    { type: "color", value: "#123456" },
    { type: "solid", color: "#123456" },
  ],
  [
    { type: "color", value: "#123456", theme: { key: "dark1" } },
    { type: "theme", theme: { key: "tx1" } },
  ],
  [
    { type: "theme", theme: { key: "brand" }, value: "#123456" },
    { type: "solid", color: "#123456" },
  ],
  [{ type: "gradient" }, { type: "solid", color: "#ffffff" }],
  [
    { type: "solid", color: "#123456" },
    { type: "solid", color: "#123456" },
  ],
  [
    { type: "image", image: {}, inherited: true },
    { image: { src: "", size: "cover" }, inherited: true },
  ],
])("reads the background %o", (sent, background) => {
  expect(projectBackgroundToSlideBackground(sent)).toMatchObject(background);
});

it("gives gradients two colours at least, in their order", () => {
  const places = (colors: object[]) => normalizeGradient({ colors })?.colors.map(({ pos }) => pos);
  // A lone colour at 0.3 gets a second one at the end.
  expect(places([{ pos: 0.3 }])).toEqual([0.3, 1]);
  // Three colours without places are spread evenly from 0 to 1.
  expect(places([{}, {}, {}])).toEqual([0, 0.5, 1]);
  // The place 2 ends up as 1, and the colours are then ordered by place, so the one sent first
  // comes last.
  expect(places([{ pos: 2 }, { pos: 0.5 }])).toEqual([0.5, 1]);
  expect(places([])).toEqual([0, 1]);
});

// Labels that were sent decide the length: one label cuts the series 3, 5 down to 3. Without
// labels the longest series decides, and shorter ones are filled with 0. In a scatter chart, x
// values that are no numbers still come out as numbers, and the labels repeat them.
it.each([
  ["pie", { series: [[3, 5]] }, { labels: ["1", "2"], legends: ["1"], series: [[3, 5]] }],
  ["pie", { series: [[3, 5]], labels: ["A"] }, { labels: ["A"], legends: ["1"], series: [[3]] }],
  [
    "bar",
    {
      series: [
        [1, 2, 3],
        [4, 5],
      ],
      legends: ["Sales"],
    },
    {
      labels: ["1", "2", "3"],
      legends: ["Sales", "2"],
      series: [
        [1, 2, 3],
        [4, 5, 0],
      ],
    },
  ],
  ["line", { labels: ["A"] }, { labels: ["A"], legends: ["1"], series: [[0]] }],
  [
    "scatter",
    { labels: ["2", "x"], series: [[7, 8]], xSeries: [["no"]] },
    { labels: ["2", "2"], legends: ["1"], series: [[7, 8]], xSeries: [[2, 2]] },
  ],
] as const)("gives the data of a %s chart %o its form", (type, sent, data) => {
  expect(normalizeChartData(type, sent)).toEqual(data);
});

// A bare number or a slide's file name leads to a page, but "page-x" has no number and counts as
// web. A type that is sent outweighs the guess, even with capitals and spaces around it.
it("tells pages from web addresses", () => {
  const typeOf = (target: unknown, type?: string) => normalizeElementLink({ target, type })?.type;
  expect([typeOf("slide12.xml"), typeOf(42), typeOf("page-x"), typeOf("42", "WEB ")]).toEqual([
    "slide",
    "slide",
    "web",
    "web",
  ]);
  expect(normalizeElementLink({ target: " " })).toBeUndefined();
});

it("makes shapes of what office files call them", () => {
  expect(toShapeElement({ pptxShapeType: "round2DiagRect", fill: "none" })).toMatchObject({
    pathFormula: "roundRect",
    keypoints: [0.1, 0, 0.1, 0],
    fill: "transparent",
  });
});

// Spelling is matched loosely, so "right_arrow" is found, and a name that isn't known passes
// unchanged. With a path the name isn't translated at all: "circle" stays "circle".
it("makes shapes of what people call them, unless they bring a path along", () => {
  const formula = (fields: object) => toShapeElement(fields as never).pathFormula;
  expect(
    ["circle", "Callout", "right_arrow", "rect", "blob"].map((pathFormula) => formula({ pathFormula })),
  ).toEqual(["ellipse", "callout1", "rightArrow", "rect", "blob"]);
  expect(formula({ pathFormula: "circle", path: "M 0 0 Z" })).toBe("circle");
});

describe("a formula", () => {
  it("travels in the text of its picture", () => {
    // Zero and false are here on purpose: they must come back as they are and not be taken for
    // missing. The source has signs beyond ASCII, which the text has to carry in plain letters.
    const formula = {
      latex: "\\alpha → β",
      svg: "<svg/>",
      color: "#ff0000",
      strokeWidth: 0,
      fixedRatio: false,
    };
    const altText = encodeLatexAltText(formula);
    expect(altText).toMatch(/^[\w:+/=-]+$/);
    expect(decodeLatexAltText(altText)).toEqual(formula);
    // An image whose text holds a formula is read as that formula, and its own source is kept as
    // `rasterSrc`.
    expect(projectElementToSlideElement({ type: "image", src: "p.png", altText })).toMatchObject({
      ...formula,
      type: "latex",
      rasterSrc: "p.png",
    });
    // Ordinary descriptions and texts cut off midway are no formulas, and reading them mustn't
    // throw.
    for (const other of [undefined, "A dog", altText.slice(0, 30)])
      expect(decodeLatexAltText(other)).toBeUndefined();
  });

  it("loses its drawing before its source when it is too long for that", () => {
    const long = "x".repeat(30_000);
    const read = (formula: object) => decodeLatexAltText(encodeLatexAltText({ latex: "x", ...formula }));
    // The SVG goes first, then the path; small fields such as `viewBox` outlive both. Only when
    // the source alone is too long is it cut itself.
    expect(read({ svg: long, path: "M 0 0" })).toEqual({ latex: "x", path: "M 0 0" });
    expect(read({ svg: long, path: long, viewBox: [1, 2] })).toEqual({ latex: "x", viewBox: [1, 2] });
    const cut = encodeLatexAltText({ latex: long });
    expect(cut.length).toBeLessThan(32_100);
    expect(decodeLatexAltText(cut)!.latex.length).toBeGreaterThan(20_000);
  });

  it("shows its source where it can't be drawn", () => {
    // Blank source shows the word LaTeX, and a width of 50 is raised to 120.
    expect(buildLatexFallbackSvg(" ", "", 50, 200)).toMatch(
      /viewBox="0 0 120 200".*font-size="28">LaTeX<\/text>/,
    );
    expect(buildLatexFallbackSvg("a  <b>", '"', NaN, 40)).toMatch(
      /fill="&quot;".*font-size="12">a &lt;b&gt;</,
    );
    // 237 characters and three dots make 240, the longest text shown.
    expect(buildLatexFallbackSvg("x".repeat(300))).toContain(`>${"x".repeat(237)}...</text>`);
  });
});

// Words before and after a nested list get paragraphs of their own. Items without an end tag are
// closed by what follows, and a ">" inside an attribute doesn't end the tag.
it.each([
  ["<ul><li>a</li></ul>", "<ul><li><p>a</p></li></ul>"],
  ["<ul><li><p>a</p></li></ul>", "<ul><li><p>a</p></li></ul>"],
  [
    "<ol><li><b>a</b> b<ul><li>c</li></ul>d</li></ol>",
    "<ol><li><p><b>a</b> b</p><ul><li><p>c</p></li></ul><p>d</p></li></ol>",
  ],
  ["<ul><li>a<li>b</ul><p>c</p>", "<ul><li><p>a</p><li><p>b</p></ul><p>c</p>"],
  ['<ul><li><span title="a>b">a</li></ul>', '<ul><li><p><span title="a>b">a</p></li></ul>'],
])("puts words of list items into paragraphs: %s", (html, result) => {
  expect(withItemParagraphs(html)).toBe(result);
  // Doing it twice must change nothing more, or texts would gain paragraphs each time they are
  // read.
  expect(withItemParagraphs(result)).toBe(result);
});

it("keeps sizes and shares sound, and a shape's outline with its size", () => {
  // A line may have no height, whereas the width of a shape further down is raised to 1.
  expect(normalizeElementUpdate({ height: 0, opacity: -0.3 }, "line")).toEqual({ height: 0, opacity: 0 });
  const shape = normalizeSlideElement(
    toShapeElement({ pathFormula: "roundRect", path: "M 0 0", width: 200, height: 50 }),
  );
  const { formula } = presetShapeFormulas["roundRect"]!;
  // The path that was sent gives way to the formula's, reckoned for 200 by 50.
  expect(shape.path).toBe(formula(200, 50, shape.keypoints));
  const wider = updatedElement(shape, { width: 0.2, name: "Box", visible: undefined });
  // The outline is reckoned with the corrected width of 1, not with the 0.2 asked for; otherwise
  // path and size would disagree.
  expect(wider).toMatchObject({ width: 1, name: "Box", path: formula(1, 50, shape.keypoints) });
  expect(wider).not.toHaveProperty("visible");
  expect(normalizeSlideLayout({ name: " Title ", index: 2.7 })).toEqual({ name: "Title", index: 2 });
  // A negative index is dropped, and without a name nothing is left of the layout.
  expect(normalizeSlideLayout({ index: -1 })).toBeUndefined();
});
