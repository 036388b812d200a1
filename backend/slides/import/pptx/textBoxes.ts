import { emuToPx, ptToPx, pxToPt, roundTo } from "#protocol/slides/units.ts";
import { boxFields, type Frame, pointOnPage, uprightFrame } from "./frames.ts";
import type { Fields } from "./shapes.ts";
import { LINE_HEIGHT, type ReadText } from "./text.ts";
import { numberOf, textOf, type XmlNode } from "./xml.ts";

/** How words lie in their box or shape. */
export interface TextSettings {
  verticalAlign: "top" | "middle" | "bottom";
  /** The box's margins in points. */
  margin: { top: number; right: number; bottom: number; left: number };
  autoFit: "shrink" | "resize" | undefined;
  /** How large letters are that were made smaller, as a share of what they say. */
  scale: number;
  /** How the lines run. */
  direction: string;
  isWrapped: boolean;
  columns: number;
  /** The room between the columns, in pixels. */
  columnGap: number;
}

/** Some programs turn the words within their box in place of saying how lines run. */
function directionOf(said = "horz", turn = 0): string {
  const quarters = Math.round(turn / 5_400_000) % 4;
  if (said !== "horz" || quarters % 2 === 0) return said;
  return quarters === 1 || quarters === -3 ? "vert" : "vert270";
}

/** What is said last counts. */
export function textSettings(bodies: readonly (XmlNode | undefined)[]): TextSettings {
  const last = (name: string) => bodies.findLast((each) => textOf(each, name) !== undefined);
  const inset = (name: string, standard: number) =>
    roundTo(pxToPt(emuToPx(numberOf(last(name), name) ?? standard)), 2);
  const fits = bodies.flatMap((each) => each?.children.filter(({ name }) => /Auto[fF]it$/.test(name)) ?? []);
  return {
    verticalAlign: ANCHORS[textOf(last("anchor"), "anchor") ?? ""] ?? "top",
    margin: {
      top: inset("tIns", 45_720),
      right: inset("rIns", 91_440),
      bottom: inset("bIns", 45_720),
      left: inset("lIns", 91_440),
    },
    autoFit: ({ normAutofit: "shrink", spAutoFit: "resize" } as const)[fits.at(-1)?.name ?? ""],
    scale: (numberOf(fits.at(-1), "fontScale") ?? 100_000) / 100_000,
    direction: directionOf(textOf(last("vert"), "vert"), numberOf(last("rot"), "rot")),
    isWrapped: textOf(last("wrap"), "wrap") !== "none",
    columns: Math.max(1, numberOf(last("numCol"), "numCol") ?? 1),
    columnGap: roundTo(emuToPx(numberOf(last("spcCol"), "spcCol") ?? 0), 2),
  };
}

export const ANCHORS: Readonly<Record<string, TextSettings["verticalAlign"]>> = {
  ctr: "middle",
  b: "bottom",
};

/** How wide letters that aren't Chinese, Japanese or Korean are for their height, on average. */
const LETTER_WIDTH = 0.5;

