/*
 * Tests what becomes of a deck when an agent edits it: which edits hold, what follows from a
 * changed field, and how loosely written elements are understood. All tests but the last work on
 * plain objects: small pages go through projectPageToSlidePage, then applyEdits or pageWithInks
 * works on them, or changesInOwnWords turns bare text into content. The last one starts a backend,
 * sends edits over HTTP with or without a run's header, and takes runs back. It alone fills the
 * shared backend variable, which is closed after each test.
 */
import { afterEach, expect, it } from "vitest";
import { AGENT_RUN_HEADER } from "#protocol/api/notice.ts";
import { SLIDE, type SlideEdit, type SlideProject } from "#protocol/api/slide.ts";
import { lineEnds } from "#protocol/slides/connections.ts";
import type { SlideLineElement, SlidePage, SlideTableElement } from "#protocol/slides/model.ts";
import {
  projectPageToSlidePage,
  projectThemeToSlideTheme,
  projectToPresentation,
} from "#protocol/slides/record.ts";
import { startTestBackend, type TestBackend } from "../../testing.ts";
import { applyEdits } from "./applyEdits.ts";
import { changesInOwnWords } from "./ownWords.ts";
import { pageWithInks } from "./withInks.ts";

/**
 * Both helpers make records as a project holds them, not finished slide elements. Tests of
 * applyEdits convert them first; the backend test sends them as they are.
 */
const words = (id: string, content: string) => ({ id, type: "text", content: `<p>${content}</p>` });
const page = (id: string, ...elements: object[]) => ({ id, elements });

const NIGHT = { background: { type: "color", value: "#0f172a" } };
/**
 * The theme that an empty record gives, for tests in which the deck's own colours and fonts aren't
 * set.
 */
const THEME = projectThemeToSlideTheme({});

/** Each page as "one: a=Sea b=Land". */
const tell = (pages: readonly { id: string; elements: readonly object[] }[]) =>
  pages.map(({ id, elements }) =>
    [`${id}:`, ...elements.map((each) => Object.values(pick(each)).join("="))].join(" "),
  );
/**
 * The id has to come first, because tell joins the values in this order. An element without
 * content gives "s=", and tags are cut out, so only words are compared.
 */
const pick = (element: object) => {
  const { id, content = "" } = element as { id: string; content?: string };
  return { id, content: content.replace(/<[^>]+>/g, "") };
};

// In the first case "page-3" still means the third page although the first has just been deleted,
// and an empty after puts it in front: three, two. In the last case b is being written in, so both
// its change and the deletion of its page are passed over, while a on page one goes.
it.each<[string, SlideEdit[], string[]]>([
  [
    "pages by their place before",
    [
      { op: "delete_page", page: "page-1" },
      { op: "move_page", page: "page-3", after: "" },
    ],
    ["three: c=C", "two: b=B"],
  ],
  [
    "a new page behind another one, with an id of its own",
    [{ op: "add_page", page: { id: "new", elements: [words("x", "X")] }, after: "one" }],
    ["one: a=A", "new: x=X", "two: b=B", "three: c=C"],
  ],
  [
    "what somebody is writing in stays",
    [
      { op: "change_element", page: "two", element: "b", fields: { content: "<p>no</p>" } },
      { op: "delete_page", page: "two" },
      { op: "delete_element", page: "one", element: "a" },
    ],
    ["one:", "two: b=B", "three: c=C"],
  ],
])("an agent's edits: %s", (_, edits, expected) => {
  const pages = [page("one", words("a", "A")), page("two", words("b", "B")), page("three", words("c", "C"))];
  // The last argument tells applyEdits in which elements somebody is writing; here that is b
  // alone.
  const { pages: edited } = applyEdits(
    pages.map((each) => projectPageToSlidePage(each)),
    edits,
    THEME,
    (id) => id === "b",
  );
  expect(tell(edited)).toEqual(expected);
});

