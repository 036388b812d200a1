/*
 * Turns loose element records into complete elements of the slide model.
 * projectElementToSlideElement first flattens a record with tidyElement, then picks a reader from
 * READERS by type; an image whose alt text holds a formula becomes a latex element instead. The
 * readers build on common for the shared fields, fill required fields with defaults, and pass
 * optional ones through given, so that absent ones leave no key behind. They expect tidied fields,
 * with camelCase names and no nulls.
 */
import {
  buildLatexFallbackSvg,
  decodeLatexAltText,
  isViewBox,
  type LatexAltText,
  latexSvgTools,
  renderLatexSvg,
} from "../formulas.ts";
import { createElementId } from "../ids.ts";
import { normalizeLineBox } from "../lines.ts";
import {
  CHART_TYPES,
  type ElementLink,
  type ElementOf,
  type LineMarker,
  type LineMarkerSize,
  type SlideAudioElement,
  type SlideCanvasElement,
  type SlideChartElement,
  type SlideElement,
  type SlideElementBase,
  type SlideElementType,
  type SlideImageElement,
  type SlideLatexElement,
  type SlideLineElement,
  type SlideMargin,
  type SlideOutline,
  type SlidePlaceholder,
  type SlidePoint,
  type SlideShadow,
  type SlideShapeElement,
  type SlideColumns,
  type SlideShapeText,
  type SlideTextElement,
  type SlideVideoElement,
  TEXT_TYPES,
} from "../model.ts";
import { normalizeSlidePageId } from "../links.ts";
import { isKnownElementType } from "../elementFields.ts";
import { withItemParagraphs } from "../listItems.ts";
import { normalizeRoundRectRadii, presetShapeFormulas } from "../shapes/formulas.ts";
import { formulaNamedLike, presetFromOoxmlShape } from "../shapes/names.ts";
import { getPresetShapePath } from "../shapes/shapes.ts";
import { normalizeThemeColorKey } from "../themeColors.ts";
import { roundTo } from "../units.ts";
import { normalizeGradient } from "./backgrounds.ts";
import { normalizeChartData, normalizeChartOptions, readAllData } from "./charts.ts";
import {
  above,
  atLeast,
  colors,
  flag,
  given,
  lineStyle,
  list,
  type Loose,
  number,
  oneOf,
  point,
  record,
  text,
  trimmed,
} from "./loose.ts";
import { readTable } from "./tables.ts";

/** An element on its way: its fields, or some of them in `props`. Those in there count. */
export type ProjectElement = Loose;

/**
 * Used twice: for callers that pass no font, and in toTextElement, which can be called directly
 * with fields that name none.
 */
const DEFAULT_FONT = "Microsoft YaHei";

/**
 * Stands in for a width or height that is missing or not a number. A size of 0 that was sent is
 * kept, and a line's own standard height is 0.
 */
const DEFAULT_SIZES: Readonly<Record<SlideElementType, [width: number, height: number]>> = {
  text: [200, 50],
  image: [200, 200],
  latex: [320, 96],
  shape: [100, 100],
  chart: [400, 300],
  line: [200, 0],
  video: [320, 180],
  audio: [140, 48],
  canvas: [400, 300],
  table: [360, 108],
};
/**
 * For these kinds common drops a shadow even when the record has one.
 */
const WITHOUT_SHADOW: readonly SlideElementType[] = ["latex", "chart", "canvas"];

/**
 * An element of the model, of whatever has been sent: by windows the very same comes out again, and what agents leave out
 * is filled in. Nothing for kinds that nobody knows here.
 */
export function projectElementToSlideElement(
  loose: ProjectElement,
  /** The font of words that say none. */
  defaultFontName = DEFAULT_FONT,
): SlideElement | undefined {
  // The caller's font goes in first, so a font named by the element replaces it. Since tidyElement
  // has removed nulls, a null font can't wipe it out.
  const fields: Loose = { defaultFontName, ...tidyElement(loose) };
  const type = trimmed(fields["type"]);
  // The type is trimmed but must otherwise match, as it is used as the key into READERS below.
  if (!isKnownElementType(type)) {
    console.warn(`[backend-adapter] 不支持的元素类型: ${String(fields["type"])}`);
    return undefined;
  }
  // The formula check has to run before the image reader, which would keep the formula as an
  // ordinary picture. It gives undefined for other images, and they go on to their reader.
  return (type === "image" && imageToLatexElement(fields)) || READERS[type](fields);
}

