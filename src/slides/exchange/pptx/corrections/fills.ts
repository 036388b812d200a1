/*
 * Replaces the fills of page backgrounds, shapes and outlines in a slide's XML with solid colours,
 * theme colours, gradients or pictures. The functions for shapes look up each entry's shape and
 * skip it when the shape or its properties are missing. Gradients for pages and shapes share one
 * builder, and fills of shapes go through setFill where a whole fill is exchanged. Theme colours
 * instead change the content of a solid fill that is already there.
 */
import type { SlideBackground, SlideGradient } from "#protocol/slides/model.ts";
import { parseColorWithAlpha, toSchemeColorKey } from "../colors.ts";
import { addRelationship } from "../package.ts";
import { stretched } from "../writer/drawing.ts";
import { childOf, childrenOf, firstIn, insertBefore, removeChildren, xml, type XmlElement } from "../xml.ts";
import type { PptxPatchSet } from "./patches.ts";
import { findShape } from "./shapeTree.ts";

/** Colours, gradients and pictures of pages and shapes. */

const WHOLE = 100_000;
/**
 * A shape can have only one of these, so setFill removes them all before it adds another.
 */
const FILLS = ["a:noFill", "a:solidFill", "a:gradFill", "a:blipFill", "a:pattFill", "a:grpFill"];
/**
 * What has to follow the fill in a shape's properties; the new fill goes ahead of these.
 */
const BEHIND_FILL = ["a:ln", "a:effectLst", "a:effectDag", "a:scene3d", "a:sp3d", "a:extLst"];

const bounded = (value: number) => Math.min(1, Math.max(0, value));
/**
 * Opaque colours need no alpha element; an alpha of 0.5 becomes 50000.
 */
const alphaElement = (alpha: number) => alpha < 1 && xml("a:alpha", { val: Math.round(alpha * WHOLE) });

// ---- Pages

export function applyBackground(slide: XmlElement, background: SlideBackground): void {
  const place = firstIn(slide, "p:bg");
  if (!place) return;
  if (background.type === "solid") setSolidBackground(place, background.color);
  else if (background.type === "theme") setThemeBackground(place, background.theme.key, background.color);
  else if (background.type === "gradient" && background.gradient.colors.length > 0) {
    // The page has no opacity of its own here, so only the alpha of each colour counts.
    const fill = buildGradientFill(background.gradient, 1);
    const line = childOf(fill, "a:lin");
    // pages turn their gradients whatever their proportions
    if (line) line.attributes["scaled"] = "0";
    setBackground(place, fill);
  }
}

const setBackground = (place: XmlElement, fill: XmlElement) =>
  void (place.children = [xml("p:bgPr", {}, fill, xml("a:effectLst"))]);

function setSolidBackground(place: XmlElement, color: string): void {
  const { hex, alpha = 1 } = parseColorWithAlpha(color);
  setBackground(place, xml("a:solidFill", {}, xml("a:srgbClr", { val: hex }, alphaElement(alpha))));
}

/**
 * Of the given colour only the alpha is used; the hue comes from the theme. A key that has no
 * scheme colour leaves the background unchanged.
 */
function setThemeBackground(place: XmlElement, themeKey: string, color?: string): void {
  const key = toSchemeColorKey(themeKey);
  if (!key) return;
  const { alpha = 1 } = parseColorWithAlpha(color);
  setBackground(place, xml("a:solidFill", {}, xml("a:schemeClr", { val: key }, alphaElement(alpha))));
}

// ---- Shapes

/** Sets a shape's fill in the place of the one that it has now: behind its outline's geometry, before its line. */
function setFill(properties: XmlElement, fill: XmlElement): void {
  removeChildren(properties, ...FILLS);
  insertBefore(properties, fill, ...BEHIND_FILL);
}

export function applyGradientFills(slide: XmlElement, entries: PptxPatchSet["gradientFills"]): void {
  for (const entry of entries) {
    const properties = childOf(findShape(slide, entry, "p:sp"), "p:spPr");
    if (properties) setFill(properties, buildGradientFill(entry.gradient, entry.opacity));
  }
}

function buildGradientFill(gradient: SlideGradient, opacity = 1): XmlElement {
  const stops = normalizeGradientStops(gradient).map(({ pos, color }) => {
    const { hex, alpha = 1 } = parseColorWithAlpha(color);
    // The colour's alpha and the shape's opacity multiply: 0.8 and 0.5 give 0.4, written as 40000.
    const shown = alphaElement(bounded(alpha * bounded(opacity)));
    return xml("a:gs", { pos: Math.round(pos * WHOLE) }, xml("a:srgbClr", { val: hex }, shown));
  });
  // Brings turns of any size or sign into 0 up to 360 degrees: -90 becomes 270, which is written
  // as 16200000 in units of a 60000th of a degree.
  const angle = (((gradient.rotate || 0) % 360) + 360) % 360;
  // The centre, by default the middle, becomes a rectangle without extent. With x at 0.25, the
  // left inset is 25000 and the right one 75000, so both edges meet at that point.
  const [x, y] = [gradient.center?.x ?? 0.5, gradient.center?.y ?? 0.5].map((share) =>
    Math.round(bounded(share) * WHOLE),
  ) as [number, number];
  return xml(
    "a:gradFill",
    { rotWithShape: 1 },
    xml("a:gsLst", {}, stops),
    gradient.type === "linear"
      ? xml("a:lin", { ang: Math.round(angle * 60_000), scaled: 1 })
      : xml("a:path", { path: "circle" }, xml("a:fillToRect", { l: x, t: y, r: WHOLE - x, b: WHOLE - y })),
  );
}

