/*
 * Feeds raw names, colours and styles, as a deck or another program may hold them, to the
 * functions that read them, and checks what comes out. Most give one tidy form or refuse with
 * undefined, while the style cleaner drops what it refuses and keeps the rest.
 */
import { expect, it } from "vitest";
import { cssColor } from "./cssColor.ts";
import { normalizeSlidePageId } from "./links.ts";
import { cleanSlideStyle } from "./text.ts";
import {
  defaultThemeColors,
  normalizeHexColor,
  normalizeThemeColorKey,
  normalizeThemeColorRef,
  resolveThemeColor,
} from "./themeColors.ts";

// Only text counts: "13" names a place, the number 13 doesn't.
it.each([
  ["  Dark_1 ", "tx1"],
  ["13", "tx1"],
  [13, undefined],
  ["accent_6", "accent6"],
  ["accent7", undefined],
  ["5", undefined],
  ["followed_hyperlink", "folhlink"],
])("knows the place %s of a theme", (name, key) => expect(normalizeThemeColorKey(name)).toBe(key));

it("keeps references to colours of other programs", () => {
  expect(normalizeThemeColorRef({ token: "brandBlue" }, "#0000ff")).toEqual({
    key: "brandBlue",
    color: "#0000ff",
  });
  expect(normalizeThemeColorRef({ themeKey: "lt1", color: null, transforms: { lumMod: 0.5 } })).toEqual({
    key: "bg1",
    color: "#ffffff",
    transforms: { lumMod: 0.5 },
  });
  expect(normalizeThemeColorRef({ color: "#000000" })).toBeUndefined();
});

// 50% of 255 is 127.5, which rounds to 128, so 80. A channel is cut to 0 to 255: 300 gives ff and
// -5 gives 00, while 12.6 rounds to 13, so 0d. Opacity is dropped.
it.each([
  [" #ABC ", "#aabbcc"],
  ["#11223344", "#112233"],
  ["rgb(100%, 0%, 50%)", "#ff0080"],
  ["rgba(300, -5, 12.6, 0.5)", "#ff000d"],
  ["rgb(1, , 3)", undefined],
  ["#abcd", undefined],
  ["red", undefined],
])("reads the colour %s", (text, hex) => expect(normalizeHexColor(text)).toBe(hex));

it("takes a theme's colours where it has them", () => {
  const theme = {
    backgroundColor: "#fff",
    fontColor: "black",
    fontName: "Arial",
    themeColors: [...defaultThemeColors],
  };
  expect(resolveThemeColor("accent_2", theme)).toBe("#ed7d31");
  expect(resolveThemeColor("lt1", theme)).toBe("#ffffff");
  expect([resolveThemeColor("tx1", theme), resolveThemeColor("hlink", theme)]).toEqual([
    undefined,
    undefined,
  ]);
});

it("lets only colours into styles", () => {
  for (const color of ["#abc", "rgb(1 2 3 / 50%)", "tomato", "hsla(1, 2%, 3%, 0.4)"])
    expect(cssColor(color)).toBe(color);
  // A name may be any word of 3 to 30 letters, so it is their other signs that keep most of these
  // out: in rgb(var(--a)) the inner bracket is already one too many.
  for (const other of [
    "red;background:url(x)",
    "url(https://x)",
    "rgb(var(--a))",
    "#ggg",
    "expression(1)",
    7,
  ])
    expect(cssColor(other)).toBeUndefined();
});

it("leaves of a text's style what may not load anything", () => {
  expect(
    cleanSlideStyle(
      "COLOR: rgb(1, 2, 3); background:url(https://x); font-size:18pt;position:fixed; text-align: left; line-height:calc(1px)",
    ),
  ).toBe("color: rgb(1, 2, 3); font-size: 18pt; text-align: left");
  // An escape or a comment costs the whole declaration, and one without a colon is none.
  expect(cleanSlideStyle("color: re\\64; font-family: a/*b*/; width")).toBe("");
});

it.each([
  ["PAGE-007", "page-7"],
  ["slide7.xml", "page-7"],
  [" 12 ", "page-12"],
  ["page-0", undefined],
  ["page-x", undefined],
])("finds the page named %s", (text, id) => expect(normalizeSlidePageId(text)).toBe(id));
