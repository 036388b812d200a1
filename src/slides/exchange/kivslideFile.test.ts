/*
 * Checks that a saved deck comes back unchanged, and how parseKivslideFile deals with files that
 * lack something or can't be read. Most cases spread one small deck and change a field or two,
 * then compare the answer with its warnings or its error.
 */
import { expect, it } from "vitest";
import type { Presentation } from "#protocol/slides/model.ts";
import { chance, randomDeck } from "#protocol/slides/testing.ts";
import { defaultThemeColors } from "#protocol/slides/themeColors.ts";
import { fontsInside } from "./deckSources.ts";
import { parseKivslideFile, serializeKivslideFile } from "./kivslideFile.ts";

const parse = (value: unknown) => parseKivslideFile(JSON.stringify(value));
const theme = { backgroundColor: "#fff", fontColor: "#000", fontName: "Inter", themeColors: ["#123456"] };
/**
 * Opens without a warning although it has no name and no preset, so a warning in a case below
 * comes from what that case changes.
 */
const deck = { id: "d", canvasWidth: 1280, canvasHeight: 720, pages: [], theme };

it("brings back the very deck that was saved", () => {
  const saved = randomDeck(chance(7));
  // A warning would add a key to the answer and fail this, so the saved deck must need no filling
  // in.
  expect(parseKivslideFile(serializeKivslideFile(saved))).toEqual({ success: true, presentation: saved });
});

it("brings the fonts of a deck along", () => {
  const font = { name: "Mine", style: "bold", format: "truetype" } as const;
  const embeddedFonts = [{ ...font, src: "data:font/ttf;base64,QUJD" }];
  const read = parse({ ...deck, fonts: { embeddedFonts, themeFonts: { minor_latin: "Mine" } } });
  // The data address is expected to be cut down to the base64 text behind its comma.
  expect(fontsInside((read as { presentation: Presentation }).presentation)).toEqual({
    embedded_fonts: [{ ...font, data_base64: "QUJD" }],
    theme_fonts: { minor_latin: "Mine" },
  });
});

it.each([
  [
    "a newer version",
    { format: "kivslide", version: 2, presentation: deck },
    ["文件版本 (2) 高于当前支持版本 (1)，部分数据可能丢失"],
  ],
  ["no version", { format: "kivslide", presentation: deck }, undefined],
  ["no envelope", deck, undefined],
  ["no id", { ...deck, id: "" }, ["已自动生成 id"]],
  [
    "an empty palette",
    { ...deck, theme: { ...theme, themeColors: [] } },
    ["主题调色板缺失，已使用默认调色板"],
  ],
  ["no theme", { ...deck, theme: undefined }, undefined],
])("opens a file with %s", (_, file, warnings) => {
  const read = parse(file);
  // None of these decks has a name, so each gets the one for unnamed decks.
  expect(read).toMatchObject({ success: true, presentation: { name: "未命名演示文稿" } });
  expect(read.success && read.warnings).toEqual(warnings);
});

it("fills in what is missing, and keeps what only looks like it", () => {
  // An opacity of 0 is a value and has to survive, while a missing one becomes 1.
  const read = parse({ ...deck, theme: {}, pages: [{ elements: [{ opacity: 0 }, { id: "b" }] }] });
  expect(read).toMatchObject({
    presentation: {
      theme: { themeColors: defaultThemeColors, fontName: "Microsoft YaHei" },
      pages: [
        {
          id: expect.any(String),
          elements: [
            { opacity: 0, locked: false },
            { id: "b", opacity: 1 },
          ],
        },
      ],
    },
  });
});

// The ratios are 0.75, 0.83, 1 and 1.33; a ratio above 1.5 isn't among them.
it.each([
  [1080, 1440, "poster"],
  [1080, 1300, "xiaohongshu"],
  [1000, 1000, "16:9"],
  [1024, 768, "4:3"],
])("a deck of %i × %i is %s", (canvasWidth, canvasHeight, preset) => {
  expect(parse({ ...deck, canvasWidth, canvasHeight })).toMatchObject({ presentation: { preset } });
});

// The first three throw at different places: null when its format is read, the lone brace in
// JSON.parse, and the envelope because it holds no deck. In the fourth a width of 0 counts as
// missing.
it.each([
  ["null", /^JSON 解析失败: /],
  ["{", /^JSON 解析失败: /],
  ['{"format":"kivslide"}', /^JSON 解析失败: /],
  ['{"pages":[],"canvasWidth":0}', /^无法识别的文件格式/],
])("says why %s is no deck", (text, error) => {
  expect(parseKivslideFile(text)).toEqual({ success: false, error: expect.stringMatching(error) });
});