// A text given as a string replaces only the words of the shape, so defaultColor stays. A null
// takes a page's field away, and an animation that names just its element is filled up with an
// effect and a trigger.
it("an agent's edit changes the fields that it names, and leaves all others as they are", () => {
  const shape = { id: "s", type: "shape", text: { content: "<p>Old</p>", defaultColor: "#ffffff" } };
  const before = projectPageToSlidePage({ ...page("one", shape), notes: "Slowly", turningMode: "fade" });
  // The unknown field is put in after the conversion, so that the test speaks of applyEdits alone.
  const strange = { ...before.elements[0]!, glow: 3 };
  const edits: SlideEdit[] = [
    { op: "change_element", page: "one", element: "s", fields: { x: 9, text: "New" } },
    { op: "change_page", page: "one", fields: { turningMode: null, animations: [{ element: "s" }] } },
  ];
  const [changed] = applyEdits([{ ...before, elements: [strange] }], edits, THEME, () => false).pages;
  expect(changed).toMatchObject({
    remark: "Slowly",
    animations: [{ elId: "s", type: "in", trigger: "click", effect: "fadeIn" }],
    elements: [{ x: 9, glow: 3, text: { content: "New", defaultColor: "#ffffff" } }],
  } satisfies Partial<Record<keyof SlidePage, unknown>>);
  // toMatchObject passes over fields that it isn't told of, so the removal needs its own check.
  expect(changed).not.toHaveProperty("turningMode");
});

const BOLD = '<p><strong><span style="color: #006040">Open day</span></strong></p>';
// Plain new words take over the looks of the old ones, line by line: "B\nC" over a bold A gives
// two bold paragraphs. They don't if the new words bring marks of their own, if the same edit sets
// a colour, if the words are unchanged and only the marks are missing, or if just a part was bold.
it.each<[string, string, object, string]>([
  ["as the former ones", BOLD, { content: "<p>Doors open</p>" }, BOLD.replace("Open day", "Doors open")],
  ["also on more lines", "<b>A</b>", { content: "B\nC" }, "<p><b>B</b></p><p><b>C</b></p>"],
  ["as it says", BOLD, { content: "<p><em>Doors</em> open</p>" }, "<p><em>Doors</em> open</p>"],
  ["as the box, whose colour it changes", BOLD, { content: "Doors", color: "#ff0000" }, "<p>Doors</p>"],
  ["plain, where it takes the looks away", BOLD, { content: "<p>Open day</p>" }, "<p>Open day</p>"],
  ["plain, where only one was bold", "<p><b>A</b> b</p>", { content: "<p>C</p>" }, "<p>C</p>"],
])("an agent's new words look %s", (_, before, fields, after) => {
  // The content is replaced whole, so a case can begin without the paragraph that the helper would
  // put around it.
  const pages = [projectPageToSlidePage(page("one", { ...words("a", ""), content: before }))];
  const edits = [{ op: "change_element", page: "one", element: "a", fields }] as SlideEdit[];
  expect(applyEdits(pages, edits, THEME, () => false).pages[0]!.elements[0]).toMatchObject({
    content: after,
  });
});

const box = (id: string, x: number) => ({ id, type: "shape", x, y: 0, width: 100, height: 100 });
/**
 * The fill is there twice, as a colour and as a name in the theme. A new colour that left the name
 * behind would contradict it.
 */
const rounded = { ...box("e", 0), pathFormula: "roundRect", fill: "#5b9bd5", fillThemeKey: "accent1" };
const shades = { type: "linear", rotate: 0, colors: [{ color: "#000000" }, { color: "#ffffff" }] };
const drawing = "<svg viewBox='0 0 2 1'><path d='M0 0L1 1'/></svg>";
const photo = { type: "image", src: "a.png", altText: "Harbour", clip: { shape: "ellipse" } };
/**
 * The chart case shows only the first series as a pie and keeps both in allData, so this is what
 * has to come back with a line chart.
 */
