/*
 * Holds the translations that exporters of different elements share: place and size, outlines,
 * shadows and links, each from the deck's model into what the file's writer takes. Pixels become
 * inches for boxes and points for lines and shadows. Links of elements and of anchors in a text
 * run through the same check, so a target that can't be resolved gives no link in either case.
 * Settings that are missing in the model stay undefined.
 */
import { turnOf } from "#protocol/slides/boxes.ts";
import { linkFromHref, normalizeSlidePageId, normalizeWebLinkUrl } from "#protocol/slides/links.ts";
import type {
  ElementLink,
  LineStyle,
  SlideElement,
  SlideOutline,
  SlideShadow,
} from "#protocol/slides/model.ts";
import { pxToInch, pxToPt } from "#protocol/slides/units.ts";
import { colorAlpha, toPptxColor, toTransparency } from "./colors.ts";
import type { PptxExportContext } from "./context.ts";
import type { Hyperlink, Line, ObjectSettings, Shadow } from "./writer/settings.ts";
import type { SlidePart } from "./writer/slidePart.ts";

/** What all kinds of elements are exported by. */

export const objectSettings = (element: SlideElement, context?: PptxExportContext): ObjectSettings => ({
  name: element.id,
  x: pxToInch(element.x),
  y: pxToInch(element.y),
  w: pxToInch(element.width),
  h: pxToInch(element.height),
  // office files turn what is mirrored, pages mirror what is turned
  rotate: turnOf(element, element.rotate) || undefined,
  flipH: element.flipH,
  flipV: element.flipV,
  isHidden: element.visible === false,
  transparency: toTransparency(element.opacity ?? 1),
  hyperlink: context && resolveElementLink(element.link, context),
});

const DASHES: Readonly<Record<LineStyle, string>> = {
  solid: "solid",
  dashed: "dash",
  dotted: "sysDot",
  dashDot: "dashDot",
  longDash: "lgDash",
  longDashDot: "lgDashDot",
};
/**
 * Both a missing style and an unknown one are drawn solid.
 */
export const mapOutlineDash = (style: LineStyle | undefined): string => DASHES[style ?? "solid"] ?? "solid";

/**
 * The names that office files use for the ends of a line.
 */
const CAPS = { butt: "flat", round: "rnd", square: "sq" } as const;

/**
 * The width goes from pixels to points, and the transparency comes from the colour itself. Without
 * an outline the result is undefined.
 */
export const outlineOf = (outline: SlideOutline | undefined): Line | undefined =>
  outline && {
    color: toPptxColor(outline.color),
    transparency: toTransparency(colorAlpha(outline.color)),
    width: pxToPt(outline.width),
    dash: mapOutlineDash(outline.style),
    cap: outline.lineCap && CAPS[outline.lineCap],
    join: outline.lineJoin,
  };

export const capOf = (cap: SlideOutline["lineCap"]): string | undefined => cap && CAPS[cap];

/**
 * Turns the two offsets into a distance and an angle: 3 across and 4 down give 5 pixels at about
 * 53 degrees, clockwise from the right, as y grows downwards. A negative blur counts as 0.
 */
export const shadowOf = (shadow: SlideShadow | undefined): Shadow | undefined =>
  shadow && {
    blur: pxToPt(Math.max(0, shadow.blur)),
    distance: pxToPt(Math.hypot(shadow.h, shadow.v)),
    direction: (Math.atan2(shadow.v, shadow.h) * 180) / Math.PI,
    color: toPptxColor(shadow.color),
    opacity: shadowOpacity(shadow),
  };

/** How strong a shadow is drawn: its own number counts, else what its colour says. */
const shadowOpacity = ({ opacity = 1, color }: SlideShadow) =>
  opacity < 1 ? Math.max(0, opacity) : colorAlpha(color);

// ---- Links

function resolveElementLink(
  link: ElementLink | undefined,
  { slideNumberById }: PptxExportContext,
): Hyperlink | undefined {
  // The target is checked at run time, as anything but a string would fail at trim. A blank one
  // counts as no link.
  const target = typeof link?.target === "string" ? link.target.trim() : "";
  if (!link || !target) return undefined;
  if (String(link.type).trim().toLowerCase() === "slide") {
    // The id is tried as it stands and then in its normalized form.
    const slide = slideNumberById.get(target) ?? slideNumberById.get(normalizeSlidePageId(target) ?? "");
    // A slide that isn't in the map gives no link, rather than one that leads nowhere.
    return slide ? { slide } : undefined;
  }
  // An address that normalizeWebLinkUrl turns down gives no link.
  const url = normalizeWebLinkUrl(target);
  return url ? { url, tooltip: "" } : undefined;
}

/**
 * An anchor has only its href, so that is first turned into a link of the kind that elements have.
 */
export const resolveAnchorLink = (href: string, context: PptxExportContext): Hyperlink | undefined =>
  resolveElementLink(linkFromHref(href), context);

// ---- In place of what can't be written

const LEAST_LINE_HEIGHT = 4;

/**
 * Draws a grey box where the element would be, under the same name. The settings are made without
 * a context, so they hold no link.
 */
export function addElementPlaceholder(slide: SlidePart, element: SlideElement): void {
  const settings = objectSettings(element);
  // A line gets a fixed height in place of its own, so the box can be seen even when the line is
  // flat. This has to come after the spread settings.
  slide.addShape({
    ...settings,
    ...(element.type === "line" && { h: pxToInch(LEAST_LINE_HEIGHT) }),
    fill: { color: "F0F0F0" },
    line: { color: "CCCCCC", width: pxToPt(1) },
  });
}

/** Adds the link to those kinds of elements that get it once they are there. */
export function finishElementExport(
  slide: SlidePart,
  element: SlideElement,
  context: PptxExportContext,
): void {
  // linkLast isn't told which element is meant, so this has to run right after the element was
  // added and before the next one.
  const link = resolveElementLink(element.link, context);
  if (link) slide.linkLast(link);
}
