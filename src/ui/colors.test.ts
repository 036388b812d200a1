/*
 * Checks the colour helpers without a page: how a choice gets its chip colours, and how hex, RGB
 * and HSV turn into one another. Expected results are written out, except for the fallback colour,
 * which is compared between choices.
 */
import { expect, test } from "vitest";
import { choiceChipColors, hexToHsv, hsvToHex, hsvToRgb, normalizeHexColor } from "./colors.ts";

test.each([
  ["a named colour", { color: " blue " }, "#0066cc", "#FFFFFF"],
  ["a hex colour", { color: "#FFF" }, "#ffffff", "#000000"],
  ["black", { color: "#000000" }, "#000000", "#FFFFFF"],
])("a choice with %s is drawn in it, with readable text", (_, choice, backgroundColor, color) => {
  expect(choiceChipColors(choice)).toEqual({ backgroundColor, color });
});

test("a choice without a usable colour keeps one of its own", () => {
  const plain = choiceChipColors({ value: "done", label: "Done" });
  expect(plain.backgroundColor).toMatch(/^#[\da-f]{6}$/);
  // The name "constructor" exists on every plain object, but only the table's own names count. All
  // three choices here hash the text "done": a value goes before the label, an empty value gives
  // way to it.
  expect(choiceChipColors({ value: "done", label: "Erledigt", color: "constructor" })).toEqual(plain);
  expect(choiceChipColors({ value: "", label: "done" })).toEqual(plain);
});

test("colours change their form by the standard formulas", () => {
  const red = { r: 255, g: 0, b: 0 };
  expect(hsvToRgb({ h: 0, s: 100, v: 100 })).toEqual(red);
  // 360 degrees gives sector 6, which wraps to 0.
  expect(hsvToRgb({ h: 360, s: 100, v: 100 })).toEqual(red);
});

test("the picker gives back the colour it was given", () => {
  for (const color of ["#0066cc", "#123456", "#fefdfc", "#010203", "#808080", "#ff40a7"])
    expect(hsvToHex(hexToHsv(color))).toBe(color);
  expect(["#ABC", "#11223344", "abc", "#ab", "red"].map(normalizeHexColor)).toEqual([
    "#aabbcc",
    "#112233",
    undefined,
    undefined,
    undefined,
  ]);
});