const sold = { labels: ["Jan"], legends: ["North", "South"], series: [[1], [2]] };
/**
 * With e at 0 and b at 300, both 100 wide and high, these ends are the middle of e's right side
 * and of b's left side.
 */
const joined = { id: "l", type: "line", start: [100, 50], end: [300, 50], fromId: "e", toId: "b" };

// Some fields are made from others and are wrong once those change. Four columns in place of two
// share the width as 0.25 each; a photo of 300 by 200 that gets a width of 150 becomes 100 high; a
// new picture loses the crop and description of the old one. Naming the same src again changes
// nothing of that. For an outline only the colour and its name change, while the width of 3 stays.
it.each<[string, object, object, object]>([
  [
    "a formula's drawing",
    { type: "latex", latex: "x^2", svg: drawing, path: "M0 0L1 1", viewBox: [2, 1] },
    { latex: "y^3" },
    { svg: expect.stringContaining("y^3"), path: undefined },
  ],
  ["a colour's name", rounded, { fill: "#c00000" }, { fill: "#c00000", fillThemeKey: undefined }],
  ["shades", { ...rounded, gradient: shades }, { fill: "#c00000" }, { gradient: undefined }],
  ["corners", rounded, { pathFormula: "rightArrow" }, { keypoints: [0.25, 0.5] }],
  [
    "the name of a line's colour",
    { ...rounded, outline: { color: "#5b9bd5", themeKey: "accent1", width: 3 } },
    { outline: { color: "#c00000" } },
    { outline: { color: "#c00000", width: 3, style: "solid" } },
  ],
  [
    "the widths of columns",
    { type: "table", data: [["A", "B"]], colWidths: [0.8, 0.2] },
    { data: [["A", "B", "C", "D"]] },
    { colWidths: [0.25, 0.25, 0.25, 0.25] },
  ],
  ["crop and description", photo, { src: "b.png" }, { clip: undefined, altText: undefined }],
  ["nothing of what is as it was", photo, { src: "a.png", x: 5 }, { clip: photo.clip, altText: "Harbour" }],
  [
    "no number of a chart",
    { type: "chart", chartType: "pie", data: { ...sold, series: [[1]] }, allData: sold },
    { chartType: "line" },
    { chartType: "line", data: sold, allData: undefined },
  ],
  ["the other side", { ...photo, width: 300, height: 200 }, { width: 150 }, { width: 150, height: 100 }],
])("with a field that an agent changes goes what was made of it: %s", (_, element, fields, expected) => {
  const before = projectPageToSlidePage(page("one", { id: "e", ...element }));
  const edits = [{ op: "change_element", page: "one", element: "e", fields }] as SlideEdit[];
  const [changed] = applyEdits([before], edits, THEME, () => false).pages;
  const found = changed!.elements[0] as unknown as Record<string, unknown>;
  // Only the fields that a case names are compared. One expected as undefined may be missing or be
  // there without a value.
  expect(Object.fromEntries(Object.keys(expected).map((name) => [name, found[name]]))).toEqual(expected);
});

