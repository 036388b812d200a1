/*
 * Drives the slide clipboard through real decks and stores, from copying and cutting to pasting
 * into the same deck, another window or another presentation. Another window is imitated by
 * packing the clipboard to HTML, changing what the store holds and unpacking the HTML again. The
 * last tests cover foreign content: text and tables that come in, and the HTML that goes out to
 * other programs.
 */
import { beforeEach, expect, it } from "vitest";
import { projectPageToSlidePage, projectToPresentation } from "#protocol/slides/record.ts";
import { createDeck, type Deck } from "../../store/deck.ts";
import { useSlidePageClipboard } from "../../store/clipboard.ts";
import {
  packClipboard,
  packPage,
  slideClipboard,
  unpackClipboard,
  unpackPage,
  useSlideClipboardStore,
} from "./elementClipboard.ts";
import { htmlOf } from "./forOthers.ts";
import { pasteText } from "./pasteText.ts";
import { picturesIn } from "./storedPictures.ts";

/**
 * Each test gets a new deck, but the clipboard stores belong to the module and outlive a test, so
 * a test must fill them itself before it relies on them.
 */
let deck: Deck;
const now = () => deck.store.getState();
/**
 * Pasting selects the new copies, so after a paste these are the places of the copies and not of
 * the originals.
 */
const places = () =>
  now()
    .selectedElements()
    .map(({ x, y }) => [x, y]);

/** Two shapes of one group, the line between them, and a locked one. */
beforeEach(() => {
  deck = createDeck();
  const shape = { type: "shape", x: 0, y: 0, width: 100, height: 100 };
  const elements = [
    { ...shape, id: "a", groupId: "g" },
    { ...shape, id: "b", groupId: "g" },
    { id: "line", type: "line", start: [0, 0], end: [50, 50], fromId: "a", toId: "fixed" },
    { ...shape, id: "fixed", locked: true },
  ];
  const animations = [{ id: "in", elId: "a", type: "in", trigger: "click" }];
  // The reader fills in what these sparse elements lack; `as never` just gets them past the type
  // check.
  const page = projectPageToSlidePage({ id: "1", elements, animations } as never);
  now().setPresentation({ ...projectToPresentation({ id: "deck" }), pages: [page] });
});

it("puts each copy further on, and what was cut back to where it lay", () => {
  const { copy, cut, paste } = slideClipboard(deck);
  now().selectElements(["a"]);
  copy();
  // Copying sets the offset to 0 and each paste adds 20 before it places anything, hence 20, 40
  // and 60.
  const offsets = [1, 2, 3].map(() => {
    paste();
    return places()[0];
  });
  expect(offsets).toEqual([
    [20, 20],
    [40, 40],
    [60, 60],
  ]);
  now().selectElements(["b", "fixed"]);
  cut();
  // The locked shape was selected too, but cutting leaves it out of both the clipboard and the
  // deletion.
  expect(
    now()
      .currentPage()!
      .elements.map(({ id }) => id),
  ).toContain("fixed");
  // The first paste after a cut clears the cutting flag without raising the offset, so the shape
  // returns to 0, 0. The next one counts as an ordinary copy and moves by 20.
  paste();
  expect(places()).toEqual([[0, 0]]);
  paste();
  expect(places()).toEqual([[20, 20]]);
});

it("copies groups and lines so that they belong together, and locks nothing", () => {
  const { copy, paste } = slideClipboard(deck);
  now().selectElements(["a", "b", "line", "fixed"]);
  copy();
  paste();
  const [a, b, line, free] = now().selectedElements();
  // The copies share a new group. With the old id they would have joined the group of the
  // originals.
  expect(a!.groupId).toBe(b!.groupId);
  expect(a!.groupId).not.toBe("g");
  // Both ends point to copies, because the shapes they were connected to were copied along with
  // the line.
  expect(line).toMatchObject({ fromId: a!.id, toId: free!.id });
  expect(free!.locked).toBe(false);
  // they also come in as the others do
  now().duplicateElements([a!.id]);
  const [again] = now().selectedElementIds;
  const moving = now().currentPage()!.animations!;
  // The page began with one animation, for `a`. The paste and the duplicate each add one that
  // points to their own copy, and each has an id of its own.
  expect(moving.map(({ elId }) => elId)).toEqual(["a", a!.id, again]);
  expect(new Set(moving.map(({ id }) => id)).size).toBe(3);
});

