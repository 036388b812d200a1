/*
 * Runs the preloader against a loader that only writes down faces and a fetch that answers with
 * the address it was asked for, so the tests can read from loaded which file a face came from. The
 * preloader's usage list and failure memory aren't reset between tests, so a test that depends on
 * them needs family names of its own.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import {
  type FontLoader,
  type FontScene,
  preloadFontsForScene,
  scanFonts,
  setFontLoader,
} from "./preloader.ts";
import { getClosestWeight, NOTO_SANS_SC_URL, registerFont, resetRegistry } from "./registry.ts";

const loaded = new Map<string, string>();
const loader: FontLoader = {
  loadDefaultFont: async () => true,
  isFontLoaded: (family, weight, style) => loaded.has(`${family} ${weight} ${style}`),
  async loadFontFromData(family, bytes, weight, style) {
    loaded.set(`${family} ${weight} ${style}`, new TextDecoder().decode(bytes));
  },
  unloadFontFamily(family) {
    // The space after the name keeps F1 from taking F10 with it.
    for (const face of loaded.keys()) if (face.startsWith(`${family} `)) loaded.delete(face);
  },
};
let failing = new Set<string>();
const download = vi.fn(async (url: string) => new Response(url, { status: failing.has(url) ? 500 : 200 }));

const textIn = (...families: string[]): FontScene =>
  new Map(families.map((fontFamily) => [fontFamily, { type: "text", fontFamily }]));
const register = (family: string, urlPattern = family) =>
  registerFont({ family, category: "serif", weights: [300, 500], urlPattern });

beforeEach(() => {
  // This replaces Date.now, too, by which the waits after failures are measured.
  vi.useFakeTimers();
  vi.stubGlobal("fetch", download);
  setFontLoader(loader);
  loaded.clear();
  download.mockClear();
  failing = new Set();
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  resetRegistry();
});

// The pieces' texts come before the element's name, hence "你bc"; the shape adds neither its "d"
// nor its font. Brand gets 700 from the bold piece, and "own" is taken from the file's name.
it("finds the fonts of an element and of the pieces of its text", () => {
  register("Brand");
  const content = {
    children: [{ text: "你", fontFamily: "brand", fontWeight: "bold" }, { text: "b" }],
  } as const;
  const { fonts, allText, hasCjk } = scanFonts(
    new Map([
      ["1", { type: "text", name: "c", fontUrl: "/fonts/own.woff2", fontStyle: "italic", content }],
      ["2", { type: "shape", name: "d", fontFamily: "Brand" }],
    ]),
  );
  expect([allText, hasCjk]).toEqual(["你bc", true]);
  expect([...fonts.values()]).toEqual([
    {
      url: "/fonts/own.woff2",
      family: "own",
      weights: new Set([400]),
      styles: new Set(["italic"]),
      cjk: false,
    },
    { url: "Brand", family: "Brand", weights: new Set([700]), styles: new Set(["normal"]), cjk: false },
  ]);
  // 300 and 500 are equally far from 400, and the lighter one wins.
  expect(getClosestWeight("BRAND", 400)).toBe(300);
});

it("loads the font for Chinese once", async () => {
  const scene: FontScene = new Map([["1", { type: "text", name: "你好" }]]);
  // The two are the Chinese font and the default one.
  expect(await preloadFontsForScene(scene)).toMatchObject({ cjkLoaded: true, loadedCount: 2 });
  await preloadFontsForScene(scene);
  expect(download.mock.calls.map(([url]) => url)).toEqual([NOTO_SANS_SC_URL]);
});

it("takes a file of its own for each weight", async () => {
  register("Weighty", "/weighty-{weight}");
  const scene: FontScene = new Map([
    ["1", { type: "text", fontFamily: "Weighty" }],
    ["2", { type: "text", fontFamily: "Weighty", fontWeight: "bold" }],
  ]);
  await preloadFontsForScene(scene);
  // Both weights share one scanned entry, as the pattern is its key; {weight} is filled in for
  // each face.
  expect([...loaded.values()]).toEqual(["/weighty-400", "/weighty-700"]);
});

it("waits longer after each failure, and gives up after the third", async () => {
  register("Broken");
  failing.add("Broken");
  const triesAfter = async (seconds: number) => {
    vi.advanceTimersByTime(seconds * 1000);
    download.mockClear();
    await preloadFontsForScene(textIn("Broken"));
    return download.mock.calls.length;
  };
  const tries = [];
  // The tries fall at 0, 61 and 182 seconds. At 59 the first wait of 60 still runs, and 119 after
  // the second try that of 120 does; the third failure blocks even 10,000 seconds later.
  for (const seconds of [0, 59, 2, 119, 2, 10_000]) tries.push(await triesAfter(seconds));
  expect(tries).toEqual([1, 0, 1, 0, 1, 0]);
});

it("keeps the fifty families used last", async () => {
  const families = Array.from({ length: 51 }, (_, at) => `F${at}`);
  for (const family of families) register(family);
  await preloadFontsForScene(textIn(...families.slice(0, 50)));
  // Using F0 again moves it to the end, so F1 is the oldest when F50 makes 51.
  await preloadFontsForScene(textIn("F0"));
  await preloadFontsForScene(textIn("F50"));
  expect([loaded.has("F0 400 normal"), loaded.has("F1 400 normal"), loaded.has("F50 400 normal")]).toEqual([
    true,
    false,
    true,
  ]);
});