// Old cells are found again by their words. With a row put in between, "One" and "3" are still c
// and d though they moved down, and the new row gets the red of its neighbours in the body. The
// number 7 becomes text in cell d, and a style that comes with the data wins over the old one.
it.each<[string, unknown[][], string[]]>([
  [
    "other words",
    [
      ["Pier", "Ships"],
      ["One", 7],
    ],
    ["a Pier bold blue", "b Ships blue", "c One red", "d 7 red"],
  ],
  [
    "a row in between",
    [
      ["Pier", "Ships"],
      ["Two", "4"],
      ["One", "3"],
    ],
    ["a Pier bold blue", "b Ships blue", "Two red", "4 red", "c One red", "d 3 red"],
  ],
  [
    "a look of its own",
    [
      ["Pier", { text: "Ships", style: { bgColor: "green" } }],
      ["One", "3"],
    ],
    ["a Pier bold blue", "b Ships green", "c One red", "d 3 red"],
  ],
])("a table keeps its looks when an agent says only its words: %s", (_, data, expected) => {
  const cell = (id: string, text: string, bgColor: string) => ({ id, text, style: { bgColor } });
  // Only this cell has rich text, which shows that unchanged words keep it.
  const head = { ...cell("a", "Pier", "blue"), richText: "<p><strong>Pier</strong></p>" };
  const rows = [
    [head, cell("b", "Ships", "blue")],
    [cell("c", "One", "red"), cell("d", "3", "red")],
  ];
  const before = projectPageToSlidePage(page("one", { id: "t", type: "table", data: rows }));
  const edits = [{ op: "change_element", page: "one", element: "t", fields: { data } }] as SlideEdit[];
  const [changed] = applyEdits([before], edits, THEME, () => false).pages;
  const cells = (changed!.elements[0] as SlideTableElement).data.flat();
  // Ids of one letter are those of the old cells; a new cell has a longer one, which is left out.
  // "bold" stands for any rich text at all.
  const told = cells.map(({ id, text, richText, style }) =>
    [id.length === 1 && id, text, richText && "bold", style?.bgColor].filter(Boolean).join(" "),
  );
  expect(told).toEqual(expected);
});

it("an agent's table is as high as its words need it, and one that somebody else made stays as it is", () => {
  // Three rows of one column. Only the last is too long for a single line at a width of 240.
  const data = ["Pier", "Ships", "A name so long that it needs more than a single line here"].map((text) => [
    text,
  ]);
  const table = (id: string) => ({ id, type: "table", width: 240, height: 60, data });
  const edits = [
    { op: "add_element", page: "one", element: table("new") },
    { op: "change_element", page: "one", element: "own", fields: { x: 9 } },
  ] as SlideEdit[];
  const [changed] = applyEdits(
    [projectPageToSlidePage(page("one", table("own")))],
    edits,
    THEME,
    () => false,
  ).pages;
  // The added table comes behind the one that was there.
  const [own, grown] = changed!.elements as SlideTableElement[];
  // Its rows would need more than 60 too, but the edit changed only x, so the height isn't worked
  // out anew.
  expect(own!.height).toBe(60);
  // The long row grows and the others don't: 36 + 36 + 81 = 153, well above the 60 that the agent
  // gave.
  expect(grown!.rowHeights).toEqual([36, 36, 81]);
  expect(grown!.height).toBe(153);
});

it("lines stay at the boxes that an agent moves, unless it moves them, too", () => {
  const before = projectPageToSlidePage(page("one", box("e", 0), box("b", 300), joined));
  // Each call starts from the same untouched page, so the cases don't build on each other. The
  // ends are rounded, as only their place to the pixel matters.
  const endsAfter = (...changes: [element: string, fields: object][]) => {
    const edits = changes.map(([element, fields]) => ({
      op: "change_element",
      page: "one",
      element,
      fields,
    }));
    const [changed] = applyEdits([before], edits as SlideEdit[], THEME, () => false).pages;
    const { start, end } = lineEnds(changed!.elements[2] as SlideLineElement);
    return [start, end].map(({ x, y }) => [Math.round(x), Math.round(y)]);
  };
  // With b at y 400 the middle of its left side is at 400 + 50 = 450, while the start stays at e.
  const followed = [
    [100, 50],
    [300, 450],
  ];
  expect(endsAfter(["b", { y: 400 }])).toEqual(followed);
  // Changing the line's colour is no move, so it still follows b.
  expect(endsAfter(["l", { color: "#c00000" }], ["b", { y: 400 }])).toEqual(followed);
  // Here the line gets a place of its own in the same batch, after the box. Its end stays near 100
  // and isn't pulled down to 450.
  expect(endsAfter(["b", { y: 400 }], ["l", { y: 100 }])[1]![1]).toBeLessThan(110);
});

