import { LINE_HEIGHT } from "../engine/sizes.ts";
import type { TextContext } from "./renderer.ts";

/**
 * Texts on the canvas. They stand in lines as a page would place them, so that an editor that opens over a cell doesn't
 * move its words. The font is the context's; what was once measured is kept by font.
 */

export interface TextLayout {
  lines: readonly TextLine[];
  /** It begins at the right. */
  isRightToLeft: boolean;
}

export interface TextLine {
  text: string;
  width: number;
}

interface TextOptions {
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

/** Lines break at any character; the last one that is allowed ends in "..." when more would follow. */
export function paintWrappedText(
  ctx: CanvasRenderingContext2D,
  { maxLines = Infinity, ...options }: TextOptions & { maxLines?: number },
): void {
  paintLayout(ctx, wrapText(ctx, options.text, options.maxWidth, maxLines), options);
}

/** One line, also of a text that has several. */
export function paintClippedText(ctx: CanvasRenderingContext2D, options: TextOptions): void {
  paintLayout(ctx, clipText(ctx, options.text, options.maxWidth), options);
}

function paintLayout(
  ctx: CanvasRenderingContext2D,
  { lines, isRightToLeft }: TextLayout,
  {
    x,
    y,
    maxWidth,
    fill,
    lineHeight = LINE_HEIGHT,
    textAlign = "left",
    isUnderline = false,
  }: Omit<TextOptions, "text">,
): void {
  if (lines.length === 0) return;
  const align = textAlign === "left" && isRightToLeft ? "right" : textAlign;
  const anchor = align === "left" ? x : align === "right" ? x + maxWidth : x + maxWidth / 2;
  const baseline = y + baselineWithin(ctx, lineHeight);
  ctx.fillStyle = fill;
  ctx.textAlign = align;
  ctx.textBaseline = "alphabetic";
  if (isRightToLeft) ctx.direction = "rtl";
  for (const [at, { text, width }] of lines.entries()) {
    ctx.fillText(text, anchor, baseline + at * lineHeight);
    if (isUnderline) {
      const left = align === "left" ? anchor : align === "right" ? anchor - width : anchor - width / 2;
      ctx.fillRect(left, Math.round(baseline + at * lineHeight) + 2, width, 1);
    }
  }
  if (isRightToLeft) ctx.direction = "ltr";
}

// ---- Layout

/** So much of one text is looked at; nobody reads more in a cell. */
export const WRAP_SCAN_CHAR_CAP = 2000;
const ELLIPSIS = "...";

export function wrapText(ctx: TextContext, text: string, maxWidth: number, maxLines: number): TextLayout {
  return kept(`${ctx.font}|${maxWidth}|${maxLines}`, text, () => {
    const script = scriptOf(text);
    const scanned = text.length > WRAP_SCAN_CHAR_CAP ? text.slice(0, WRAP_SCAN_CHAR_CAP) : text;
    const pieces = piecesOf(scanned, script);
    const lines: TextLine[] = [];
    let line: Line = emptyLine();
    for (const [at, piece] of pieces.entries()) {
      const isLast = lines.length >= maxLines - 1;
      if (piece === "\n") {
        if (isLast && at < pieces.length - 1) {
          lines.push(shortened(ctx, line, maxWidth, script));
          return { lines, isRightToLeft: script.isRightToLeft };
        }
        lines.push({ text: line.pieces.join(""), width: line.width });
        line = emptyLine();
        continue;
      }
      const width = widthWith(ctx, line, piece, script);
      if (width > maxWidth && line.pieces.length > 0) {
        if (isLast) {
          lines.push(shortened(ctx, line, maxWidth, script));
          return { lines, isRightToLeft: script.isRightToLeft };
        }
        lines.push({ text: line.pieces.join(""), width: line.width });
        line = { pieces: [piece], width: widthWith(ctx, emptyLine(), piece, script) };
      } else {
        line.pieces.push(piece);
        line.width = width;
      }
    }
    if (line.pieces.length > 0 && lines.length < maxLines) {
      const isCut = scanned.length < text.length;
      lines.push(
        isCut ? shortened(ctx, line, maxWidth, script) : { text: line.pieces.join(""), width: line.width },
      );
    }
    return { lines, isRightToLeft: script.isRightToLeft };
  });
}

export function clipText(ctx: TextContext, text: string, maxWidth: number): TextLayout {
  return kept(`${ctx.font}|${maxWidth}`, text, () => {
    const oneLine = text.slice(0, WRAP_SCAN_CHAR_CAP).replace(/\s+/g, " ");
    const script = scriptOf(oneLine);
    const line = emptyLine();
    let isCut = text.length > WRAP_SCAN_CHAR_CAP;
    for (const piece of piecesOf(oneLine, script)) {
      const width = widthWith(ctx, line, piece, script);
      if (width > maxWidth) {
        isCut = true;
        break;
      }
      line.pieces.push(piece);
      line.width = width;
    }
    const shown = isCut
      ? shortened(ctx, line, maxWidth, script)
      : { text: line.pieces.join(""), width: line.width };
    return { lines: shown.text ? [shown] : [], isRightToLeft: script.isRightToLeft };
  });
}

interface Line {
  pieces: string[];
  width: number;
}
const emptyLine = (): Line => ({ pieces: [], width: 0 });

/** The line with "..." behind it, and as many characters fewer as that takes. */
function shortened(ctx: TextContext, line: Line, maxWidth: number, script: Script): TextLine {
  const dots = widthOf(ctx, ELLIPSIS);
  const pieces = [...line.pieces];
  let { width } = line;
  while (pieces.length > 0 && width + dots > maxWidth) {
    const piece = pieces.pop()!;
    width = script.isJoined ? widthOf(ctx, pieces.join("")) : width - widthOf(ctx, piece);
  }
  return { text: pieces.join("") + ELLIPSIS, width: Math.min(width + dots, maxWidth) };
}

/** Letters that take another form beside others can't be measured alone. */
const widthWith = (ctx: TextContext, line: Line, piece: string, script: Script) =>
  script.isJoined ? ctx.measureText(line.pieces.join("") + piece).width : line.width + widthOf(ctx, piece);

interface Script {
  /** One code unit is one character. */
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
  const firstLetter = /\p{L}/u.exec(text)?.[0] ?? "";
  return {
    isPlain: false,
    isJoined: /[\u0600-\u08ff\u0900-\u0dff\u1000-\u109f\u1780-\u17ff\ufb50-\ufdff\ufe70-\ufefc]/.test(text),
    isRightToLeft: /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefc]/.test(firstLetter),
  };
}