/** The element is its own record. */
export const elementToProjectElement = (element: SlideElement): SlideElement => ({ ...element });

/** Fields that all kinds of elements have: they count where they stand on the record itself. */
const COMMON = ["id", "type", "x", "y", "width", "height", "rotate", "opacity", "locked", "visible", "link"];

/** What is null isn't there, and "font_size" means `fontSize`. */
export function tidyElement(loose: ProjectElement): Loose {
  // props is taken out so that it doesn't end up as a field itself. If it isn't a record, it adds
  // nothing.
  const { props, ...own } = loose;
  const all = { ...own, ...record(props) };
  // Puts back what the spread of props has just covered: with x 10 on the record and x 20 in
  // props, 10 stays, while a content in props wins. A common field that is null on the record
  // still takes its value from props.
  for (const name of COMMON) all[name] = own[name] ?? all[name];
  const fields: Record<string, unknown> = {};
  for (const [name, value] of Object.entries(all)) {
    if (value === null || value === undefined) continue;
    // Only an underscore between lowercase letters or digits is folded, so a leading one, as in
    // "_id", stays as it is.
    const camel = name.replace(/(?<=[a-z\d])_([a-z\d])/g, (_, letter: string) => letter.toUpperCase());
    // When both spellings are there, the camelCase one counts, whatever their order in the record.
    if (camel === name || !(camel in all)) fields[camel] = value;
  }
  return fields;
}

/**
 * The mapped type ties each kind to a reader that returns just that kind, so a kind added to the
 * model won't compile until it has a reader here.
 */
const READERS: { [Type in SlideElementType]: (fields: Loose) => ElementOf<Type> } = {
  text: toTextElement,
  image: toImageElement,
  latex: toLatexElement,
  shape: toShapeElement,
  chart: toChartElement,
  line: toLineElement,
  video: toVideoElement,
  audio: toAudioElement,
  canvas: toCanvasElement,
  // What readTable returns is spread last and so replaces common fields of the same name.
  table: (fields) => ({ ...common("table", fields), ...readTable(fields) }),
};

// ---- What all have

function common<Type extends SlideElementType>(type: Type, fields: Loose): SlideElementBase & { type: Type } {
  // Common fields are filled with ?? and not ||, so that 0 survives as a width, a height or an
  // opacity. Visibility is stored only when false and flips only when true; their absence means
  // the usual state. An element without an id gets a new one on each reading, so reading the same
  // record twice gives different ids.
  const [width, height] = DEFAULT_SIZES[type];
  return {
    id: idIn(fields["id"]) ?? createElementId(),
    type,
    x: number(fields["x"]) ?? 0,
    y: number(fields["y"]) ?? 0,
    width: number(fields["width"]) ?? width,
    height: number(fields["height"]) ?? height,
    rotate: number(fields["rotate"]) ?? 0,
    opacity: number(fields["opacity"]) ?? 1,
    locked: flag(fields["locked"]) ?? false,
    ...given({
      visible: flag(fields["visible"]) === false ? (false as const) : undefined,
      name: text(fields["name"]),
      groupId: text(fields["groupId"]),
      groupName: text(fields["groupName"]),
      flipH: flag(fields["flipH"]) || undefined,
      flipV: flag(fields["flipV"]) || undefined,
      link: normalizeElementLink(fields["link"]),
      shadow: WITHOUT_SHADOW.includes(type) ? undefined : normalizeShadow(fields["shadow"]),
    }),
  };
}

/**
 * Ids may come as numbers; 7 becomes "7", as the model's ids are strings.
 */
const idIn = (value: unknown) => (typeof value === "number" ? String(value) : text(value));