// What lies behind the words decides: the nearest fill if there is one, else the page. White at a
// tenth over #0f172a is about rgb(39, 46, 63), still dark, so words on it are light. Colours that
// the agent names are kept, and "none" as a fill stays see-through instead of getting the accent.
it.each<[string, object, Record<string, unknown>, object]>([
  ["the deck's colour", {}, { type: "text" }, { defaultColor: "#222222", defaultColorThemeKey: "tx1" }],
  ["its own", NIGHT, { type: "text", default_color: "#000000" }, { defaultColor: "#000000" }],
  ["the paper's on a dark page", NIGHT, { type: "text" }, { defaultColor: "#ffffff" }],
  ["the deck's on a light box", NIGHT, { type: "text", fill: "#ffe4b5" }, { defaultColor: "#222222" }],
  [
    "light on a thin veil",
    NIGHT,
    { type: "text", fill: "rgba(255,255,255,0.1)" },
    { defaultColor: "#ffffff" },
  ],
  [
    "light in a dark shape",
    {},
    { type: "shape", fill: "#1e3a8a", text: "Go" },
    { text: { defaultColor: "#ffffff" } },
  ],
  ["the deck's above a card", NIGHT, { type: "text", x: 310, y: 310 }, { defaultColor: "#222222" }],
  ["a colour of the deck", {}, { type: "shape" }, { fillThemeKey: "accent1" }],
  ["a colour around its words", {}, { type: "rightArrow", text: "Go" }, { fillThemeKey: "accent1" }],
  ["none where it wants none", {}, { type: "shape", fill: "none", text: "Go" }, { fill: "transparent" }],
  ["light lines", NIGHT, { type: "line" }, { color: "#ffffff" }],
  [
    "light cells",
    NIGHT,
    { type: "table", data: [["1"]] },
    { data: [[{ text: "1", style: { color: "#ffffff" } }]] },
  ],
  ["light charts", NIGHT, { type: "chart" }, { textColor: "#ffffff" }],
])("what an agent writes without a colour gets %s", (_, page, element, expected) => {
  // A font colour unlike the default shows that the deck's own one is taken.
  const theme = projectThemeToSlideTheme({ fontColor: "#222222" });
  // Covers x 300 to 700 and y 300 to 600. The element at 310, 310 is 100 by 50 and lies wholly on
  // it, so it gets dark words even on a dark page.
  const card = { type: "shape", x: 300, y: 300, width: 400, height: 300, fill: "#f5f5f5" };
  // pageWithInks comes first, as it fills in what the agent left out; the conversion then makes
  // slide elements of it. "page" is the case's background here and hides the helper of that name.
  const { elements } = projectPageToSlidePage(
    pageWithInks({ ...page, elements: [card, { width: 100, height: 50, ...element }] }, theme),
  );
  // The card is the first element, the tested one the second.
  expect(elements[1]).toMatchObject(expected);
});

// A heading takes the heading font, other words the body font, inside shapes as well; a font that
// an element names itself stays.
it("words that say no font have that of their deck", () => {
  const theme = { ...THEME, fontName: "Georgia", headingFontName: "Lora" };
  const elements = [
    { type: "heading", text: "Title" },
    words("b", "B"),
    { type: "rect", text: "C" },
    { ...words("d", "D"), fontFamily: "Inter" },
  ];
  const fonts = [
    { defaultFontName: "Lora" },
    { defaultFontName: "Georgia" },
    { text: { defaultFontName: "Georgia" } },
    { defaultFontName: "Inter" },
  ];
  expect(projectPageToSlidePage(pageWithInks({ elements }, theme)).elements).toMatchObject(fonts);
  // also in a deck that comes from elsewhere
  const deck = projectToPresentation({ theme, pages: [{ elements: [words("b", "B")] }] });
  // This deck never goes through pageWithInks, so the conversion of a whole deck has to hand on
  // the font by itself.
  expect(deck.pages[0]!.elements).toMatchObject([fonts[1]]);
});

