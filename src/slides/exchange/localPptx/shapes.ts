/*
 * Turns the markup of one shape into an element of the deck's model: a text box, or a drawn shape
 * that may carry words. parseShapeElement needs a place and size from parseTransform first and
 * gives up without them. It then reads geometry, fill and words from the same string, and these
 * decide which of the two kinds comes out. Colours and fonts are looked up in what the caller
 * passes along, and a shape that can't be drawn as it is leaves a note in the caller's set of
 * warnings.
 */
import type { PptxWarningKind } from "#protocol/api/slide.ts";
import { createElementId } from "#protocol/slides/ids.ts";
import type { SlideShapeElement, SlideTextElement } from "#protocol/slides/model.ts";
import { presetShapeFormulas } from "#protocol/slides/shapes/formulas.ts";
import { getPresetShapePath } from "#protocol/slides/shapes/shapes.ts";
import { emuToPx } from "#protocol/slides/units.ts";
import { attributeOf, elementIn, elementsIn, hasElement, innerOf } from "./markup.ts";
import { paragraphsToHtml, parseDefaultTextStyle } from "./text.ts";
import { type ColorMap, resolveSchemeColor, type ThemeFontNames } from "./theme.ts";

/**
 * Lengths are in pixels and the turn is in degrees, already converted from the units of the file.
 */
export interface Transform {
  x: number;
  y: number;
  width: number;
  height: number;
  rotate: number;
}

/** Reads a shape's place and size; undefined for what lacks one of them. */
export function parseTransform(markup: string): Transform | undefined {
  // The place may be negative, as a shape can start left of or above the slide; the size below
  // takes digits only.
  const offset = /<a:off\s+x="(-?\d+)"\s+y="(-?\d+)"/.exec(markup)?.slice(1).map(Number);
  const extent = /<a:ext\s+cx="(\d+)"\s+cy="(\d+)"/.exec(markup)?.slice(1).map(Number);
  const [x = 0, y = 0] = offset ?? [];
  const [width, height] = extent ?? [];
  // A width or height of 0 is refused like a missing one, while x or y of 0 is fine, because the
  // offset is tested as a whole.
  if (!offset || !width || !height) return undefined;
  // The file counts in 60,000ths of a degree, so rot="5400000" becomes 90. Without the attribute
  // the turn is 0.
  const turn = /\srot="(-?\d+)"/.exec(markup)?.[1];
  return {
    x: emuToPx(x),
    y: emuToPx(y),
    width: emuToPx(width),
    height: emuToPx(height),
    rotate: Number(turn ?? 0) / 60_000,
  };
}

/**
 * The set of warnings is written to by parseShapeElement; colours and fonts are only read.
 */
export interface ShapeSurroundings {
  colors: ColorMap;
  fonts: ThemeFontNames;
  warnings: Set<PptxWarningKind>;
}

export interface ParsedShape {
  element: SlideTextElement | SlideShapeElement;
  /** Whether the shape couldn't be drawn as it is. */
  isDegraded: boolean;
}

const DEFAULT_FONT = "Microsoft YaHei";
/**
 * The order counts: fillOf takes the first of these names that it finds, wherever it stands in the
 * markup.
 */
const FILLS = ["a:solidFill", "a:gradFill", "a:blipFill", "a:pattFill"];