/**
 * A link needs a target, or there is none at all. A numeric target becomes a string. A type that
 * is "slide" or "web" is taken at its word; otherwise the target decides: slide if
 * normalizeSlidePageId accepts it, web if not.
 */
export function normalizeElementLink(loose: unknown): ElementLink | undefined {
  const link = record(loose);
  const said = link?.["target"];
  const target = typeof said === "number" ? String(said) : trimmed(said);
  if (!link || !target) return undefined;
  const isPage = normalizeSlidePageId(target) !== undefined;
  return { type: oneOf(["slide", "web"], link["type"]) ?? (isPage ? "slide" : "web"), target };
}

/**
 * Any record counts as a shadow, even an empty one, which becomes black with no offset or blur.
 * Opacity is kept only below 1, so 1.5 is left out and -0.2 becomes 0.
 */
function normalizeShadow(loose: unknown): SlideShadow | undefined {
  const shadow = record(loose);
  if (!shadow) return undefined;
  const opacity = number(shadow["opacity"]);
  return {
    h: number(shadow["h"]) ?? 0,
    v: number(shadow["v"]) ?? 0,
    blur: atLeast(0, shadow["blur"]) ?? 0,
    color: trimmed(shadow["color"]) ?? "#000000",
    ...(opacity !== undefined && opacity < 1 && { opacity: Math.max(0, opacity) }),
  };
}

/**
 * An empty record still gives an outline: black and 1 wide. A negative width becomes 0, while a
 * missing outline stays missing.
 */
function normalizeOutline(loose: unknown): SlideOutline | undefined {
  const outline = record(loose);
  return (
    outline && {
      style: lineStyle(outline["style"]),
      width: Math.max(0, roundTo(number(outline["width"]) ?? 1)),
      color: trimmed(outline["color"]) ?? "#000000",
      ...given({
        themeKey: normalizeThemeColorKey(outline["themeKey"]),
        ...lineEnds(outline),
      }),
    }
  );
}

/**
 * Shared by outlines and line elements. Unknown values come back as undefined, so callers spread
 * this inside given.
 */
const lineEnds = (fields: Loose) => ({
  lineCap: oneOf(["butt", "round", "square"], fields["lineCap"]),
  lineJoin: oneOf(["miter", "round", "bevel"], fields["lineJoin"]),
});

/**
 * Returns undefined instead of an empty object when no field can be used. An index of 2.7 becomes
 * 2, and a negative one is dropped.
 */
function normalizePlaceholder(loose: unknown): SlidePlaceholder | undefined {
  const placeholder = record(loose) ?? {};
  const idx = number(placeholder["idx"]);
  const found = given({
    type: trimmed(placeholder["type"]),
    idx: idx !== undefined && idx >= 0 ? Math.trunc(idx) : undefined,
    orient: trimmed(placeholder["orient"]),
    sz: trimmed(placeholder["sz"]),
  });
  return Object.keys(found).length > 0 ? found : undefined;
}

// ---- By kind

const VERTICAL = ["top", "middle", "bottom"] as const;
/**
 * Looks only at the very start of the content: "<H1>" passes, whereas text that begins with
 * "<span>" or a space gets wrapped in a paragraph.
 */
const IS_HTML = /^<(?:p|h|ul|ol)/i;