// For a text box, text, color, font_size and bold are taken as content, defaultColor,
// defaultFontSize and defaultFontWeight, both when it is added and when it is changed. Without
// this the box would be there with nothing in it.
it("words that a model puts into a box under another name are there", () => {
  const edits: SlideEdit[] = [
    {
      op: "add_element",
      page: "one",
      element: { id: "b", type: "text", text: "Hello", font_size: 40, bold: true },
    },
    { op: "change_element", page: "one", element: "a", fields: { text: "Changed", color: "#ff0000" } },
  ];
  const before = [projectPageToSlidePage(page("one", words("a", "A")))];
  expect(applyEdits(before, edits, THEME, () => false).pages[0]!.elements).toMatchObject([
    { content: "<p>Changed</p>", defaultColor: "#ff0000" },
    { content: "<p>Hello</p>", defaultFontSize: 40, defaultFontWeight: "bold" },
  ]);
});

// Words without a colour of their own turn white on the dark page and dark again on the light one.
// The red can be read on both and stays.
it("words stay in sight when a page gets dark, and go back with it", () => {
  const red = { ...words("b", "B"), defaultColor: "#ef4444" };
  const theme = { type: "theme", value: "#ffffff", theme: { key: "bg1", color: "#ffffff" } };
  const pages = [projectPageToSlidePage({ id: "one", background: theme, elements: [words("a", "A"), red] })];
  const after = (before: SlidePage[], background: string) =>
    applyEdits(before, [{ op: "change_page", page: "one", fields: { background } }], THEME, () => false)
      .pages;
  const night = after(pages, "#0f172a");
  // Only text elements have this field, so any other kind counts as an empty string.
  const colors = (page: SlidePage) =>
    page.elements.map((element) => (element.type === "text" ? element.defaultColor : ""));
  expect(night[0]!.background).toEqual({ type: "solid", color: "#0f172a" });
  expect(colors(night[0]!)).toEqual(["#ffffff", "#ef4444"]);
  // Starts from the dark page, not from the first one, so it is the way back that is tested.
  expect(colors(after(night, "#ffffff")[0]!)).toEqual(["#333333", "#ef4444"]);
});

// Plain lines become paragraphs, bullets a list, and a line with marks stays in its paragraph
// behind a break. Text that is HTML already and a single plain line come out unchanged. The %j in
// the title shows line breaks as \n, which keeps each name on one line.
it.each([
  ["Revenue\n+12 %", "<p>Revenue</p><p>+12 %</p>"],
  ["• One\n• Two", "<ul><li><p>One</p></li><li><p>Two</p></li></ul>"],
  ["Costs\n**-3 %**", "<p>Costs<br><strong>-3 %</strong></p>"],
  ["| A | B |\n|---|---|\n| 1 | 2 |", expect.stringMatching(/^<table.*<td>.*2/)],
  ["A **bold** word", "<p>A <strong>bold</strong> word</p>"],
  ["<p>One</p>\n<p>Two</p>", "<p>One</p>\n<p>Two</p>"],
  ["Go", "Go"],
])("lines that a model writes stay lines: %j", (text, content) => {
  // The words may come as a string or inside an object. Both have to be read alike, and each keeps
  // its form.
  expect(changesInOwnWords("shape", { text })).toEqual({ text: content });
  expect(changesInOwnWords("shape", { text: { content: text } })).toEqual({ text: { content } });
});