/** The colours of a gradient by their places; at least two. */
function normalizeGradientStops({ colors }: Pick<SlideGradient, "colors">): { pos: number; color: string }[] {
  // A colour without a place gets one by its index: three such colours lie at 0, 0.5 and 1. Given
  // places are limited to 0 to 1 before sorting.
  const given = Array.isArray(colors) ? colors : [];
  const [first, ...others] = given
    .map(({ pos, color }, at) => ({
      pos: typeof pos === "number" ? bounded(pos) : given.length > 1 ? at / (given.length - 1) : 0,
      color: color || "#000000",
    }))
    .toSorted((one, other) => one.pos - other.pos);
  // Without any colours the gradient runs from white to black.
  if (!first)
    return [
      { pos: 0, color: "#FFFFFF" },
      { pos: 1, color: "#000000" },
    ];
  // A single colour is repeated at both ends, since a gradient needs two stops.
  return others.length > 0
    ? [first, ...others]
    : [
        { ...first, pos: 0 },
        { ...first, pos: 1 },
      ];
}

export interface KeptPicture {
  /** The picture's path as pages name it. */
  target: string;
  /** How wide the picture is for its height, where that is known. */
  ratio: number | undefined;
}

/** `keepPicture` puts the picture of a pattern into the file; it answers nothing for one that isn't there. */
export async function applyPatternFills(
  slide: XmlElement,
  relationships: XmlElement,
  entries: PptxPatchSet["patternFills"],
  keepPicture: (pattern: string) => Promise<KeptPicture | undefined>,
): Promise<void> {
  // Shapes with the same picture share one relationship within this call.
  const related = new Map<string, string>();
  for (const entry of entries) {
    const properties = childOf(findShape(slide, entry, "p:sp"), "p:spPr");
    // The picture is asked for only once the shape is known to exist, so none is put into the file
    // for a missing shape.
    const picture = properties && (await keepPicture(entry.pattern));
    if (!properties || !picture) continue;
    const { target, ratio } = picture;
    const id = related.get(target) ?? addRelationship(relationships, "image", target);
    related.set(target, id);
    // The picture's proportions and those of the shape are both handed on, as the stretching
    // depends on how they differ.
    setFill(
      properties,
      xml(
        "a:blipFill",
        { rotWithShape: 1 },
        xml("a:blip", { "r:embed": id }),
        stretched(ratio, entry.w / entry.h),
      ),
    );
  }
}

export function applyThemeColorFills(slide: XmlElement, entries: PptxPatchSet["themeColorFills"]): void {
  for (const entry of entries) {
    const properties = childOf(findShape(slide, entry, "p:sp", "p:cxnSp"), "p:spPr");
    // only its own: one further within is that of the line
    const fill = childOf(properties, "a:solidFill");
    if (fill && entry.fillThemeKey) setSchemeColorFill(fill, entry.fillThemeKey, entry.fillThemeTransforms);
    // An outline is recoloured only if it already has a solid fill; none is added.
    const line = childOf(childOf(properties, "a:ln"), "a:solidFill");
    if (line && entry.outlineThemeKey) setSchemeColorFill(line, entry.outlineThemeKey);
  }
}

const TRANSFORMS =
  /^(?:tint|shade|comp|inv|gray|(?:alpha|hue|sat|lum|red|green|blue)(?:Off|Mod)?|gamma|invGamma)$/;
const WITHOUT_VALUE = /^(?:comp|inv|gray|gamma|invGamma)$/;

function setSchemeColorFill(
  fill: XmlElement,
  themeKey: string,
  transforms: Readonly<Record<string, unknown>> = {},
): void {
  const key = toSchemeColorKey(themeKey);
  if (!key) return;
  // The alpha has to be taken from the old colour before that is replaced. It is carried over,
  // which is why a transform named "alpha" is left out below.
  const alpha = firstIn(childrenOf(fill)[0], "a:alpha");
  // Names outside the list and values that aren't finite numbers are dropped. A lumMod of 0.75
  // becomes 75000.
  const changes = Object.entries(transforms).flatMap(([name, value]) =>
    typeof value === "number" && Number.isFinite(value) && TRANSFORMS.test(name) && name !== "alpha"
      ? [xml(`a:${name}`, { val: !WITHOUT_VALUE.test(name) && Math.round(value * WHOLE) })]
      : [],
  );
  fill.children = [xml("a:schemeClr", { val: key }, changes, alpha)];
}