export function toTextElement(fields: Loose): SlideTextElement {
  const content = text(fields["content"]) ?? "<p></p>";
  const fit = oneOf(["shrink", "resize"], fields["autoFit"]);
  // Read with number and not with above or atLeast, because spacing between words may be negative.
  const space = number(fields["wordSpace"]);
  return {
    ...common("text", fields),
    content: withItemParagraphs(IS_HTML.test(content) ? content : `<p>${content}</p>`),
    defaultFontName:
      trimmed(fields["defaultFontFamily"]) ?? trimmed(fields["defaultFontName"]) ?? DEFAULT_FONT,
    defaultColor: trimmed(fields["defaultColor"]) ?? "#000000",
    verticalAlign: oneOf(VERTICAL, fields["verticalAlign"]) ?? "top",
    ...given({
      defaultColorThemeKey: normalizeThemeColorKey(fields["defaultColorThemeKey"]),
      defaultFontSize: above(0, fields["defaultFontSize"]),
      defaultFontWeight: oneOf(["bold"], fields["defaultFontWeight"]),
      defaultTextAlign: oneOf(["center", "right", "justify"], fields["defaultTextAlign"]),
      lineHeight: above(0, fields["lineHeight"]),
      paragraphSpace: atLeast(0, fields["paragraphSpace"]),
      wordSpace: space === undefined ? undefined : roundTo(space),
      margin: normalizeMargin(fields["margin"]),
      fill: trimmed(fields["fill"]),
      outline: normalizeOutline(fields["outline"]),
      vertical: flag(fields["vertical"]) || undefined,
      ...toColumns(fields),
      autoFit: fit,
      textType: oneOf(TEXT_TYPES, fields["textType"]),
      placeholder: normalizePlaceholder(fields["placeholder"]),
    }),
  };
}

/** How many columns a text has at most: as many as office files know. */
const MOST_COLUMNS = 16;

/**
 * Gives fields to spread, for text elements and for text in shapes. 2.9 columns become 2 and 40
 * become 16. One column or fewer gives an empty object, so a gap without columns is dropped as
 * well.
 */
function toColumns(fields: Loose): SlideColumns {
  const columns = Math.min(MOST_COLUMNS, Math.floor(number(fields["columns"]) ?? 1));
  return columns > 1 ? given({ columns, columnGap: atLeast(0, fields["columnGap"]) }) : {};
}

/**
 * A margin record with some sides missing is completed: { top: 10 } also gets 7.2 right, 3.6
 * bottom and 7.2 left. Without a record there is no margin field, so the standard sides aren't
 * written down.
 */
function normalizeMargin(loose: unknown): SlideMargin | undefined {
  const margin = record(loose);
  const side = (name: string, standard: number) => roundTo(number(margin?.[name]) ?? standard);
  return (
    margin && {
      top: side("top", 3.6),
      right: side("right", 7.2),
      bottom: side("bottom", 3.6),
      left: side("left", 7.2),
    }
  );
}

/**
 * Only filters with these names are carried over, each as a number; others in the record are lost.
 */
const FILTERS = [
  "grayscale",
  "invert",
  "blur",
  "brightness",
  "contrast",
  "hueRotate",
  "saturate",
  "sepia",
] as const;

function toImageElement(fields: Loose): SlideImageElement {
  // Either is undefined when it isn't a record, and then its field is left out below.
  const [clip, filters] = [record(fields["clip"]), record(fields["filters"])];
  const corners = list(clip?.["range"]).flatMap((corner) => [point(corner) ?? []].flat(0) as SlidePoint[]);
  return {
    ...common("image", fields),
    src: text(fields["src"]) ?? "",
    fixedRatio: flag(fields["fixedRatio"]) ?? true,
    ...given({
      outline: normalizeOutline(fields["outline"]),
      clip: clip && given({ shape: trimmed(clip["shape"]), range: corners.length > 0 ? corners : undefined }),
      radius: number(fields["radius"]),
      filters: filters && given(Object.fromEntries(FILTERS.map((name) => [name, number(filters[name])]))),
      colorMask: trimmed(fields["colorMask"]),
      objectFit: oneOf(["contain", "cover"], fields["objectFit"]),
      imageType: text(fields["imageType"]),
      altText: trimmed(fields["altText"]),
      offlinePendingUpload: flag(fields["offlinePendingUpload"]) || undefined,
    }),
  };
}

/** A formula that came as a picture; nothing for all other pictures. */
function imageToLatexElement(fields: Loose): SlideLatexElement | undefined {
  // The alt text decides whether a picture is a formula. Without a decodable one the result is
  // undefined, and the caller reads an ordinary image.
  const formula = decodeLatexAltText(text(fields["altText"]));
  if (!formula) return undefined;
  // When the sanitizer leaves nothing, the formula counts as having no svg, and drawnLatex uses
  // its path or renders it again.
  const svg = formula.svg && latexSvgTools.sanitizeSvg(formula.svg);
  // The svg as it came is taken out of the rest; otherwise it would still reach drawnLatex
  // whenever the sanitized one is empty. The picture's own source goes along as the raster
  // version.
  const { svg: _unclean, ...rest } = formula;
  return drawnLatex(fields, { ...rest, ...(svg && { svg }) }, text(fields["src"]));
}