// Other names and forms are brought to the deck's own: a circle is a shape with an ellipse, "60px"
// is 60, "￥1,200" is 1200, and datasets or name and value pairs become labels and series. A
// table's headers turn into its first row. Without a font size, a box 60 high gets 20 and one 32
// high gets 14. In CSS 90deg runs from left to right, which is a rotate of 0 here.
it.each<[object, object]>([
  [
    { type: "circle", fill: "#ff0000" },
    { type: "shape", pathFormula: "ellipse" },
  ],
  [
    { type: "heading", text: "Hi" },
    { type: "text", content: "<p>Hi</p>", textType: "title" },
  ],
  // words are as large as their box allows, and stand in the middle of a shape
  [{ type: "text", text: "Hi", height: 60 }, { defaultFontSize: 20 }],
  [{ type: "text", text: "Hi", height: 32 }, { defaultFontSize: 14 }],
  [{ type: "rect", content: "Hi" }, { text: { content: "Hi", align: "center", verticalAlign: "middle" } }],
  [{ type: "rect", text: "- a\n- b" }, { text: { align: "left", verticalAlign: "top" } }],
  [{ type: "rect", text: { content: "Hi", align: "right" } }, { text: { align: "right" } }],
  [
    { type: "image", left: 40, top: "60px" },
    { x: 40, y: 60 },
  ],
  [{ type: "line", x: 10, y: 20, width: 0, height: 300 }, { height: 302.667 }],
  [
    { type: "table", headers: ["A"], rows: [["1"]] },
    { data: [[{ text: "A" }], [{ text: "1" }]], theme: { headerRow: true } },
  ],
  [
    { type: "chart", chartType: "bar", data: { labels: ["a"], legends: ["Yen"], series: [["￥1,200"]] } },
    { data: { labels: ["a"], legends: ["Yen"], series: [[1200]] } },
  ],
  [
    {
      type: "chart",
      chartType: "doughnut",
      data: { labels: ["a", "b"], datasets: [{ label: "Share", data: [1, 2] }] },
    },
    { chartType: "ring", data: { labels: ["a", "b"], legends: ["Share"], series: [[1, 2]] } },
  ],
  [
    {
      type: "chart",
      chartType: "pie",
      data: [
        { name: "a", value: 3 },
        { name: "b", value: 4 },
      ],
    },
    { data: { labels: ["a", "b"], series: [[3, 4]] } },
  ],
  [
    { type: "shape", fill: "linear-gradient(90deg, #ff0000, #0000ff 80%)" },
    { gradient: { rotate: 0, colors: [{ color: "#ff0000" }, { color: "#0000ff" }] } },
  ],
])("an element that a model describes as elsewhere is what it means: %j", (element, expected) => {
  // Each case names just the fields that it is about; what else the conversion fills in is passed
  // over.
  expect(projectPageToSlidePage(pageWithInks({ elements: [element] }, THEME)).elements[0]).toMatchObject(
    expected,
  );
});

// What can't be understood is refused by name instead of being dropped, so the caller learns that
// something would have been lost.
it("a page gets the ground that a model names in its own way, and none loses an element or words in silence", () => {
  const ground = (background: unknown) =>
    projectPageToSlidePage(pageWithInks({ background }, THEME)).background;
  expect(ground("#123456")).toEqual({ type: "solid", color: "#123456" });
  expect(ground({ type: "gradient", colors: ["#000000", "#ffffff"] })).toMatchObject({ type: "gradient" });
  const moving = { elements: [words("t", "T")], animations: [{ element: "t", effect: "fadeInUp" }] };
  expect(projectPageToSlidePage(pageWithInks(moving, THEME)).animations).toMatchObject([
    { elId: "t", type: "in", effect: "fadeInUp", trigger: "click" },
  ]);
  expect(() => pageWithInks({ elements: [{ type: "hologram" }] }, THEME)).toThrow("ELEMENT_KIND_UNKNOWN");
  // Neither title nor bullets is a field of a page; left out quietly, the words would be gone.
  expect(() => pageWithInks({ title: "Sales", bullets: ["More"] }, THEME)).toThrow("PAGE_FIELD_UNKNOWN");
});

/**
 * Kept outside the test, so that afterEach can close the backend even if an expectation fails
 * halfway.
 */
