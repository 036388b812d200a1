import type { SlideOutline } from "#protocol/slides/model.ts";
import { ptToPx, pxToPt, emuToPx, roundTo } from "#protocol/slides/units.ts";
import { drawnOutline } from "./drawnShapes.ts";
import { type Fill, fillNode, fromTheme, readFill, readOutline, readShadow } from "./fills.ts";
import { boxFields, type Frame, pointOnPage, readFrame, uprightFrame } from "./frames.ts";
import { readFormula } from "./formulas.ts";
import { adjustmentsOf, namedShape, type NamedShape } from "./namedShapes.ts";
import { placeholderOf, TEXT_TYPE_OF, textStyleOf, withInherited } from "./placeholders.ts";
import { hrefOf, type Surroundings } from "./surroundings.ts";
import { LINE_HEIGHT, type ReadText, readText } from "./text.ts";
import { child, isOn, numberOf, textOf, type XmlNode } from "./xml.ts";

/** An element on its way into a deck, which reads it as loosely as any other. */
export type Fields = Record<string, unknown>;

/** The frame of a shape, or that of the placeholder which it fills. */
export function frameOf(shape: XmlNode, around: Surroundings): Frame | undefined {
  const own = readFrame(child(shape, "xfrm"));
  if (own) return own;
  const frames = withInherited(shape, around).map((each) => readFrame(child(each, "spPr/xfrm")));
  return frames.findLast((each) => each !== undefined);
}

/** A text box or a shape; undefined for what nobody would see. */
export async function readShape(
  shape: XmlNode,
  frame: Frame,
  around: Surroundings,
): Promise<Fields | undefined> {
  const sources = withInherited(shape, around);
  const place = placeholderOf(shape);
  const last = (path: string) =>
    sources.map((each) => child(each, path)).findLast((each) => each !== undefined);
  const style = child(shape, "style");
  const properties = sources.map((each) => child(each, "spPr"));
  const ownFill = properties.map(fillNode).findLast((each) => each !== undefined);
  const styledFill = fromTheme(child(style, "fillRef"), "fillStyleLst", around);
  const fill = await readFill(ownFill ?? styledFill.node, around, styledFill.own);
  const outline = readOutline(last("spPr/ln"), child(style, "lnRef"), around);
  const shadow = readShadow(
    properties.findLast((each) => child(each, "effectLst")),
    around,
  );
  const geometry = last("spPr/custGeom") ?? last("spPr/prstGeom");
  const isSeen =
    fill.color !== undefined ||
    fill.gradient !== undefined ||
    fill.picture !== undefined ||
    outline !== undefined;

  const body = child(shape, "txBody");
  const formula = isSeen ? undefined : readFormula(body);
  const settings = textSettings(sources.map((each) => child(each, "txBody/bodyPr")));
  const isBox = textOf(geometry, "prst") === "rect" || !geometry;
  const text = readText(body, {
    palette: around.palette,
    fonts: around.theme.fonts,
    styles: [
      around.defaultText,
      ...(place ? [child(around.master?.xml, `txStyles/${textStyleOf(place)}`)] : []),
      styledText(child(style, "fontRef")),
      ...sources.map((each) => child(each, "txBody/lstStyle")),
    ],
    href: (link) => hrefOf(link, around),
    // text boxes make their letters smaller by themselves
    scale: isBox ? 1 : settings.scale,
  });
  if (formula) return { type: "latex", ...boxFields(frame), latex: formula, color: text.look.color };
  if (!text.hasWords && !isSeen) return undefined;

  const isTextBox =
    place !== undefined ||
    isOn(textOf(child(shape, "nvSpPr/cNvSpPr"), "txBox")) ||
    !isSeen ||
    settings.autoFit === "shrink";
  // only the words of shapes go on beyond their areas
  const hangsOut =
    isSeen &&
    !place &&
    !settings.autoFit &&
    settings.direction === "horz" &&
    heightOf(frame, text, settings) > frame.height;
  // without an area the words would have the shadow, which ours can't
  const looks = { ...(outline && { outline }), ...(shadow && isSeen && { shadow }) };
  if (isBox && isTextBox && !hangsOut && text.hasWords && !fill.gradient && !fill.picture) {
    const { type, idx } = place?.attributes ?? {};
    return {
      type: "text",
      ...textBox(frame, text, settings, !isSeen),
      ...looks,
      ...(fill.color && { fill: fill.color.color }),
      ...(place && { textType: TEXT_TYPE_OF[type ?? "obj"], placeholder: { type, idx: idx && Number(idx) } }),
    };
  }

  const { width, height } = frame;
  const drawn = outlineOf(geometry, width, height, around);
  const preset = geometry?.name === "prstGeom" && "pathFormula" in drawn && textOf(geometry, "prst");
  return {
    type: "shape",
    ...boxFields(frame),
    ...drawn,
    viewBox: [Math.max(1, width), Math.max(1, height)],
    ...(preset && { pptxShapeType: preset }),
    ...fillFields(fill),
    ...looks,
    ...(text.hasWords && { text: shapeText(text, withTip(settings, geometry, frame)) }),
  };
}