it("takes in what another window has copied, once, and only what is sound", () => {
  const { copy, paste } = slideClipboard(deck);
  now().selectElements(["a"]);
  copy();
  const packed = packClipboard();
  // as in a window that has copied something else
  now().selectElements(["b", "line"]);
  copy();
  // The second round unpacks an id that the store already holds. It reports success but leaves the
  // offset alone, so the copy lands at 40; a reset would put it on top of the first.
  const pasted = [1, 2].map(() => {
    expect(unpackClipboard(packed)).toBe(true);
    paste();
    return places();
  });
  expect(pasted).toEqual([[[20, 20]], [[40, 40]]]);

  const before = useSlideClipboardStore.getState();
  const write = (json: string) => `<div data-norvane-slide-elements='${json}'>words</div>`;
  // In turn: no marker, two texts that aren't JSON, JSON that isn't a record, a record without
  // items, and items of which none is an element.
  for (const strange of ["words", ...["", "{", "null", '{"id":"x"}', '{"id":"x","items":[7]}'].map(write)])
    expect(unpackClipboard(strange)).toBe(false);
  // Comparing by identity shows that the store wasn't written at all, since any `setState` here
  // would have made a new object.
  expect(useSlideClipboardStore.getState()).toBe(before);
  // One sound element is enough. Its unreadable `x` becomes 0, and the 7 beside it is dropped.
  expect(unpackClipboard(write('{"id":"x","items":[{"type":"shape","x":"far"},7]}'))).toBe(true);
  expect(useSlideClipboardStore.getState().items).toMatchObject([{ type: "shape", x: 0 }]);
});

it("gives what is pasted into another deck the colours of that one, in which it can be read", () => {
  const themes = {
    night: { backgroundColor: "#101020", fontColor: "#ffffff", themeColors: ["#00ccff"] },
    paper: { backgroundColor: "#ffffff", fontColor: "#222222", themeColors: ["#aa0000"] },
  };
  const words = { type: "text", defaultColor: "#ffffff" };
  const button = { defaultColor: "#ffffff", defaultColorThemeKey: "tx1", content: "<p>Go</p>" };
  const elements = [
    {
      ...words,
      defaultColorThemeKey: "tx1",
      content: '<p><span style="color: #00ccff" data-theme-color-key="accent1">a</span></p>',
    },
    { ...words, y: 200 },
    { type: "shape", y: 400, fill: "#101020", text: button },
    { type: "shape", y: 600, fill: "#123456", fillThemeKey: "accent1" },
  ];
  // Both presentations have the id `other`, so pasted elements change their colours because the
  // themes differ, not because the deck does.
  const open = (theme: object, page: object) => {
    now().setPresentation(projectToPresentation({ id: "other", theme, pages: [page] } as never));
    now().selectAll();
  };
  // Colours with a matching theme key follow the new theme. The white text without a key turns
  // dark, as it would vanish on white paper, while the button's label stays white on its own dark
  // fill.
  const expected = [
    {
      defaultColor: "#222222",
      defaultColorThemeKey: "tx1",
      content: '<p><span style="color: #aa0000" data-theme-color-key="accent1">a</span></p>',
    },
    { defaultColor: "#222222" },
    { fill: "#101020", text: { defaultColor: "#ffffff" } },
    { fill: "#123456" },
  ];
  open(themes.night, { elements });
  slideClipboard(deck).copy();
  now().copyPage(0);
  const [packed, page] = [packClipboard(), packPage()];
  open(themes.paper, { elements: [] });
  // Once the stored ids no longer match, unpacking has to read the packed content; with equal ids
  // it would return early and test nothing.
  useSlideClipboardStore.setState({ id: "" });
  useSlidePageClipboard.setState({ id: "" });

  expect(unpackClipboard(packed)).toBe(true);
  slideClipboard(deck).paste();
  expect(now().selectedElements()).toMatchObject(expected);
  // The fill `#123456` isn't the old theme's accent, `#00ccff`. The colour is kept and the key
  // goes, or the shape would take on the new accent.
  expect(now().selectedElements()[3]).not.toHaveProperty("fillThemeKey");
  // Packed elements carry no `page`, so they can't be taken for a page.
  expect([unpackPage(packed), unpackPage(page)]).toEqual([false, true]);
  now().pastePageAfter(0);
  expect(now().currentPage()!.elements).toMatchObject(expected);
});