let backend: TestBackend | undefined;
afterEach(async () => {
  await backend?.close();
  backend = undefined;
});

// Goes through four steps: an agent's run is taken back, that is taken back in turn, then people
// edit in between and all of it is taken back, and last a deck that a run has made is removed.
it("what agents did to a deck goes back and comes again, but for what people have changed since", async () => {
  const here = (backend = await startTestBackend());
  const { owner: ann, id: organization_id } = await here.createTeam();
  // Every request has the same person's token. Only the header with the run tells the agent's
  // edits from her own.
  const ask = async <Data>(method: string, path: string, body?: object, run?: string) => {
    const headers: Record<string, string> = run ? { [AGENT_RUN_HEADER]: `${run} session` } : {};
    return (await here.request<Data>(method, path, { token: ann.token, body, headers })).data!;
  };
  const shown = async (id: string) => tell((await ask<SlideProject>("GET", SLIDE.DETAIL(id))).pages!);
  // Taking back is recorded as a run too, under the name in "as", and so can be taken back itself.
  const takeBack = (runs: string[], as: string) =>
    here.resources.takeBack({ userId: ann.id, run: { id: as, session_id: "session" } }, runs);
  const edit = (id: string, run: string | undefined, ...edits: SlideEdit[]) =>
    ask("POST", SLIDE.EDIT(id), { edits }, run);

  const pages = [page("one", words("a", "A"), words("b", "B")), page("two", words("c", "C")), page("three")];
  const { id } = await ask<SlideProject>("POST", SLIDE.CREATE, { organization_id, name: "Plans", pages });
  const before = await shown(id);
  // One batch that touches every kind of thing: a field, an element, a page removed, one added and
  // one moved.
  await edit(
    id,
    "run",
    { op: "change_element", page: "one", element: "a", fields: { content: "<p>agent</p>" } },
    { op: "delete_element", page: "one", element: "b" },
    { op: "delete_page", page: "two" },
    { op: "add_page", page: page("new", words("n", "N")), after: "one" },
    { op: "move_page", page: "three", after: "" },
  );
  const after = await shown(id);
  expect(after).toEqual(["three:", "one: a=agent", "new: n=N"]);
  expect(await here.resources.impactOf({ userId: ann.id }, ["run"])).toMatchObject([{ id, title: "Plans" }]);

  // "rewind" undoes "run", and "undo" then undoes "rewind", which leads to the agent's state
  // again.
  await takeBack(["run"], "rewind");
  expect(await shown(id)).toEqual(before);
  await takeBack(["rewind"], "undo");
  expect(await shown(id)).toEqual(after);

  // a page on which somebody has put something stays, with that alone
  await edit(id, undefined, { op: "add_element", page: "new", element: words("mine", "Mine") });
  // The same field that the agent had changed, so taking the run back must not bring the old "A"
  // over these words.
  await edit(id, undefined, { op: "change_element", page: "one", element: "a", fields: { content: "me" } });
  await takeBack(["run", "rewind", "undo"], "again");
  // b, page two and the old order are back. "me" stays, and the agent's page stays for the sake of
  // "mine", but without the agent's own n.
  expect(await shown(id)).toEqual(["one: a=me b=B", "two: c=C", "three:", "new: mine=Mine"]);

  const made = await ask<SlideProject>(
    "POST",
    SLIDE.CREATE,
    { organization_id, name: "Made", pages },
    "made",
  );
  await edit(made.id, "made", { op: "delete_page", page: "two" });
  // The run made the deck itself, so taking it back would remove the whole deck and not just its
  // edits.
  expect(await here.resources.impactOf({ userId: ann.id }, ["made"])).toMatchObject([{ isRemoved: true }]);
  await takeBack(["made"], "away");
  // The deck is in the trash, not gone: it can still be read and has the time at which it was put
  // there.
  expect((await ask<SlideProject>("GET", SLIDE.DETAIL(made.id))).trashed_at).toEqual(expect.any(String));
});
