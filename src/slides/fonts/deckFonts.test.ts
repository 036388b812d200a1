/*
 * Checks how embedded fonts are cleaned up, written into the page's style element and collected
 * from a deck's elements. The set of open decks lives on in the module, so the injection test
 * takes back the fonts of both decks before it ends.
 */
import { expect, it } from "vitest";
import type { EmbeddedFont } from "#protocol/api/slide.ts";
import { projectToPresentation } from "#protocol/slides/record.ts";
import { collectPresentationFonts, injectEmbeddedFonts, normalizeEmbeddedFonts } from "./deckFonts.ts";

const font = (
  name: string,
  data_base64 = "AAAA",
  style: EmbeddedFont["style"] = "regular",
): EmbeddedFont => ({
  name,
  style,
  format: "truetype",
  data_base64,
});
/**
 * The element exists only once some font has been injected, so this has to be called after that.
 */
const faces = () => document.getElementById("kivslide-embedded-fonts")!.textContent!;

it("takes each font once, and only with its file", () => {
  // Trimmed and lowercased, the first two share the key brand__regular, so AAAA stays and BBBB
  // goes; bold makes a key of its own.
  const list = [
    font(" Brand "),
    font("BRAND", "BBBB"),
    font("Brand", "CCCC", "bold"),
    { name: "Empty" },
    null,
  ];
  expect(normalizeEmbeddedFonts(list).map(({ data_base64 }) => data_base64)).toEqual(["AAAA", "CCCC"]);
});

it("keeps the fonts of all open decks, under names that only decks use", () => {
  // Decks are told apart by object identity, so two empty objects are two decks.
  const [one, other] = [{}, {}];
  injectEmbeddedFonts(one, [font("Consolas")]);
  injectEmbeddedFonts(other, [font('B"; } * { color: red', "BBBB", "bolditalic")]);
  expect(faces()).toContain('font-family: "deck-Consolas"');
  // what a stranger calls a font stays within its quotes
  expect(faces()).toContain('font-family: "deck-B; } * { color: red"');
  expect(faces()).toMatch(/weight: bold;\s+font-style: italic/);
  injectEmbeddedFonts(one, []);
  expect(faces()).not.toContain("Consolas");
  injectEmbeddedFonts(other, []);
  expect(faces()).toBe("");
});

it("finds the fonts that texts, shapes and cells name", () => {
  // Of the list 'Brand', serif only Brand counts, and Arial, named twice, comes out once.
  const elements = [
    {
      id: "a",
      type: "text",
      defaultFontName: "Arial",
      content: `<p style="font-family: 'Brand', serif">x</p>`,
    },
    { id: "b", type: "shape", text: { content: `<font face="Old">x</font>`, defaultFontName: "Arial" } },
    { id: "c", type: "table", data: [[{ text: "x", style: { fontFamily: "Cell" } }]] },
  ];
  const deck = projectToPresentation({ pages: [{ id: "1", elements }] as never });
  expect(collectPresentationFonts(deck)).toEqual(["Arial", "Brand", "Cell", "Old"]);
});
