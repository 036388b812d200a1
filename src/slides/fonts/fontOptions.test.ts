/*
 * Checks which group a font's name puts it in, and the order and uniqueness of the offered list.
 */
import { expect, it } from "vitest";
import { buildFontOptions, classifyFontFamily } from "./fontOptions.ts";

it.each([
  ["Noto Sans SC Medium", "chinese"],
  ["方正书宋", "chinese"],
  ["Noto Sans", "sansSerif"],
  ["DejaVu Sans Mono", "monospace"],
  ["Times New Roman", "serif"],
  ["Microsoft Sans Serif", "sansSerif"],
])("%s is %s", (family, group) => {
  expect(classifyFontFamily(family)).toBe(`kivslide:font.${group}`);
});

it("lists the deck's own fonts first, and none twice", () => {
  // The translation keeps what follows the dot, so the document group reads "document". Local
  // Arial is added first, so arial and ARIAL find its key taken.
  const options = buildFontOptions(["Arial", "SimSun"], ["arial", " Brand "], (key) => key.split(".")[1]!, [
    { family: "Inter", category: "sansSerif", weights: [400], urlPattern: "" },
    { family: "ARIAL", category: "sansSerif", weights: [400], urlPattern: "" },
  ]);
  expect(options.map(({ label }) => label)).toEqual([
    "default",
    "Brand (document)",
    "SimSun",
    "Arial",
    "Inter",
  ]);
});
