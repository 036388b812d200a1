import { createDocument, getSchema } from "@tiptap/core";
import type { Node } from "@tiptap/pm/model";
import type { SlideTableCell } from "#protocol/slides/model.ts";
import { paragraphsOf, writtenCell } from "../elements/tables/structure.ts";
import { normalizeTextContentHtml } from "./looseText.ts";
import { mergeTexts } from "./mergeTexts.ts";
import { buildSlideRichTextExtensions } from "./richTextExtensions.ts";
import { storedHtml } from "./storedHtml.ts";

/** Texts as a deck keeps them, put together as `mergeTexts()` does it. */

let schema: ReturnType<typeof getSchema> | undefined;

const read = (html: string): Node =>
  createDocument(
    normalizeTextContentHtml(html) ?? "",
    (schema ??= getSchema(buildSlideRichTextExtensions())),
  );

export function mergeHtml(common: string, theirs: string, own: string): string {
  if (own === common || own === theirs) return theirs;
  if (theirs === common) return own;
  return storedHtml(mergeTexts(read(common), read(theirs), read(own)));
}

/** Whether a text has all that was done in another one since `common`. */
export function holdsWords(common: string, text: string, other: string): boolean {
  const whole = read(text);
  return mergeTexts(read(common), whole, read(other)).eq(whole);
}

type Words = Pick<SlideTableCell, "text" | "richText">;

/** The words of a table's cell, which has them with their looks only where these say something. */
export function mergeCellWords(common: Words, theirs: Words, own: Words): Words {
  const [before, other, mine] = [common, theirs, own].map(
    ({ text, richText }) => richText ?? paragraphsOf(text),
  ) as [string, string, string];
  const merged = mergeHtml(before, other, mine);
  const same = merged === other ? theirs : merged === mine ? own : writtenCell({ id: "", text: "" }, merged);
  return { text: same.text, ...(same.richText && { richText: same.richText }) };
}

/** Texts that have no looks, such as what a speaker wants to say. */
export const mergePlain = (common: string, theirs: string, own: string): string =>
  mergeCellWords({ text: common }, { text: theirs }, { text: own }).text;