/**
 * What the alt text holds comes before the element's own fields, one value at a time: a formula
 * there without a colour still takes the colour from the fields.
 */
function toLatexElement(fields: Loose): SlideLatexElement {
  const formula = decodeLatexAltText(text(fields["altText"]));
  const viewBox = formula?.viewBox ?? fields["viewBox"];
  const merged = given({
    svg: formula?.svg ?? text(fields["svg"]),
    path: formula?.path ?? text(fields["path"]),
    viewBox: isViewBox(viewBox) ? viewBox : undefined,
    color: formula?.color ?? trimmed(fields["color"]),
    strokeWidth: formula?.strokeWidth ?? number(fields["strokeWidth"]),
    fixedRatio: formula?.fixedRatio ?? flag(fields["fixedRatio"]),
  });
  const latex = formula?.latex ?? trimmed(fields["latex"]) ?? "";
  return drawnLatex(fields, { ...merged, latex }, text(fields["rasterSrc"]) ?? text(fields["src"]));
}

function drawnLatex(
  fields: Loose,
  { latex, color = "#111827", strokeWidth: width = 0, fixedRatio = true, ...stored }: LatexAltText,
  rasterSrc: string | undefined,
): SlideLatexElement {
  // The type is latex even for fields that came from an image, so missing sizes become 320 by 96.
  const base = common("latex", fields);
  const strokeWidth = Math.max(0, width);
  // A stored drawing is used as it is, and LaTeX is rendered only when there is neither an svg nor
  // a path.
  const drawing = stored.svg || stored.path ? stored : { ...stored, ...renderLatexSvg(latex, color) };
  // The fallback picture is the last resort: rendering gave nothing, there is no raster image, and
  // there is some LaTeX to show. An empty formula stays without a drawing.
  const isUndrawn = !drawing.svg && !drawing.path && !rasterSrc && latex !== "";
  const svg = drawing.svg
    ? latexSvgTools.prepareLatexSvg(drawing.svg, color, strokeWidth)
    : isUndrawn
      ? buildLatexFallbackSvg(latex, color, base.width, base.height)
      : undefined;
  const { path, viewBox } = drawing;
  return { ...base, latex, color, strokeWidth, fixedRatio, ...given({ svg, path, viewBox, rasterSrc }) };
}

export function toShapeElement(fields: Loose): SlideShapeElement {
  const base = common("shape", fields);
  // Without a valid viewBox the element's own size is taken, with 100 in place of a 0: a shape 0
  // wide and 40 high gets [100, 40].
  const size = list(fields["viewBox"]).map(number);
  const viewBox: [number, number] = isViewBox(size) ? size : [base.width || 100, base.height || 100];
  const pptxShapeType = trimmed(fields["pptxShapeType"]) ?? trimmed(fields["shapeType"]);
  const preset = presetFromOoxmlShape(pptxShapeType);
  const named = text(fields["pathFormula"]);
  // without a path of its own it would be a rectangle
  const isUnknown = named && !Object.hasOwn(presetShapeFormulas, named) && !text(fields["path"]);
  // A name that is no preset, on a shape without a path, is swapped for a similar preset if there
  // is one, and is otherwise kept. The preset found through the office shape type counts only when
  // no formula was named.
  const pathFormula = (isUnknown && formulaNamedLike(named)) || (named ?? preset?.pathFormula);
  // A missing fill and "none" both end up as "transparent", so the model's fill is always a filled
  // string.
  const fill = trimmed(fields["fill"]);
  return {
    ...base,
    viewBox,
    path: text(fields["path"]) ?? getPresetShapePath(undefined, undefined, ...viewBox),
    fixedRatio: flag(fields["fixedRatio"]) ?? false,
    fill: !fill || fill === "none" ? "transparent" : fill,
    ...given({
      pathFormula,
      keypoints: keypointsOf(fields["keypoints"], pathFormula, preset?.keypoints),
      pptxShapeType,
      fillThemeKey: normalizeThemeColorKey(fields["fillThemeKey"]),
      fillThemeTransforms: record(fields["fillThemeTransforms"]),
      gradient: normalizeGradient(fields["gradient"]),
      pattern: trimmed(fields["pattern"]),
      outline: normalizeOutline(fields["outline"]),
      text: shapeText(fields),
    }),
  };
}