/** A text box, or a shape with or without words. */
export function parseShapeElement(
  markup: string,
  { colors, fonts, warnings }: ShapeSurroundings,
): ParsedShape | undefined {
  const transform = parseTransform(markup);
  if (!transform) return undefined;
  const hasText = hasElement(markup, "p:txBody");
  const isDrawn = hasElement(markup, "a:custGeom");
  const hasGeometry = isDrawn || hasElement(markup, "a:prstGeom");
  const preset = attributeOf(elementIn(markup, "a:prstGeom"), "prst");
  // its line has a fill of its own
  const whole = innerOf(elementIn(markup, "p:spPr") ?? "");
  // With the outline left in, a box without a fill but with a coloured border would count as
  // filled.
  const properties = elementsIn(whole, "a:ln").reduce((text, line) => text.replace(line, ""), whole);
  // Both this and isFilled can be false, when the markup names no fill at all. A drawn shape then
  // gets the default blue further down.
  const isEmpty = hasElement(properties, "a:noFill");
  const isFilled = FILLS.some((name) => hasElement(properties, name));
  const content = paragraphsToHtml(markup, colors);
  const style = parseDefaultTextStyle(markup, colors, fonts);
  const common = { id: createElementId(), ...transform, opacity: 1, locked: false };

  // A rect with words and a:noFill passes and becomes a text box; the same rect with a:solidFill
  // doesn't, and stays a shape that carries its words, so its colour is kept.
  const isPlainBox = !isDrawn && (!preset || preset === "rect") && (isEmpty || !isFilled);
  // Words without any geometry make a text box even where a fill is given.
  if (hasText && (!hasGeometry || isPlainBox)) {
    const { defaultFontName = DEFAULT_FONT, defaultColor = "#333333", defaultFontSize } = style;
    const text = {
      content: content || "<p></p>",
      defaultFontName,
      defaultColor,
      verticalAlign: "top",
    } as const;
    const element = {
      type: "text",
      ...common,
      ...text,
      ...(defaultFontSize && { defaultFontSize }),
    } as const;
    return { element, isDegraded: false };
  }
  // Only markup with neither words nor geometry gets here without a preset, so there is nothing to
  // draw.
  if (!preset && !hasGeometry) return undefined;

  // The formulas know this preset by another name. The element still keeps "plus" as its
  // pptxShapeType.
  const formula = preset === "plus" ? "cross" : preset;
  // Object.hasOwn keeps a preset named like an inherited property, such as "toString", from being
  // taken for a formula.
  const known =
    formula && Object.hasOwn(presetShapeFormulas, formula) ? presetShapeFormulas[formula] : undefined;
  const isDegraded = isDrawn || !known;
  // The set holds one entry however many shapes are degraded.
  if (isDegraded) warnings.add("shapes");
  // Copied, so that changing the points of one element leaves the shared table of formulas alone.
  const keypoints =
    known && !isDegraded && known.defaultValue.length > 0 ? [...known.defaultValue] : undefined;
  const { width, height } = transform;
  // The viewBox equals the size in pixels, so path units and pixels agree at first. A degraded
  // shape asks for its path without a formula and carries no pathFormula, but keeps the preset's
  // name if it has one.
  return {
    isDegraded,
    element: {
      type: "shape",
      ...common,
      viewBox: [width, height],
      path: getPresetShapePath(isDegraded ? undefined : formula, undefined, width, height, keypoints),
      fixedRatio: false,
      fill: fillOf(properties, colors) ?? (isEmpty ? "transparent" : "#5b9bd5"),
      ...(preset && { pptxShapeType: preset }),
      ...(!isDegraded && { pathFormula: formula! }),
      ...(keypoints && { keypoints }),
      ...(content && {
        text: {
          content,
          ...(style.defaultFontName && { defaultFontName: style.defaultFontName }),
          defaultColor: style.defaultColor ?? "#333333",
          defaultFontSize: style.defaultFontSize ?? 14,
          align: "center",
          verticalAlign: "middle",
        },
      }),
    },
  };
}

/** The colour that fills a shape; of a gradient or a pattern, its first one. */
function fillOf(properties: string, colors: ColorMap): string | undefined {
  const fill = FILLS.map((name) => elementIn(properties, name)).find((each) => each !== undefined);
  // Takes the first colour inside the fill, which for a gradient is its first stop. A picture
  // without a colour in it gives undefined, and the caller then falls back.
  const [, kind, value] = /<a:(srgbClr|schemeClr)\s[^>]*?val="([^"]*)"/i.exec(fill ?? "") ?? [];
  if (!value) return undefined;
  return kind!.toLowerCase() === "srgbclr" ? `#${value}` : resolveSchemeColor(value, colors);
}
