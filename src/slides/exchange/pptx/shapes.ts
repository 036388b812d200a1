/*
 * Puts a shape on a slide as a preset, as an outline of points or as a picture. exportShapeElement
 * looks up a preset and parses the outline; with neither an exact preset nor usable points, the
 * shape is drawn as SVG, turned into a PNG and added with its words inside. Otherwise geometry,
 * fill, line and shadow are gathered once, and words, if there are any, go in as text runs
 * together with them. Elements are measured in pixels, while outlines leave in inches and margins
 * in points.
 */
import { shadowToDropShadow } from "#protocol/slides/appearance.ts";
import { cssColor } from "#protocol/slides/cssColor.ts";
import type { SlideShapeElement, SlideShapeText } from "#protocol/slides/model.ts";
import { adjustedShapeOf } from "#protocol/slides/shapes/adjustments.ts";
import { getPresetShapePath } from "#protocol/slides/shapes/shapes.ts";
import { wordsAreaOf } from "#protocol/slides/shapes/wordsArea.ts";
import { ptToPx, pxToInch, pxToPt } from "#protocol/slides/units.ts";
import { wordsOfHtml } from "#protocol/slides/words.ts";
import { dashArray } from "../../elements/strokes.ts";
import { fillWithAlpha, toPptxColor } from "./colors.ts";
import { objectSettings, outlineOf, shadowOf } from "./common.ts";
import type { PptxExportContext } from "./context.ts";
import { addressOf, loadImage, pictureFromDataUri, toDataUri } from "./sources.ts";
import { parseSvgPathCommands } from "./svgPath.ts";
import { columnsOf, textRunsFromHtml } from "./text.ts";
import type { Fill, Geometry, GeometryPoint } from "./writer/settings.ts";
import type { SlidePart } from "./writer/slidePart.ts";

/** The colour of a pattern, until its picture takes its place. */
const PATTERN_COLOR = "D9D9D9";
const WHITE = "FFFFFF";
/** The room around a shape's words, in points: top, right, bottom, left. */
const TEXT_MARGIN = [4, 8, 4, 8] as const;

export async function exportShapeElement(
  slide: SlidePart,
  shape: SlideShapeElement,
  context: PptxExportContext,
): Promise<void> {
  const settings = objectSettings(shape, context);
  const { preset, isExact } = presetShapeFor(shape.pptxShapeType);
  const points = shapeCustomGeometryPoints(shape);
  // This is the case of an outline that parseSvgPathCommands refuses, such as one with arcs. If
  // drawing it fails or gives nothing, the code goes on, and the shape becomes its adjusted preset
  // or a plain rect.
  if (!isExact && !points) {
    const raster = await rasterizeShapeElement(shape, context).catch((error: unknown) => {
      console.warn("[PPTX Export] 形状栅格化失败，回退原生形状导出:", error);
      return undefined;
    });
    // The picture already holds the words, drawn by wordsSvg, so returning here keeps them from
    // being added a second time.
    if (raster) {
      await slide.addPicture(pictureFromDataUri(raster), settings);
      return;
    }
  }
  const adjusted = adjustedShapeOf(shape.pathFormula, shape.keypoints);
  // Without points this is undefined rather than false, which is why marginOf gets it through
  // Boolean().
  const isCustom = points && (!isExact || prefersCustomGeometry(shape));
  const geometry: Geometry = isCustom
    ? { points }
    : adjusted
      ? { preset: adjusted.shape, adjustments: adjusted.adjustments }
      : { preset };
  const looks = {
    ...settings,
    geometry,
    fill: fillOf(shape),
    line: outlineOf(shape.outline && { ...shape.outline, width: shape.outline.width || 1 }),
    shadow: shadowOf(shape.shadow),
  };
  const { text } = shape;
  if (!text?.content) {
    slide.addShape(looks);
    return;
  }
  const defaults = {
    ...(text.defaultFontName && { defaultFontName: text.defaultFontName }),
    defaultFontSize: text.defaultFontSize,
    defaultColor: text.defaultColor || "#333333",
    ...(text.defaultColorThemeKey && { defaultColorThemeKey: text.defaultColorThemeKey }),
    ...(text.align !== "left" && { defaultTextAlign: text.align }),
  };
  slide.addText(textRunsFromHtml(text.content, defaults, context), {
    ...looks,
    margin: marginOf(shape, text, Boolean(isCustom)),
    anchor: text.verticalAlign ?? "top",
    columns: columnsOf(text),
  });
}