/**
 * Takes the shape's own keypoints first, then those of the office preset, then the formula's
 * defaults. An empty list of its own counts as given. The defaults are copied, so that editing one
 * shape can't change the shared table.
 */
function keypointsOf(
  loose: unknown,
  pathFormula: string | undefined,
  ofPreset: number[] | undefined,
): number[] | undefined {
  const isPreset = pathFormula !== undefined && Object.hasOwn(presetShapeFormulas, pathFormula);
  const standard = isPreset ? presetShapeFormulas[pathFormula]!.defaultValue : [];
  // An unreadable entry becomes 0 and isn't dropped, because the values are told apart by their
  // place in the list.
  const own = Array.isArray(loose) ? loose.map((value) => number(value) ?? 0) : undefined;
  const found = own ?? ofPreset ?? (standard.length > 0 ? [...standard] : undefined);
  return pathFormula === "roundRect" ? normalizeRoundRectRadii(found) : found;
}

/**
 * The words may stand in content, in text as a string, or in text.content, in that order. Styles
 * are read only from a text record, so a plain string gets the defaults: black, size 18, left and
 * top. Styles without words give no text at all.
 */
function shapeText(fields: Loose): SlideShapeText | undefined {
  const said = record(fields["text"]) ?? {};
  const content = text(fields["content"]) ?? text(fields["text"]) ?? text(said["content"]);
  return content === undefined
    ? undefined
    : {
        content: withItemParagraphs(content),
        defaultColor: trimmed(said["defaultColor"]) ?? "#000000",
        defaultFontSize: above(0, said["defaultFontSize"]) ?? 18,
        align: oneOf(["left", "center", "right", "justify"], said["align"]) ?? "left",
        verticalAlign: oneOf(VERTICAL, said["verticalAlign"]) ?? "top",
        ...given({
          defaultFontName: trimmed(said["defaultFontFamily"]) ?? trimmed(said["defaultFontName"]),
          defaultColorThemeKey: normalizeThemeColorKey(said["defaultColorThemeKey"]),
          margin: normalizeMargin(said["margin"]),
          ...toColumns(said),
        }),
      };
}

function toChartElement(fields: Loose): SlideChartElement {
  const chartType = oneOf(CHART_TYPES, fields["chartType"]) ?? "bar";
  const themeColors = colors(fields["themeColors"]);
  // An entry without a valid key becomes "" and keeps its place. If no entry has a key, the field
  // is left out altogether.
  const keys = list(fields["themeColorKeys"]).map((key) => normalizeThemeColorKey(key) ?? "");
  return {
    ...common("chart", fields),
    chartType,
    data: normalizeChartData(chartType, fields["data"]),
    themeColors,
    ...given({
      allData: record(fields["allData"]) && readAllData(fields["allData"]),
      themeColorKeys: keys.some(Boolean) ? themeColors.map((_, at) => keys[at] ?? "") : undefined,
      options: normalizeChartOptions(chartType, fields["options"]),
      chartTitle: trimmed(typeof fields["title"] === "string" ? fields["title"] : fields["chartTitle"]),
      fontSize: above(0, fields["fontSize"]),
      fill: trimmed(fields["fill"]),
      textColor: trimmed(fields["textColor"]),
      gridColor: trimmed(fields["gridColor"]),
      outline: normalizeOutline(fields["outline"]),
    }),
  };
}

const MARKERS: readonly LineMarker[] = ["arrow", "triangle", "stealth", "diamond", "dot"];