/** What a person sees as one character; an emoji is never cut in half. */
function piecesOf(text: string, { isPlain }: Script): string[] {
  if (isPlain) return text.split("");
  segmenter ??= new Intl.Segmenter();
  return Array.from(segmenter.segment(text), ({ segment }) => (segment === "\r\n" ? "\n" : segment));
}
/** The first one of a window costs it some 50 ms. */
let segmenter: Intl.Segmenter | undefined;

// ---- What was measured

const widths = new Map<string, Map<string, number>>();
const baselines = new Map<string, { ascent: number; descent: number }>();
/** Two ages: when the younger one is full it becomes the older, and what nobody asked for again is gone. */
let layouts = new Map<string, Map<string, TextLayout>>();
let olderLayouts = layouts;
let layoutCount = 0;
/** Several screens full. */
const MAX_LAYOUTS = 8000;

function kept(style: string, text: string, lay: () => TextLayout): TextLayout {
  let ofStyle = layouts.get(style);
  const known = ofStyle?.get(text);
  if (known) return known;
  const layout = olderLayouts.get(style)?.get(text) ?? lay();
  if (layoutCount >= MAX_LAYOUTS) {
    olderLayouts = layouts;
    layouts = new Map();
    layoutCount = 0;
    ofStyle = undefined;
  }
  if (!ofStyle) {
    ofStyle = new Map();
    layouts.set(style, ofStyle);
  }
  ofStyle.set(text, layout);
  layoutCount++;
  return layout;
}

function widthOf(ctx: TextContext, piece: string): number {
  let ofFont = widths.get(ctx.font);
  if (!ofFont) {
    ofFont = new Map();
    widths.set(ctx.font, ofFont);
  }
  let width = ofFont.get(piece);
  if (width === undefined) {
    width = ctx.measureText(piece).width;
    ofFont.set(piece, width);
  }
  return width;
}

/** From the upper edge of a line to where its letters stand, as a page has it. */
function baselineWithin(ctx: TextContext, lineHeight: number): number {
  let font = baselines.get(ctx.font);
  if (!font) {
    const { fontBoundingBoxAscent, fontBoundingBoxDescent } = ctx.measureText("x");
    font = { ascent: Math.round(fontBoundingBoxAscent), descent: Math.round(fontBoundingBoxDescent) };
    baselines.set(ctx.font, font);
  }
  return Math.floor((lineHeight - font.ascent - font.descent) / 2) + font.ascent;
}

/** When a font has arrived, all widths are others. */
export function forgetTextWidths(): void {
  widths.clear();
  baselines.clear();
  layouts = new Map();
  olderLayouts = layouts;
  layoutCount = 0;
}

/** To measure texts outside of painting. Nothing where there is no canvas. */
export function createCanvasFontContext(font: string): TextContext | null {
  measuring ??= document.createElement("canvas").getContext("2d");
  if (measuring) measuring.font = font;
  return measuring;
}
let measuring: CanvasRenderingContext2D | null | undefined;