it("takes its fonts along into another deck, and no links to pages that aren't there", () => {
  const web = '<a href="https://example.org/">web</a>';
  const words = {
    type: "text",
    defaultFontName: "Brand",
    content: `<p>${web} <a href="#page-2">next</a></p>`,
    link: { type: "slide", target: "page-2" },
  };
  const font = (name: string) => ({
    name,
    style: "regular" as const,
    format: "truetype",
    src: `norvane-file://asset/${name}`,
  });
  const open = (id: string, elements: object[], fonts: string[]) =>
    now().setPresentation({
      ...projectToPresentation({ id, pages: [{ elements }, { elements: [] }] } as never),
      fonts: { embeddedFonts: fonts.map(font), themeFonts: {} },
    });
  const bring = { all: () => slideClipboard(deck).paste(), page: () => now().pastePageAfter(0) };
  // Elements and whole pages take different paths into a deck, and both must keep the same rules
  // for links and fonts.
  for (const paste of [bring.all, bring.page]) {
    open("one", [words], ["Brand", "Other"]);
    now().selectAll();
    slideClipboard(deck).copy();
    now().copyPage(0);
    const [packed, page] = [packClipboard(), packPage()];
    useSlideClipboardStore.setState({ id: "" });
    useSlidePageClipboard.setState({ id: "" });
    expect([unpackClipboard(packed), unpackPage(page)]).toEqual([true, true]);

    paste();
    // Back in the deck it came from, the link's target exists, so the link stays.
    expect(now().currentPage()!.elements.at(-1)).toHaveProperty("link");
    open("two", [], ["Mine"]);
    paste();
    const [pasted] = now().currentPage()!.elements;
    // In the other deck the link to a page is unwrapped to its words, while the web link remains.
    expect(pasted).toMatchObject({ content: `<p>${web} next</p>`, defaultFontName: "Brand" });
    expect(pasted).not.toHaveProperty("link");
    // `Brand` comes along because the text uses it. `Other` stays behind, and the deck's own font
    // keeps its place.
    expect(now().presentation!.fonts!.embeddedFonts).toEqual([font("Mine"), font("Brand")]);
  }
});

// Plain text is escaped, and its empty last line becomes an empty paragraph. HTML loses its
// handlers but keeps its bold words, and HTML without words gives way to the plain text.
it.each([
  ["", "a<b\n", "<p>a&lt;b</p><p><br></p>"],
  ["<p onclick='x()'>Bold <b>words</b></p>", "Bold words", "<p>Bold <b>words</b></p>"],
  ["<p> </p>", "words", "<p>words</p>"],
])("makes a text box of %j and %j", (html, text, content) => {
  expect(pasteText(deck, html, text)).toBe(true);
  // A box 640 wide that starts at 320 is centred on a page 1280 wide.
  expect(now().selectedElements()).toMatchObject([
    { type: "text", content, x: 320, width: 640, defaultFontSize: 24 },
  ]);
  expect(pasteText(deck, "", " \n")).toBe(false);
});

it("gives documents its cells and pictures, and makes a pasted table as high as its words", () => {
  const row = ["Harbour master", "A long address that needs several lines", "x", "y", "z", "w"];
  const cells = `<tr>${row.map((text) => `<td>${text}</td>`).join("")}</tr>`;
  const html = `<table data-norvane-cells="[]">${cells.repeat(3)}</table>`;
  expect(pasteText(deck, html, [row, row, row].map((words) => words.join("\t")).join("\n"))).toBe(true);
  const [table] = now().selectedElements();
  expect(table).toMatchObject({ type: "table", theme: { headerRow: false } });
  // Three rows of 60 would make 180. The long address has to wrap in one of six columns, which
  // makes the table higher.
  expect(table!.height).toBeGreaterThan(3 * 60);

  const picture = { type: "image", src: "norvane-file://asset/ship", altText: 'A "ship"' };
  const [image] = projectPageToSlidePage({ elements: [picture] } as never).elements;
  const copied = htmlOf([table!, image!]);
  // The cells go out as plain markup, without the marker attribute that the pasted table had.
  expect(copied).toContain(`<table>${cells.repeat(3)}</table>`);
  // The picture is found by the last part of its address, also when its alternative text contains
  // quotes.
  expect(picturesIn(copied)).toEqual(["ship"]);
});