/** In a shape that we only know by its outline, words go as far into the tip as elsewhere. */
function withTip(
  settings: TextSettings,
  geometry: XmlNode | undefined,
  { width, height }: Frame,
): TextSettings {
  if (textOf(geometry, "prst") !== "homePlate") return settings;
  const tip = adjustmentsOf(geometry)("adj", 50_000) * Math.min(width, height);
  const { margin } = settings;
  return { ...settings, margin: { ...margin, right: roundTo(margin.right + pxToPt(tip / 2), 2) } };
}

/** What a style says of its shape's words, as a list of styles. */
const styledText = (reference: XmlNode | undefined): XmlNode | undefined => {
  if (!reference || reference.children.length === 0) return undefined;
  const node = (name: string, children: XmlNode[]): XmlNode => ({ name, attributes: {}, children, text: "" });
  return node("lstStyle", [node("defPPr", [node("defRPr", [node("solidFill", reference.children)])])]);
};

// ---- Outline and fill

function outlineOf(
  geometry: XmlNode | undefined,
  width: number,
  height: number,
  around: Surroundings,
): NamedShape {
  const [w, h] = [Math.max(1, width), Math.max(1, height)];
  if (geometry?.name === "custGeom") {
    const path = drawnOutline(geometry, w, h);
    return path ? { path } : { pathFormula: "rect" };
  }
  const named = namedShape(geometry, w, h);
  if (!named) around.warn("shapes");
  return named ?? { pathFormula: "rect" };
}

function fillFields({ color, gradient, picture }: Fill): Fields {
  return {
    fill: color?.color ?? (gradient ? gradient.colors[0]!.color : "transparent"),
    ...(color?.themeKey && { fillThemeKey: color.themeKey }),
    ...(color?.transforms && { fillThemeTransforms: color.transforms }),
    ...(gradient && { gradient }),
    ...(picture && { pattern: picture }),
  };
}

// ---- Words

interface TextSettings {
  verticalAlign: "top" | "middle" | "bottom";
  /** Points. */
  margin: { top: number; right: number; bottom: number; left: number };
  autoFit: "shrink" | "resize" | undefined;
  /** Of letters that were made smaller, as a share of what they say. */
  scale: number;
  /** How the lines run. */
  direction: string;
  isWrapped: boolean;
  columns: number;
  /** Pixels between them. */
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

/** Of letters that aren't Chinese, Japanese or Korean: how wide they are for their height, on average. */
const LETTER_WIDTH = 0.5;

/** One that `isArealess` shows nothing but its words. */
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

/** About, in pixels, if none of them broke. */
const lineWidths = ({ html, look }: ReadText): number[] =>
  html
    .split(/<\/p>|<br>/)
    .slice(0, -1)
    .map((line) => {
      const letters = line.replace(/<[^>]*>/g, "");
      const wide = letters.match(/[\u2e80-\uffef]/g)?.length ?? 0;
      return (wide + (letters.length - wide) * LETTER_WIDTH) * ptToPx(look.size);
    });

/** About, with the margins. */
function heightOf({ width }: Frame, text: ReadText, { margin, columns, columnGap }: TextSettings): number {
  const size = ptToPx(text.look.size);
  const across = width - ptToPx(margin.left + margin.right) - (columns - 1) * columnGap;
  const room = Math.max(size, across / columns);
  const lines = lineWidths(text).map((length) => Math.max(1, Math.ceil(length / room)));
  const count = lines.reduce((sum, each) => sum + each, 0) / columns;
  return count * size * LINE_HEIGHT + ptToPx(margin.top + margin.bottom);
}

/** How much lies above the frame of what hangs out. */
const ABOVE = { top: 0, middle: 0.5, bottom: 1 };

/** With room for all words, which stay where they were. */
function grown(frame: Frame, text: ReadText, settings: TextSettings): Frame {
  const height = heightOf(frame, text, settings) * 1.2;
  const above = ABOVE[settings.verticalAlign];
  const middle = { x: frame.width / 2, y: frame.height * above + height * (0.5 - above) };
  const [x, y] = pointOnPage(frame, middle);
  return { ...frame, x: x - frame.width / 2, y: y - height / 2, height };
}

const shapeText = (
  { html, look, align }: ReadText,
  { verticalAlign, margin }: Pick<TextSettings, "verticalAlign" | "margin">,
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
});

/** Of a line that isn't an area's edge, in points. */
export const strokeFields = (outline: SlideOutline | undefined): Fields => ({
  style: outline?.style ?? "solid",
  color: outline?.color ?? "#000000",
  lineWidth: roundTo(pxToPt(outline?.width ?? 1), 2),
  ...(outline?.themeKey && { colorThemeKey: outline.themeKey }),
  ...(outline?.lineCap && { lineCap: outline.lineCap }),
  ...(outline?.lineJoin && { lineJoin: outline.lineJoin }),
});