/**
 * Fills in a complete line before normalizeLineBox settles its box. Without an end, the line runs
 * level from its box's left side over the width, or over 200 when the width is 0. The line width
 * is at least 0.1.
 */
function toLineElement(fields: Loose): SlideLineElement {
  const base = common("line", fields);
  const [markers, sizes] = [list(fields["points"]), list(fields["pointSizes"])];
  const cubic = list(fields["cubic"]).map(point);
  // Index 0 is the start and 1 the end. An unknown or missing marker becomes "", so there are
  // always two entries.
  const marker = (at: number) => oneOf(MARKERS, markers[at]) ?? "";
  const pointSizes: [LineMarkerSize, LineMarkerSize] = [markerSize(sizes[0]), markerSize(sizes[1])];
  // Sizes are kept only when both ends have an entry and at least one says something; two empty
  // ones would add nothing.
  const hasSizes = sizes.length > 1 && pointSizes.some((size) => size.w || size.len);
  const line: SlideLineElement = {
    ...base,
    start: point(fields["start"]) ?? [0, 0],
    end: point(fields["end"]) ?? [Math.max(1, base.width || 200), 0],
    points: [marker(0), marker(1)],
    style: lineStyle(fields["style"]),
    lineWidth: Math.max(0.1, roundTo(number(fields["lineWidth"]) ?? 2, 2)),
    color: trimmed(fields["color"]) ?? "#333333",
    ...given({
      colorThemeKey: normalizeThemeColorKey(fields["colorThemeKey"]),
      broken: point(fields["broken"]),
      broken2: point(fields["broken2"]),
      curve: point(fields["curve"]),
      cubic: cubic[0] && cubic[1] ? ([cubic[0], cubic[1]] as [SlidePoint, SlidePoint]) : undefined,
      pointSizes: hasSizes ? pointSizes : undefined,
      fromId: text(fields["fromId"]),
      toId: text(fields["toId"]),
      ...lineEnds(fields),
    }),
  };
  return normalizeLineBox(line, { minWidth: 1, minHeight: 1 });
}

/**
 * An unreadable size becomes an empty object, which toLineElement takes as nothing said for that
 * end.
 */
function markerSize(loose: unknown): LineMarkerSize {
  const size = record(loose) ?? {};
  const read = (value: unknown) => oneOf(["sm", "med", "lg"], value);
  return given({ w: read(size["w"]), len: read(size["len"]) });
}

/**
 * ".MP4" becomes "mp4". Only one leading dot is removed, and a lone "." gives undefined.
 */
const endingOf = (value: unknown) => trimmed(value)?.replace(/^\./, "").toLowerCase() || undefined;

/**
 * autoplay is always written, while loop appears only when true. Audio elements, in contrast,
 * always carry both.
 */
function toVideoElement(fields: Loose): SlideVideoElement {
  return {
    ...common("video", fields),
    src: text(fields["src"]) ?? "",
    autoplay: flag(fields["autoplay"]) ?? false,
    ...given({
      loop: flag(fields["loop"]) || undefined,
      poster: text(fields["poster"]),
      ext: endingOf(fields["ext"]),
    }),
  };
}

function toAudioElement(fields: Loose): SlideAudioElement {
  return {
    ...common("audio", fields),
    src: text(fields["src"]) ?? "",
    color: trimmed(fields["color"]) ?? "#666666",
    fixedRatio: flag(fields["fixedRatio"]) ?? true,
    loop: flag(fields["loop"]) ?? false,
    autoplay: flag(fields["autoplay"]) ?? false,
    ...given({ ext: endingOf(fields["ext"]) }),
  };
}

/**
 * A missing canvas id becomes "" and the element is kept, so its place on the page isn't lost.
 */
function toCanvasElement(fields: Loose): SlideCanvasElement {
  return {
    ...common("canvas", fields),
    canvasId: text(fields["canvasId"]) ?? "",
    ...given({ canvasTitle: text(fields["canvasTitle"]), thumbnail: text(fields["thumbnail"]) }),
  };
}
