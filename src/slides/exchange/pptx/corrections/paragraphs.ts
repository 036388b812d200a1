/*
 * Carries paragraph indents and the look of list marks from an element's HTML into the paragraphs
 * of its shape. The collect functions walk the HTML in document order and push one entry per
 * paragraph, empty where there is nothing to say. The apply functions then match entries to a:p
 * elements purely by position, through pairs. A missing or extra entry would therefore shift the
 * settings of the paragraphs behind it.
 */
import { cssLengthToPt } from "../htmlStyles.ts";
import { childrenOf, childOf, insertBefore, xml, type XmlElement } from "../xml.ts";
import { findShape } from "./shapeTree.ts";
import type { PptxPatchSet } from "./patches.ts";

const EMU_PER_POINT = 12_700;
const BULLETS = ["a:buChar", "a:buAutoNum", "a:buBlip"];

/** An indent in the measure of the file. */
export interface ParagraphIndent {
  indent?: number;
  marL?: number;
}

export interface BulletLook {
  color?: string;
  fontSize?: string;
  fontFamily?: string;
}

const isList = ({ tagName }: Element) => tagName === "UL" || tagName === "OL";
const childrenIn = (element: Element) => [...element.children] as HTMLElement[];

/** Collects the indents of a text: one for each paragraph that the export writes, in the same order. */
export function collectParagraphIndents(element: Element, paragraphs: ParagraphIndent[]): void {
  for (const child of childrenIn(element))
    if (child.tagName === "P") {
      // A first-line indent may be negative, for a hanging one, whereas a left margin has to be
      // above zero. 18pt becomes 228,600.
      const [first, left] = [cssLengthToPt(child.style.textIndent), cssLengthToPt(child.style.paddingLeft)];
      paragraphs.push({
        ...(first && { indent: Math.round(first * EMU_PER_POINT) }),
        ...(left && left > 0 && { marL: Math.round(left * EMU_PER_POINT) }),
      });
    } else collectParagraphIndents(child, paragraphs);
}

export function collectBulletStyles(
  element: Element,
  paragraphs: BulletLook[],
  inherited: BulletLook = {},
): void {
  for (const child of childrenIn(element))
    if (child.tagName === "P") paragraphs.push({});
    else if (isList(child)) collectListBulletStyles(child, paragraphs, ownLook(child) ?? inherited);
    else collectBulletStyles(child, paragraphs, inherited);
}

function ownLook(list: Element): BulletLook | undefined {
  // Numbered lists have no look of their own here, so the caller's fallback applies to them.
  if (list.tagName !== "UL") return undefined;
  const [color, fontSize, fontFamily] = ["color", "font-size", "font"].map((name) =>
    list.getAttribute(`data-bullet-${name}`),
  );
  if (!color && !fontSize && !fontFamily) return undefined;
  // A list that sets just a colour says nothing of size or font; these aren't filled in from an
  // outer list.
  return { ...(color && { color }), ...(fontSize && { fontSize }), ...(fontFamily && { fontFamily }) };
}

function collectListBulletStyles(list: Element, paragraphs: BulletLook[], look: BulletLook): void {
  for (const item of childrenIn(list)) {
    if (item.tagName !== "LI") continue;
    const parts = childrenIn(item).filter((part) => part.tagName === "P" || isList(part));
    // An item with bare text still makes one paragraph, so it needs its entry.
    if (parts.length === 0) paragraphs.push({ ...look });
    // A red list whose item holds a P and an unstyled inner list with one item gives the entries
    // red and empty.
    for (const part of parts)
      if (part.tagName === "P") paragraphs.push({ ...look });
      // as on the page, lists within lists have marks of their own
      else collectListBulletStyles(part, paragraphs, ownLook(part) ?? {});
  }
}

/** The paragraphs of a shape beside what shall be said of them. */
function* pairs<Item>(slide: XmlElement, entry: Parameters<typeof findShape>[1] & { paragraphs: Item[] }) {
  const shape = findShape(slide, entry, "p:sp");
  const body = shape && childOf(shape, "p:txBody");
  const paragraphs = body ? childrenOf(body).filter(({ name }) => name === "a:p") : [];
  for (const [at, paragraph] of paragraphs.entries()) {
    const item = entry.paragraphs[at];
    // Paragraphs beyond the collected entries stay untouched.
    if (item === undefined) return;
    let properties = childOf(paragraph, "a:pPr");
    // The schema wants a:pPr as the first child of its paragraph.
    if (!properties) paragraph.children.unshift((properties = xml("a:pPr")));
    yield [properties, item] as const;
  }
}

export function applyTextIndents(slide: XmlElement, entries: PptxPatchSet["textIndents"]): void {
  for (const entry of entries)
    for (const [properties, { indent, marL }] of pairs(slide, entry)) {
      if (indent) properties.attributes["indent"] = String(indent);
      // The left margin of a list paragraph holds the room for its mark, so the written one stays.
      if (marL && !childOf(properties, ...BULLETS)) properties.attributes["marL"] = String(marL);
    }
}

export function applyBulletStyles(slide: XmlElement, entries: PptxPatchSet["bulletStyles"]): void {
  for (const entry of entries)
    for (const [properties, { color, fontSize, fontFamily }] of pairs(slide, entry)) {
      if (!childOf(properties, "a:buChar", "a:buAutoNum")) continue;
      // Elements go right before the mark, so the calls below must run in the schema's order:
      // colour, size, font, mark.
      const add = (element: XmlElement) => insertBefore(properties, element, "a:buChar", "a:buAutoNum");
      // Takes the first six hex digits, so #112233ff loses its alpha; short forms such as #abc
      // don't match and set no colour.
      const digits = color && /^#?([\da-f]{6})/i.exec(color)?.[1];
      if (digits) add(xml("a:buClr", {}, xml("a:srgbClr", { val: digits.toUpperCase() })));
      const size = bulletSize(fontSize);
      if (size) add(size);
      if (fontFamily) add(xml("a:buFont", { typeface: fontFamily }));
    }
}

/** The size of a list's mark: of the letters beside it, or in points. */
function bulletSize(text = ""): XmlElement | undefined {
  const [, number, unit] = /^(\d+(?:\.\d+)?)(%|pt)$/.exec(text.trim()) ?? [];
  if (!number) return undefined;
  // Percentages are written in thousandths and points in hundredths: 120% gives 120,000 and 12pt
  // gives 1,200. Fractions of a percent are cut off, so 87.5% gives 87,000.
  return unit === "%"
    ? xml("a:buSzPct", { val: parseInt(number, 10) * 1000 })
    : xml("a:buSzPts", { val: Number(number) * 100 });
}