/** The room around words. An outline of our own leaves words all of its box. */
function marginOf(
  { pathFormula, keypoints, width, height }: SlideShapeElement,
  { margin }: SlideShapeText,
  isCustom: boolean,
): readonly [number, number, number, number] {
  if (!margin) return TEXT_MARGIN;
  const area = wordsAreaOf(isCustom ? pathFormula : undefined, keypoints, width, height);
  // The margin is added as it stands, in points, while the area comes in pixels and is converted
  // first: a margin of 4 and an area of 12 px give 4 + 9 = 13 points.
  const side = (name: keyof typeof margin) => margin[name] + pxToPt(area[name]);
  return [side("top"), side("right"), side("bottom"), side("left")];
}

/** Gradients and patterns come when the file is corrected; until then one colour stands for them. */
function fillOf({ fill, pattern, gradient }: SlideShapeElement): Fill | undefined {
  const own = fillWithAlpha(fill);
  // A pattern counts before a gradient, as it does in shapeSvg, so both ways of exporting a shape
  // choose alike.
  if (pattern) return own ?? { color: PATTERN_COLOR };
  if (gradient) return { color: gradient.colors[0] ? toPptxColor(gradient.colors[0].color) : WHITE };
  return (
    own ?? (fill && fill !== "transparent" && fill !== "none" ? { color: toPptxColor(fill) } : undefined)
  );
}

/**
 * The pieces are joined and then split at spaces, so each piece but the last must end with one.
 * Without it, two names would melt into "rtTrianglediamond" and neither would be found.
 */
const SAME_NAME =
  "rect roundRect round1Rect round2SameRect round2DiagRect snip2DiagRect snipRoundRect ellipse triangle rtTriangle " +
  "diamond parallelogram trapezoid pentagon hexagon octagon star4 star5 star6 rightArrow leftArrow upArrow downArrow " +
  "leftRightArrow upDownArrow notchedRightArrow cloud heart lightningBolt plus chevron callout1 callout2";
const PRESETS = new Map([
  ...SAME_NAME.split(" ").map((name): [string, string] => [name, name]),
  ["rightTriangle", "rtTriangle"],
  ["star6Point", "star6"],
  ["cross", "plus"],
]);

/** The office shape for one of ours. Not exact for one that only its outline tells. */
function presetShapeFor(pptxShapeType: string | undefined): { preset: string; isExact: boolean } {
  // A shape without a type is looked up under an empty name, finds nothing and so counts as a rect
  // that is not exact.
  const preset = PRESETS.get(pptxShapeType ?? "");
  return { preset: preset ?? "rect", isExact: preset !== undefined };
}

/** How much of a shape's width and height office programs leave for words in its middle. In all others they lie elsewhere. */
const ROOM: Readonly<Record<string, number>> = {
  rect: 1,
  roundRect: 0.94,
  roundRectSingle: 0.94,
  cutRect: 0.9,
  octagon: 0.85,
  ellipse: 0.7,
  hexagon: 0.7,
  diamond: 0.5,
};

/**
 * Words have all of a shape's box. Where an office program's own shape would break their lines elsewhere, the shape gets
 * its outline instead, and so do shapes that look otherwise there.
 */
function prefersCustomGeometry(shape: SlideShapeElement): boolean {
  const { pathFormula = "", keypoints, text, width, height } = shape;
  // Cheap and certain answers come first; words are measured only for shapes with an entry in
  // ROOM, and with neither margins of their own nor nearly all of the box to write in.
  if (!adjustedShapeOf(pathFormula, keypoints)) return true;
  if (!text?.content || text.margin) return false;
  const room = ROOM[pathFormula];
  if (room === undefined) return true;
  // rect and roundRect stop here and stay presets. cutRect, at exactly 0.9, goes on to be
  // measured.
  if (room > 0.9) return false;
  const lines = wordsOfHtml(text.content).split("\n");
  const size = ptToPx(text.defaultFontSize);
  const [, right, , left] = TEXT_MARGIN;
  const longest = Math.max(...lines.map((line) => lettersIn(line))) * size;
  // An ellipse 200 px wide leaves 200 * 0.7 = 140 px, less 16 points of margin (about 21 px), so
  // about 119. At 18 points (24 px) a line of four Chinese letters takes 96 and fits; five take
  // 120 and call for the outline.
  const isNarrower = longest > width * room - ptToPx(left + right);
  // The height is checked with the lines as written, since a line that would wrap has already set
  // isNarrower. Two lines at 24 px need 2 * 24 * 1.3 = 62.4 px, too much for an ellipse 80 px
  // high, which leaves 56.
  return text.verticalAlign !== "middle" || isNarrower || lines.length * size * LINE > height * room;
}