/** Makes a text box of a shape's words. A shape that `isArealess` shows nothing but these. */
export function textBox(given: Frame, text: ReadText, settings: TextSettings, isArealess: boolean): Fields {
  const { verticalAlign, margin, direction, isWrapped, columns, columnGap } = settings;
  let frame = { ...uprightFrame(given), flipH: false };
  // lines from below upwards are lines in a box that was turned
  if (direction === "vert270") {
    const { x, y, width, height } = frame;
    const [dx, dy] = [(width - height) / 2, (height - width) / 2];
    frame = { ...frame, x: x + dx, y: y + dy, width: height, height: width, turn: frame.turn + 270 };
  }
  const isVertical = direction !== "horz" && direction !== "vert270";
  if (!isWrapped && !isVertical) frame = widened(frame, text, margin);
  const { look, align, html } = text;
  // words that don't fit would be cut off here, where other programs let them hang out
  const hangsOut = !settings.autoFit && !isVertical && heightOf(frame, text, settings) > frame.height;
  if (hangsOut && isArealess) frame = grown(frame, text, settings);
  const autoFit = settings.autoFit ?? (hangsOut && !isArealess ? "shrink" : undefined);
  return {
    ...boxFields(frame),
    content: html,
    ...(look.font && { defaultFontName: look.font }),
    defaultFontSize: roundTo(look.size, 2),
    defaultColor: look.color,
    ...(look.colorKey && { defaultColorThemeKey: look.colorKey }),
    ...(align !== "left" && { defaultTextAlign: align }),
    ...(look.spacing && { wordSpace: roundTo(ptToPx(look.spacing), 2) }),
    verticalAlign,
    margin,
    ...(isVertical && { vertical: true }),
    ...(columns > 1 && { columns, columnGap }),
    ...(autoFit && { autoFit }),
  };
}

/** A line that may not break goes on beyond its box, and needs room for fonts that are a little wider here. */
function widened(frame: Frame, text: ReadText, margin: TextSettings["margin"]): Frame {
  const { align } = text;
  const needed = Math.max(...lineWidths(text)) + ptToPx(margin.left + margin.right);
  const more = Math.max(frame.width, needed) * 1.1 - frame.width;
  const share = { left: 0, justify: 0, center: 0.5, right: 1 }[align];
  return { ...frame, x: frame.x - more * share, width: frame.width + more };
}

/** About how wide the lines are, in pixels, if none of them broke. */
const lineWidths = ({ html, look }: ReadText): number[] =>
  html
    .split(/<\/p>|<br>/)
    .slice(0, -1)
    .map((line) => {
      const letters = line.replace(/<[^>]*>/g, "");
      const wide = letters.match(/[\u2e80-\uffef]/g)?.length ?? 0;
      return (wide + (letters.length - wide) * LETTER_WIDTH) * ptToPx(look.size);
    });

/** About how high a text is, with the margins. */
export function heightOf(
  { width }: Frame,
  text: ReadText,
  { margin, columns, columnGap }: TextSettings,
): number {
  const size = ptToPx(text.look.size);
  const across = width - ptToPx(margin.left + margin.right) - (columns - 1) * columnGap;
  const room = Math.max(size, across / columns);
  const lines = lineWidths(text).map((length) => Math.max(1, Math.ceil(length / room)));
  const count = lines.reduce((sum, each) => sum + each, 0) / columns;
  return count * size * LINE_HEIGHT + ptToPx(margin.top + margin.bottom);
}

/** How much lies above the frame of what hangs out. */
const ABOVE = { top: 0, middle: 0.5, bottom: 1 };

/** A frame with room for all words, which stay where they were. */
function grown(frame: Frame, text: ReadText, settings: TextSettings): Frame {
  const height = heightOf(frame, text, settings) * 1.2;
  const above = ABOVE[settings.verticalAlign];
  const middle = { x: frame.width / 2, y: frame.height * above + height * (0.5 - above) };
  const [x, y] = pointOnPage(frame, middle);
  return { ...frame, x: x - frame.width / 2, y: y - height / 2, height };
}

type ShapeTextSettings = Pick<TextSettings, "verticalAlign" | "margin" | "columns" | "columnGap">;

export const shapeText = (
  { html, look, align }: ReadText,
  { verticalAlign, margin, columns, columnGap }: ShapeTextSettings,
): Fields => ({
  content: html,
  ...(look.font && { defaultFontName: look.font }),
  // letters of shapes count in pixels
  defaultFontSize: roundTo(ptToPx(look.size), 2),
  defaultColor: look.color,
  ...(look.colorKey && { defaultColorThemeKey: look.colorKey }),
  align,
  verticalAlign,
  margin,
  ...(columns > 1 && { columns, columnGap }),
});
