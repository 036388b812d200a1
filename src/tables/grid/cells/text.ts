import { isRightToLeft } from "#protocol/rightToLeft.ts";
import { LINE_HEIGHT } from "../engine/sizes.ts";
import type { CanvasTheme } from "../engine/types.ts";

/**
 * Texts on the canvas. They stand in lines as a page would place them, so that an editor that opens over a cell doesn't
 * move its words. What was once measured is kept by font.
 */

export interface TextLayout {
  lines: readonly TextLine[];
  /** Whether the text begins at the right. */
  isRightToLeft: boolean;
}

interface TextLine {
  text: string;
  width: number;
}

interface TextOptions {
  /** The font as in a style sheet. */
  font: string;
  text: string;
  /** The left edge of its room, and the upper edge of its first line. */
  x: number;
  y: number;
  maxWidth: number;
  fill: string;
  lineHeight?: number;
  /** "left" is where the text begins, which is the right side for some scripts. */
  textAlign?: "left" | "center" | "right";
  isUnderline?: boolean;
}

/** The last line that is allowed ends in "..." when more would follow. */
export function paintWrappedText(
  ctx: CanvasRenderingContext2D,
  options: TextOptions & { maxLines?: number },
): void {
  paintLayout(
    ctx,
    wrapText(options.font, options.text, options.maxWidth, options.maxLines ?? Infinity),
    options,
  );
}

/** Paints a text in one line, also one that has several. */
export function paintClippedText(ctx: CanvasRenderingContext2D, options: TextOptions): void {
  paintLayout(ctx, clipText(options.font, options.text, options.maxWidth), options);
}

function paintLayout(
  ctx: CanvasRenderingContext2D,
  { lines, isRightToLeft }: TextLayout,
  { font, x, y, maxWidth, fill, lineHeight = LINE_HEIGHT, textAlign = "left", isUnderline }: TextOptions,
): void {
  if (lines.length === 0) return;
  const align = textAlign === "left" && isRightToLeft ? "right" : textAlign;
  const anchor = align === "left" ? x : align === "right" ? x + maxWidth : x + maxWidth / 2;
  const baseline = y + baselineWithin(measuresOf(font), lineHeight);
  ctx.font = font;
  ctx.fillStyle = fill;
  ctx.textAlign = align;
  ctx.textBaseline = "alphabetic";
  if (isRightToLeft) ctx.direction = "rtl";
  for (let at = 0; at < lines.length; at++) {
    const { text, width } = lines[at]!;
    ctx.fillText(text, anchor, baseline + at * lineHeight);
    if (!isUnderline) continue;
    const left = align === "left" ? anchor : align === "right" ? anchor - width : anchor - width / 2;
    ctx.fillRect(left, Math.round(baseline + at * lineHeight) + 2, width, 1);
  }
  if (isRightToLeft) ctx.direction = "ltr";
}

// ---- Layout

/** How many characters of one text are looked at; nobody reads more in a cell. */
const WRAP_SCAN_CHAR_CAP = 2000;
const ELLIPSIS = "...";

export function wrapText(font: string, text: string, maxWidth: number, maxLines: number): TextLayout {
  const measures = measuresOf(font);
  return kept(measures, maxWidth * 1000 + Math.min(maxLines, 999), text, () => {
    const script = scriptOf(text);
    const scanned = startOf(text, WRAP_SCAN_CHAR_CAP);
    const pieces = piecesOf(scanned, script);
    const lines: TextLine[] = [];
    let line: Line = emptyLine();
    for (const [at, piece] of pieces.entries()) {
      const isLast = lines.length >= maxLines - 1;
      if (piece === "\n") {
        if (isLast && at < pieces.length - 1) {
          lines.push(shortened(measures, line, maxWidth, script));
          return { lines, isRightToLeft: script.isRightToLeft };
        }
        lines.push({ text: line.pieces.join(""), width: line.width });
        line = emptyLine();
        continue;
      }
      const width = widthWith(measures, line, piece, script);
      if (width > maxWidth && line.pieces.length > 0) {
        if (isLast) {
          lines.push(shortened(measures, line, maxWidth, script));
          return { lines, isRightToLeft: script.isRightToLeft };
        }
        const end = breakBefore(line.pieces, piece);
        lines.push(lineOf(measures, line.pieces.slice(0, end), script));
        // a blank at the end of a line needs no room
        const rest = piece === " " && end === line.pieces.length ? [] : [...line.pieces.slice(end), piece];
        line = { pieces: rest, width: lineOf(measures, rest, script).width };
      } else {
        line.pieces.push(piece);
        line.width = width;
      }
    }
    if (line.pieces.length > 0 && lines.length < maxLines) {
      const isCut = scanned.length < text.length;
      lines.push(
        isCut
          ? shortened(measures, line, maxWidth, script)
          : { text: line.pieces.join(""), width: line.width },
      );
    }
    return { lines, isRightToLeft: script.isRightToLeft };
  });
}