/**
 * The height of a line as a multiple of the letter size.
 */
const LINE = 1.3;
/** How long a line is, in widths of a Chinese letter, about. */
const lettersIn = (line: string) => [...line].reduce((sum, letter) => sum + (letter > "\u2e80" ? 1 : 0.6), 0);

function shapeCustomGeometryPoints(shape: SlideShapeElement): GeometryPoint[] | undefined {
  const { pathFormula, path, width, height, keypoints, viewBox } = shape;
  const commands = parseSvgPathCommands(getPresetShapePath(pathFormula, path, width, height, keypoints));
  if (!commands) return undefined;
  // A side of the view box that is missing or 0 falls back to the shape's own, and nothing below 1
  // remains, so the divisions that follow can't meet a zero.
  const [boxWidth, boxHeight] = [viewBox?.[0] || width, viewBox?.[1] || height].map((side) =>
    Math.max(1, side),
  );
  // With a path formula, the points are taken as pixels of the shape's own size. A free path
  // counts in units of its view box and is stretched: at a width of 300 and a box of 200, an x of
  // 100 becomes 150 px.
  const [across, down] = pathFormula ? [1, 1] : [width / boxWidth!, height / boxHeight!];
  const [x, y] = [(value: number) => pxToInch(value * across), (value: number) => pxToInch(value * down)];
  return commands.map((command): GeometryPoint => {
    // A closing step has no place, so there is nothing to convert.
    if (command.type === "close") return command;
    const end = { x: x(command.x), y: y(command.y) };
    if (command.type === "quadratic") return { ...command, ...end, x1: x(command.x1), y1: y(command.y1) };
    if (command.type === "cubic")
      return {
        ...command,
        ...end,
        x1: x(command.x1),
        y1: y(command.y1),
        x2: x(command.x2),
        y2: y(command.y2),
      };
    return { ...command, ...end };
  });
}

// ---- Shapes whose outline no file can tell

const SVG = "http://www.w3.org/2000/svg";

function escapeXmlAttr(text: string): string {
  // The ampersand must go first. Done later, it would hit the entities just written and turn
  // "&lt;" into "&amp;lt;".
  return text.replaceAll("&", "&amp;").replaceAll("<", "&lt;").replaceAll('"', "&quot;");
}

async function rasterizeShapeElement(
  shape: SlideShapeElement,
  context: PptxExportContext,
): Promise<string | undefined> {
  // Outside a browser there is nothing to draw with, and the caller falls back to a native shape.
  if (typeof document === "undefined") return undefined;
  const [width, height] = [shape.width, shape.height].map((side) => Math.max(1, Math.round(side))) as [
    number,
    number,
  ];
  // A missing or zero ratio counts as 2, and the result is held between 1 and 3: a shape 100 px
  // wide on a screen with ratio 4 gives a canvas of 300.
  const ratio = Math.min(3, Math.max(1, window.devicePixelRatio || 2));
  // The SVG holds "#" in its colours and references, which would end the data address early if it
  // weren't encoded.
  const address = `data:image/svg+xml;charset=utf-8,${encodeURIComponent(await shapeSvg(shape, width, height, context))}`;
  const image = await loadImage(address, {});
  const canvas = document.createElement("canvas");
  Object.assign(canvas, { width: Math.round(width * ratio), height: Math.round(height * ratio) });
  const drawing = canvas.getContext("2d");
  drawing?.drawImage(image, 0, 0, canvas.width, canvas.height);
  return drawing ? canvas.toDataURL("image/png") : undefined;
}

