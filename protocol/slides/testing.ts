/*
 * Makes random elements, pages and decks for tests, all drawn from one seeded source that is
 * passed down. Elements go through the projection and normalization of the program itself, so
 * tests get them in the form in which the program holds them. The ids come from a counter shared
 * by the whole module, not from the seed.
 */
import type { Presentation, SlideElement, SlidePage } from "./model.ts";
import { normalizeSlideElement } from "./normalize.ts";
import { projectToPresentation } from "./record.ts";
import { projectElementToSlideElement } from "./records/elements.ts";
import { getAnimationPresetGroups } from "./animations.ts";
import { presetShapeFormulas } from "./shapes/formulas.ts";

/** Always the same numbers for a seed, so that a failure comes again. */
export function chance(seed: number) {
  // Each call of chance has its own state, so two sources with the same seed give the same series,
  // independent of each other.
  let state = seed;
  const next = () => {
    // The | 0 keeps the state within 32 bits, so the sum wraps around instead of growing past the
    // integers that a number holds exactly.
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    // The shift by 0 makes the number unsigned, so that the result lies from 0 up to but not
    // including 1.
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
  // The upper end is included: upTo(3) gives 0, 1, 2 or 3.
  const upTo = (most: number) => Math.floor(next() * (most + 1));
  return {
    upTo,
    // The list must not be empty, or the result is undefined in spite of its type.
    one: <Item>(items: readonly Item[]): Item => items[upTo(items.length - 1)]!,
    /** The value, or nothing. */
    maybe: <Value>(value: Value): Value | undefined => (next() < 0.5 ? value : undefined),
  };
}

export type Chance = ReturnType<typeof chance>;

/**
 * Goes on counting across calls, so ids don't collide within a run. The same seed used twice in a
 * run gives the same choices but other ids.
 */
let made = 0;

/** An element of any kind, with any of its fields. */
export function randomElement({ upTo, one, maybe }: Chance): SlideElement {
  const style = {
    style: one(["dashed", "solid", "dashDot"]),
    width: upTo(5),
    color: "#123456",
    themeKey: maybe("accent2"),
  };
  const place = () => [upTo(200), upTo(200)];
  // A function, so that each cell draws its own text and style and gets its own id.
  const cell = () => ({
    id: `c${made++}`,
    text: maybe("cell") ?? "",
    style: maybe({ bold: true, fontSize: 12 }),
  });
  // Drawn once, before the table, so that its rows all have the same number of cells, from 1 to 4.
  const columns = 1 + upTo(3);
  // Every kind is built before one is chosen, so the draws for the others are used up too, and the
  // cells of a table that isn't chosen still raise the counter. Arguments of maybe are likewise
  // worked out before it decides. Adding or moving a draw here therefore changes what a given seed
  // produces from then on.
  const kinds = {
    text: {
      content: one(["<p>Words</p>", "plain & simple", "<ul><li>one<ul><li>two</li></ul></li></ul>"]),
      defaultFontSize: maybe(upTo(40) + 1),
      margin: maybe({ top: 1 }),
      autoFit: maybe("shrink"),
      columns: maybe(2),
      placeholder: maybe({ type: "title", idx: 1 }),
      outline: maybe(style),
    },
    image: {
      src: "norvane-file://asset/f1",
      clip: maybe({ shape: "ellipse", range: [place(), place(), place()] }),
      filters: maybe({ blur: 2, sepia: 1 }),
      altText: maybe("A dog"),
    },
    shape: {
      pathFormula: maybe(one(Object.keys(presetShapeFormulas))),
      fill: one(["none", "#ff0000"]),
      text: maybe({ content: "<p>In it</p>", align: "center", margin: maybe({ top: 2 }), columns: maybe(3) }),
      gradient: maybe({
        type: "radial",
        center: { x: 0.5, y: 0 },
        colors: [{ color: "red" }, { color: "blue" }],
      }),
    },
    line: {
      start: place(),
      end: place(),
      points: maybe(["", "stealth"]),
      pointSizes: maybe([{ w: "sm" }, {}]),
      [one(["broken", "broken2", "curve"])]: place(),
      fromId: maybe("e1"),
    },
    table: {
      data: Array.from({ length: 1 + upTo(3) }, () => Array.from({ length: columns }, cell)),
      rowHeights: maybe([30]),
      theme: maybe({ headerRow: true }),
      borders: maybe({ top: style, insideH: style }),
    },
    chart: {
      chartType: one(["bar", "pie", "scatter", "radar"]),
      data: { labels: maybe(["a", "b"]), series: [[1, 2, 3], [upTo(9)]] },
      options: { showLegend: maybe(true), stack: true, radarFilled: maybe(false) },
      themeColors: ["#111111", "#222222"],
      themeColorKeys: maybe(["accent1"]),
    },
    latex: { latex: "x^2", svg: maybe("<svg/>"), path: maybe("M 0 0"), viewBox: maybe([10, 20]) },
    video: { src: "v", ext: ".MP4", loop: maybe(true) },
    audio: { src: "a", color: maybe("#00ff00") },
    canvas: { canvasId: "w1", canvasTitle: maybe("Board") },
  };
  const type = one(Object.keys(kinds) as (keyof typeof kinds)[]);
  // The fields of the chosen kind come last and would replace common ones of the same name.
  // Dividing x by 7 gives fractions, up to about 1428.43, so that rounding is put to the test.
  const element = projectElementToSlideElement({
    id: `e${made++}`,
    type,
    x: upTo(9999) / 7,
    y: upTo(500),
    rotate: maybe(30),
    opacity: maybe(0.5),
    locked: maybe(true),
    visible: maybe(false),
    groupId: maybe(one(["g1", "g2"])),
    flipH: maybe(true),
    shadow: maybe({ h: 1, v: 2, blur: 3, color: "#000000", opacity: 0.3 }),
    link: maybe({ target: one(["page-2", "https://example.org"]) }),
    ...kinds[type],
  });
  // Relies on the projection knowing each kind listed above; a new kind must be one that it can
  // read.
  return normalizeSlideElement(element!);
}

export function randomPage(random: Chance): SlidePage {
  const { upTo, one, maybe } = random;
  // From 0 to 6 elements, so empty pages occur as well.
  const elements = Array.from({ length: upTo(6) }, () => randomElement(random));
  const type = one(["in", "out", "attention"] as const);
  // The effect is drawn from the groups of the type just chosen, so that the two fit together.
  const { name: effect } = one(one(getAnimationPresetGroups(type)).effects);
  // Undefined on an empty page, which then gets no animations, as there would be no element for
  // them to refer to.
  const elId = elements[0]?.id;
  const page: { [Field in keyof SlidePage]?: SlidePage[Field] | undefined } = {
    id: `p${made++}`,
    elements,
    background: one([
      undefined,
      { type: "solid", color: "#eeeeee", inherited: true },
      { type: "theme", color: "#111111", theme: { key: "tx2", color: "#111111" } },
      { type: "image", image: { src: "norvane-file://asset/f2", size: "repeat" } },
    ]),
    remark: maybe("Say this"),
    turningMode: maybe("slideX3D"),
    layout: maybe({ name: "Title", index: 2 }),
    masterElements: maybe([randomElement(random)]),
    animations: elId
      ? maybe([{ id: "a1", elId, type, effect, duration: 300, trigger: "auto", delay: 5 }])
      : undefined,
    notes: maybe([{ id: "n1", content: "Look", createdAt: "2026-01-01T00:00:00.000Z" }]),
    sectionTag: maybe({ id: "s1", title: "" }),
    slideType: maybe("hidden"),
  };
  // Takes out the fields that are undefined, so that the page lacks them instead of holding an
  // empty value. This reaches the page's own fields, not those nested within them.
  return Object.fromEntries(
    Object.entries(page).filter(([, value]) => value !== undefined),
  ) as unknown as SlidePage;
}

/**
 * The pages replace any that the projection gives. There are 1 to 6 of them, so a deck has at
 * least one.
 */
export const randomDeck = (random: Chance): Presentation => ({
  ...projectToPresentation({ id: "d1", name: "Deck", theme: { hlinkColor: "#0000ff" } }),
  pages: Array.from({ length: 1 + random.upTo(5) }, () => randomPage(random)),
});