export function clipText(font: string, text: string, maxWidth: number): TextLayout {
  const measures = measuresOf(font);
  return kept(measures, maxWidth * 1000, text, () => {
    const oneLine = startOf(text, WRAP_SCAN_CHAR_CAP).replace(/\s+/g, " ");
    const script = scriptOf(oneLine);
    const line = emptyLine();
    let isCut = text.length > WRAP_SCAN_CHAR_CAP;
    for (const piece of piecesOf(oneLine, script)) {
      const width = widthWith(measures, line, piece, script);
      if (width > maxWidth) {
        isCut = true;
        break;
      }
      line.pieces.push(piece);
      line.width = width;
    }
    const shown = isCut
      ? shortened(measures, line, maxWidth, script)
      : { text: line.pieces.join(""), width: line.width };
    return { lines: shown.text ? [shown] : [], isRightToLeft: script.isRightToLeft };
  });
}

/** The beginning of a text: so many characters at most, and no half of one at the end. */
export const startOf = (text: string, length: number): string =>
  text.length > length ? text.slice(0, length).replace(/[\ud800-\udbff]$/, "") : text;

interface Line {
  pieces: string[];
  width: number;
}
const emptyLine = (): Line => ({ pieces: [], width: 0 });

function lineOf(measures: FontMeasures, pieces: readonly string[], script: Script): TextLine {
  const text = pieces.join("");
  if (script.isJoined) return { text, width: measuredWidth(measures, text) };
  return { text, width: pieces.reduce((width, piece) => width + widthOf(measures, piece), 0) };
}

/**
 * How many of a full line's characters stay in it: as in the editor that opens over the cell, words go to the next line
 * whole, unless they are longer than a line.
 */
function breakBefore(pieces: readonly string[], next: string): number {
  for (let at = pieces.length; at > 0; at--) {
    const [before, after] = [pieces[at - 1]!, pieces[at] ?? next];
    if ((at === pieces.length && next === " ") || /[\s-]/.test(before)) return at;
    const isBetweenSigns = SIGN.test(before) || SIGN.test(after);
    if (isBetweenSigns && !NOT_FIRST.test(after) && !NOT_LAST.test(before)) return at;
  }
  return pieces.length;
}