async function shapeSvg(
  shape: SlideShapeElement,
  width: number,
  height: number,
  { options }: PptxExportContext,
): Promise<string> {
  const { id, pathFormula, path, keypoints, viewBox, fill, pattern, gradient, outline, text, shadow } = shape;
  const d = escapeXmlAttr(getPresetShapePath(pathFormula, path, width, height, keypoints));
  // This must agree with the units of the path, as in shapeCustomGeometryPoints. The SVG then
  // stretches this box to the width and height.
  const box = pathFormula ? [width, height] : [viewBox[0] || width, viewBox[1] || height];
  // Definitions and the references to them both take their ids from here, so they stay equal, also
  // after escaping.
  const name = (kind: string) => escapeXmlAttr(`shape-${kind}-${id}`);
  const color = (value: string | undefined) => escapeXmlAttr(cssColor(value) ?? "#ffffff");
  // No fill at all gets a blue, while a fill that cssColor can't read becomes white.
  let paint = fill === "none" || fill === "transparent" ? "transparent" : color(fill || "#5b9bd5");
  let definition = "";
  if (pattern) {
    // a picture within a picture must be data
    const picture = escapeXmlAttr((await asData(pattern, options)) ?? "");
    definition = `<pattern id="${name("pat")}" width="1" height="1" patternContentUnits="objectBoundingBox"><image href="${picture}" width="1" height="1" preserveAspectRatio="xMidYMid slice"/></pattern>`;
    paint = `url(#${name("pat")})`;
  } else if (gradient) {
    // Stops carry their place as a share from 0 to 1, so 0.25 is written as 25%.
    const stops = gradient.colors
      .map((stop) => `<stop offset="${stop.pos * 100}%" stop-color="${color(stop.color)}"/>`)
      .join("");
    const { x, y } = gradient.center ?? { x: 0.5, y: 0.5 };
    definition =
      gradient.type === "linear"
        ? `<linearGradient id="${name("grad")}" gradientTransform="rotate(${gradient.rotate} 0.5 0.5)">${stops}</linearGradient>`
        : `<radialGradient id="${name("grad")}" cx="${x}" cy="${y}" fx="${x}" fy="${y}" r="0.5">${stops}</radialGradient>`;
    paint = `url(#${name("grad")})`;
  }
  // The outline's width is given to dashArray twice. The stroke itself is marked as non-scaling,
  // so stretching the view box doesn't thicken it.
  const dashes = outline && dashArray(outline.style, outline.width, outline.width);
  const stroke = outline
    ? ` stroke="${color(outline.color)}" stroke-width="${outline.width}" vector-effect="non-scaling-stroke"${dashes ? ` stroke-dasharray="${dashes}"` : ""}`
    : "";
  const words = text?.content ? wordsSvg(text, box) : "";
  const filter = shadow ? ` style="filter:${escapeXmlAttr(shadowToDropShadow(shadow))}"` : "";
  return (
    `<svg xmlns="${SVG}" width="${width}" height="${height}" viewBox="0 0 ${box[0]} ${box[1]}" preserveAspectRatio="none" overflow="visible"${filter}>` +
    `<defs>${definition}</defs><path d="${d}" fill="${paint}"${stroke}/>${words}</svg>`
  );
}

const PLACES = { top: "flex-start", middle: "center", bottom: "flex-end" };

function wordsSvg(text: NonNullable<SlideShapeElement["text"]>, [width, height]: number[]): string {
  const block = document.createElement("div");
  Object.assign(block.style, {
    boxSizing: "border-box",
    display: "flex",
    flexDirection: "column",
    justifyContent: PLACES[text.verticalAlign ?? "middle"],
    width: "100%",
    height: "100%",
    padding: "8px",
    overflow: "hidden",
    overflowWrap: "break-word",
    textAlign: text.align ?? "center",
    font: `${text.defaultFontSize || 14}px sans-serif`,
    color: text.defaultColor || "#333333",
  });
  // Quotes and backslashes are taken out because the name is put in quotes here, and one of them
  // could end or garble it.
  if (text.defaultFontName) block.style.fontFamily = `"${text.defaultFontName.replace(/["\\]/g, "")}"`;
  // what it says can do nothing here: it is drawn as a picture
  block.innerHTML = text.content;
  // SVG must be well-formed XML, which HTML needn't be. The serializer closes tags such as <br>
  // and writes the namespace that a foreignObject needs to show HTML.
  const words = new XMLSerializer().serializeToString(block);
  return `<foreignObject width="${width}" height="${height}">${words}</foreignObject>`;
}

async function asData(source: string, options: PptxExportContext["options"]): Promise<string | undefined> {
  // Data goes through unchanged, and a source without an address gives undefined, which shapeSvg
  // writes as an empty href. A fetch that rejects ends the whole drawing and is caught in
  // exportShapeElement.
  if (source.startsWith("data:")) return source;
  const address = addressOf(source, options);
  if (!address) return undefined;
  return toDataUri(await (await fetch(address)).blob());
}
