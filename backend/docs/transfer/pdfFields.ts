/*
 * Turns filled-in form fields and notes on a page into pieces of text and weaves them into the
 * page's words, so that they read as if printed there. Each annotation first becomes a string; an
 * empty one is dropped, others go next to a word at the same height or onto a line of their own.
 * The search runs over the growing copy, so a field placed earlier can be the neighbour of a later
 * one.
 */
import type { Piece } from "./readPdf.ts";

/** What lies on a page beside its drawing; the reader's own types say nothing of it. */
interface Annotation {
  /** The place on the page: left, bottom, right, top. */
  rect: [number, number, number, number];
  hidden?: boolean;
  fieldType?: string;
  fieldValue?: unknown;
  options?: { exportValue: string; displayValue: string }[];
  password?: boolean;
  checkBox?: boolean;
  exportValue?: string;
  radioButton?: boolean;
  buttonValue?: string;
  /** What somebody has written onto the page, in lines. */
  textContent?: string[];
}

/** Puts among a page's words what somebody has filled in or written onto it, at its place. */
export function withFields(words: readonly Piece[], annotations: readonly Annotation[]): Piece[] {
  const pieces = [...words];
  for (const annotation of annotations) {
    const str = annotation.hidden ? "" : wordsOf(annotation).replace(/\s+/g, " ").trim();
    if (!str) continue;
    const [left, bottom, right, top] = annotation.rect;
    const middle = (top + bottom) / 2;
    const field = { str, width: right - left, fontName: "", isFilled: true };
    const at = (y: number) => [1, 0, 0, 1, left, y];
    // A third of the height above the baseline is about the middle of the letters. With baseline
    // 700 and height 10 that is 703.3, so a field whose middle is 706 is in line.
    const isInLine = ({ str, height, transform }: Piece) =>
      str.trim() !== "" && Math.abs(transform[5]! + height / 3 - middle) < height;
    const isLeft = ({ transform }: Piece) => transform[4]! < left;

    const before = pieces.findLastIndex((piece) => isInLine(piece) && isLeft(piece));
    const behind = pieces.findIndex((piece) => isInLine(piece) && !isLeft(piece));
    // An index of -1 finds nothing, so the word to the right steps in when none stands to the
    // left.
    const neighbour = pieces[before] ?? pieces[behind];
    if (!neighbour) {
      // With no word above, -1 + 1 puts the field first.
      const above = pieces.findLastIndex(({ str, transform }) => str.trim() && transform[5]! > middle);
      const height = Math.min(top - bottom, 10);
      pieces.splice(above + 1, 0, { ...field, height, transform: at(middle), hasEOL: true });
      continue;
    }
    const { height, transform, hasEOL } = neighbour;
    const placed = { ...field, height, transform: at(transform[5]!) };
    // The end of the line moves from the left neighbour to the field, or the line would break
    // between them.
    if (before < 0) pieces.splice(behind, 0, { ...placed, hasEOL: false });
    else pieces.splice(before, 1, { ...neighbour, hasEOL: false }, { ...placed, hasEOL });
  }
  return pieces;
}

function wordsOf(annotation: Annotation): string {
  const { fieldType, fieldValue, options = [], textContent = [] } = annotation;
  if (!fieldType) return textContent.join(" ");
  if (annotation.checkBox) return fieldValue === annotation.exportValue ? "☒" : "☐";
  if (annotation.radioButton) return fieldValue === annotation.buttonValue ? "☒" : "☐";
  // Field types other than text and choice add nothing, nor do passwords.
  if (annotation.password || !/^(Tx|Ch)$/.test(fieldType)) return "";
  const shown = (value: unknown) =>
    options.find(({ exportValue }) => exportValue === value)?.displayValue ?? String(value ?? "");
  // One value and a list of chosen ones take the same way: ["a", "b"] becomes "a, b".
  return [fieldValue].flat().map(shown).join(", ");
}