/** Chinese, Japanese and Korean lines break between any two of them. */
const SIGN = /[\u3000-\u9fff\uac00-\ud7a3\uff00-\uffef]/;
const NOT_FIRST = /[、。〉》」』】〕・ー,.:;!?)…%\])},.:;!?]/;
const NOT_LAST = /[〈《「『【〔(([{]/;

/** The line with "..." behind it, and as many characters fewer as that takes. */
function shortened(measures: FontMeasures, line: Line, maxWidth: number, script: Script): TextLine {
  const dots = widthOf(measures, ELLIPSIS);
  const pieces = [...line.pieces];
  let { width } = line;
  while (pieces.length > 0 && width + dots > maxWidth) {
    const piece = pieces.pop()!;
    width = script.isJoined ? measuredWidth(measures, pieces.join("")) : width - widthOf(measures, piece);
  }
  return { text: pieces.join("") + ELLIPSIS, width: Math.min(width + dots, maxWidth) };
}

/** Letters that take another form beside others can't be measured alone. */
const widthWith = (measures: FontMeasures, line: Line, piece: string, script: Script) =>
  script.isJoined
    ? measuredWidth(measures, line.pieces.join("") + piece)
    : line.width + widthOf(measures, piece);

interface Script {
  /** Whether one code unit is one character. */
  isPlain: boolean;
  isJoined: boolean;
  isRightToLeft: boolean;
}

const PLAIN: Script = { isPlain: true, isJoined: false, isRightToLeft: false };

function scriptOf(text: string): Script {
  // Latin, Greek, Cyrillic, punctuation, Chinese, Japanese, Korean
  if (
    /^[\n\t\x20-\u02ff\u0370-\u0482\u048a-\u058f\u2010-\u2027\u20a0-\u20bf\u3000-\u3098\u309b-\u9fff\uac00-\ud7a3\uff00-\uffef]*$/.test(
      text,
    )
  ) {
    return PLAIN;
  }
  return {
    isPlain: false,
    isJoined: /[\u0600-\u08ff\u0900-\u0dff\u1000-\u109f\u1780-\u17ff\ufb50-\ufdff\ufe70-\ufefc]/.test(text),
    isRightToLeft: isRightToLeft(text),
  };
}

/** The characters of a text as a person sees them; an emoji is never cut in half. */
function piecesOf(text: string, { isPlain }: Script): string[] {
  if (isPlain) return text.split("");
  segmenter ??= new Intl.Segmenter();
  return Array.from(segmenter.segment(text), ({ segment }) => (segment === "\r\n" ? "\n" : segment));
}
/** What divides texts into letters. The first one of a window costs it some 50 ms. */
let segmenter: Intl.Segmenter | undefined;

// ---- What was measured

interface FontMeasures {
  context: CanvasRenderingContext2D | null;
  widths: Map<string, number>;
  ascent: number;
  descent: number;
  /** Laid out texts by the room that they have, then by text. */
  layouts: Map<number, Map<string, TextLayout>>;
  /** Two ages: when the younger one is full it becomes the older, and what nobody asked for again is gone. */
  olderLayouts: Map<number, Map<string, TextLayout>>;
  layoutCount: number;
}

const fonts = new Map<string, FontMeasures>();
/** How many laid out texts are kept: several screens full. */
const MAX_LAYOUTS = 8000;

function measuresOf(font: string): FontMeasures {
  let measures = fonts.get(font);
  if (!measures) {
    const context = createMeasuringContext(font);
    const metrics = context?.measureText("x");
    measures = {
      context,
      widths: new Map(),
      ascent: Math.round(metrics?.fontBoundingBoxAscent ?? 0),
      descent: Math.round(metrics?.fontBoundingBoxDescent ?? 0),
      layouts: new Map(),
      olderLayouts: new Map(),
      layoutCount: 0,
    };
    fonts.set(font, measures);
  }
  return measures;
}

function kept(measures: FontMeasures, room: number, text: string, lay: () => TextLayout): TextLayout {
  const known = measures.layouts.get(room)?.get(text);
  if (known) return known;
  const layout = measures.olderLayouts.get(room)?.get(text) ?? lay();
  if (measures.layoutCount >= MAX_LAYOUTS) {
    measures.olderLayouts = measures.layouts;
    measures.layouts = new Map();
    measures.layoutCount = 0;
  }
  let ofRoom = measures.layouts.get(room);
  if (!ofRoom) {
    ofRoom = new Map();
    measures.layouts.set(room, ofRoom);
  }
  ofRoom.set(text, layout);
  measures.layoutCount++;
  return layout;
}

function widthOf(measures: FontMeasures, piece: string): number {
  let width = measures.widths.get(piece);
  if (width === undefined) {
    width = measuredWidth(measures, piece);
    measures.widths.set(piece, width);
  }
  return width;
}

const measuredWidth = ({ context }: FontMeasures, text: string): number =>
  context?.measureText(text).width ?? 0;

/** How far it is from the upper edge of a line to where its letters stand, as a page has it. */
const baselineWithin = ({ ascent, descent }: FontMeasures, lineHeight: number): number =>
  Math.floor((lineHeight - ascent - descent) / 2) + ascent;

/** All equally wide, so that the numbers of a column stand below each other. */
export const CELL_DIGITS = "tabular-nums";

/** Forgets how wide texts are: when a font has arrived, all widths are others. */
export const forgetTextWidths = (): void => fonts.clear();

/** Loads the fonts of the grid before its first frame, so that no text moves when they arrive. */
export async function loadCanvasFonts({
  fontFamily,
  fontWeight,
  headerFontWeight,
}: CanvasTheme): Promise<void> {
  const weights = new Set([fontWeight, headerFontWeight]);
  // without the font there are others
  await Promise.allSettled(
    Array.from(weights, (weight) => document.fonts?.load(`${weight} 13px ${fontFamily}`)),
  );
}

/** Makes a canvas that measures texts outside of painting. Nothing where there is none. */
function createMeasuringContext(font: string): CanvasRenderingContext2D | null {
  const canvas = document.createElement("canvas");
  canvas.style.fontVariantNumeric = CELL_DIGITS;
  const context = canvas.getContext("2d");
  // its style only counts where it stands in the page
  document.body.append(canvas);
  if (context) context.font = font;
  canvas.remove();
  return context;
}
