/*
 * Reads pieces of HTML and CSS into the values that office files use. Lengths all pass through one
 * parser that gives points, and the pixel and font size readers build on it. Text that can't be
 * understood mostly gives undefined, so that a caller can tell it from a real value; list numbers
 * fall back to arabic ones instead.
 */
import { ptToPx, pxToPt } from "#protocol/slides/units.ts";

/** What a text says about its letters, in the measures of office files. */

export const parseHtml = (html: string): HTMLElement =>
  new DOMParser().parseFromString(html, "text/html").body;

/**
 * The unit is required: "-3pt" and ".5px" match, while "12" and "1.5em" don't.
 */
const LENGTH = /^(-?\d*\.?\d+)(px|pt)$/i;

export function cssLengthToPt(text: string | undefined): number | undefined {
  const [, number, unit] = LENGTH.exec(text?.trim() ?? "") ?? [];
  if (number === undefined) return undefined;
  return unit!.toLowerCase() === "px" ? pxToPt(Number(number)) : Number(number);
}

export function cssLengthToPx(text: string | undefined): number | undefined {
  const points = cssLengthToPt(text);
  return points === undefined ? undefined : ptToPx(points);
}

export function cssFontSizeToPt(text: string | undefined): number | undefined {
  const points = cssLengthToPt(text);
  // Zero and negative lengths are valid elsewhere, but no letters have such a size.
  return points !== undefined && points > 0 ? points : undefined;
}

/**
 * The attribute counts from 1: "3" reads index 2, which is 12 points. "0", "8" and words find no
 * entry and give undefined.
 */
const SIZES = [7.5, 10, 12, 13.5, 18, 24, 36];
/** The size of letters in old texts, from 1 to 7. */
export const fontSizeAttrToPt = (size: string | undefined): number | undefined =>
  SIZES[parseInt(size ?? "", 10) - 1];

const GENERIC = /^(?:serif|sans-serif|monospace|cursive|fantasy|system-ui|inherit|initial|ui-.*)$/i;

/** The first font of a list that is a font. */
export function normalizeFontFace(families: string | undefined | null): string | undefined {
  // Quotes go before the generic names are sorted out, so that sans-serif, "Open Sans" gives Open
  // Sans.
  const names = (families ?? "").split(",").map((name) =>
    name
      .trim()
      .replace(/^["']|["']$/g, "")
      .trim(),
  );
  return names.find((name) => name && !GENERIC.test(name));
}

/**
 * The keys differ by case: "a" and "A" are different numberings.
 */
const NUMBERINGS: Readonly<Record<string, string>> = {
  "1": "arabicPeriod",
  a: "alphaLcPeriod",
  A: "alphaUcPeriod",
  i: "romanLcPeriod",
  I: "romanUcPeriod",
};
/** The kinds of numbers by the "type" of a numbered list. */
export const orderedListNumberTypes = (type: string | null): string =>
  NUMBERINGS[type ?? ""] ?? "arabicPeriod";

const ALIGNMENTS = ["left", "center", "right", "justify"] as const;
export type Alignment = (typeof ALIGNMENTS)[number];
export const alignmentOf = (text: string | undefined): Alignment | undefined =>
  ALIGNMENTS.find((known) => known === text?.trim().toLowerCase());

const BOLD_FROM = 700;
export const isBold = (weight: string): boolean => weight === "bold" || Number(weight) >= BOLD_FROM;
export const isText = (node: Node): node is Text => node.nodeType === Node.TEXT_NODE;
export const isElement = (node: Node): node is HTMLElement => node.nodeType === Node.ELEMENT_NODE;
