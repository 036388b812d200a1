/*
 * Works out, from the deck's model alone, what has to be corrected in each written page.
 * collectPptxPatches runs collectPagePatches over the pages and keeps the results that hold
 * something, under the page's index from zero. The entries carry an element id and a box from
 * placeOf, by which findShape later picks the object in the file; chart patches go by their index
 * instead. Nothing here touches the file or changes the model, so the patches can be collected
 * before the package is opened.
 */
import type {
  Presentation,
  SlideAnimation,
  SlideBackground,
  SlideElement,
  SlideGradient,
  SlidePage,
  SlideTurningMode,
} from "#protocol/slides/model.ts";
import { type Point, turnOf } from "#protocol/slides/boxes.ts";
import { lineEnds } from "#protocol/slides/connections.ts";
import type { ThemeColorKey } from "#protocol/slides/themeColors.ts";
import { animateGroups } from "./animatedGroups.ts";
import { parseHtml } from "../htmlStyles.ts";
import { objectSettings } from "../common.ts";
import { exportLineBounds } from "../lines.ts";
import { emuOf } from "../writer/drawing.ts";
import {
  type BulletLook,
  collectBulletStyles,
  collectParagraphIndents,
  type ParagraphIndent,
} from "./paragraphs.ts";

/** Where an object lies in the file, in its measure. */
export interface ShapeBox {
  x: number;
  y: number;
  w: number;
  h: number;
}

/** Names the object that is meant: by its element's id, and by its box where that name is gone. */
export interface ShapePatch extends ShapeBox {
  /**
   * This is compared with the shape's name first. Where a shape of that name exists but is of
   * another kind than asked for, the lookup ends without trying the box.
   */
  id: string;
}

/** What the file shall say of a page beyond what its writer knows. */
export interface PptxPatchSet {
  background: SlideBackground | undefined;
  tableRotations: (ShapePatch & { rotate: number })[];
  /**
   * Members stand in the order of the page's elements, and there are at least two of them when
   * they come from groupsOf.
   */
  groups: { name: string; elements: (ShapePatch & { rotate: number })[] }[];
  gradientFills: (ShapePatch & { gradient: SlideGradient; opacity: number })[];
  patternFills: (ShapePatch & { pattern: string })[];
  lineConnectors: (ShapePatch & { from?: LineEnd | undefined; to?: LineEnd | undefined })[];
  chartPatches: {
    /**
     * Counts the charts of the page from zero, including those that need no patch.
     */
    chartIndex: number;
    forceLineStacked: boolean;
    forceAreaStacked: boolean;
    forceScatterSmooth: boolean;
    forceRadarFilled: boolean;
  }[];
  mediaMetadata: MediaPatch[];
  /**
   * Entries match the shape's paragraphs by position, so empty ones have to stay in the list.
   */
  textIndents: (ShapePatch & { paragraphs: ParagraphIndent[] })[];
  bulletStyles: (ShapePatch & { paragraphs: BulletLook[] })[];
  lineArrowPatches: (ShapePatch & { headSize?: ArrowSize | undefined; tailSize?: ArrowSize | undefined })[];
  themeColorFills: (ShapePatch & {
    fillThemeKey?: ThemeColorKey | undefined;
    fillThemeTransforms?: Record<string, unknown> | undefined;
    outlineThemeKey?: ThemeColorKey | undefined;
  })[];
  slideTransition: SlideTurningMode | undefined;
  slideAnimations: AnimationPatch[];
}

/** The element at which a line begins or ends, and the place of that. */
export interface LineEnd {
  elementId: string;
  /**
   * The place is in the file's measure, like the boxes, so that distances to a shape's sides can
   * be taken directly.
   */
  x: number;
  y: number;
}

export interface MediaPatch extends ShapePatch {
  type: "video" | "audio";
  autoplay: boolean;
  loop: boolean;
  ext?: string | undefined;
  /**
   * This and the colour are filled in for sounds only.
   */
  fixedRatio?: boolean | undefined;
  color?: string | undefined;
  rotate?: number | undefined;
  flipH?: boolean | undefined;
  flipV?: boolean | undefined;
  opacity?: number | undefined;
}

export interface AnimationPatch extends ShapePatch {
  trigger: SlideAnimation["trigger"];
  type: SlideAnimation["type"];
  effect: string;
  durationMs: number;
  delayMs: number;
  /** The same for the other members of its group, which moves as a whole. */
  others?: readonly AnimationPatch[];
}

interface ArrowSize {
  w?: string;
  len?: string;
}

/** The patches by the place of the page; pages that need nothing are missing. */
export function collectPptxPatches({ pages }: Pick<Presentation, "pages">): Map<number, PptxPatchSet> {
  const patches = pages.map((page, at) => [at, collectPagePatches(page)] as const);
  // The key is the page's index and not a running number, so dropping pages doesn't move the
  // others.
  return new Map(patches.filter(([, patch]) => needsAnything(patch)));
}

const needsAnything = (patch: PptxPatchSet) =>
  Object.values(patch).some((value: unknown) =>
    Array.isArray(value) ? value.length > 0 : value !== undefined,
  );

export function collectPagePatches(
  page: Pick<SlidePage, "elements" | "background" | "turningMode" | "animations">,
): PptxPatchSet {
  const { elements, background } = page;
  // Picks the elements of one kind, with their type narrowed, in page order.
  const of = <Kind extends SlideElement["type"]>(kind: Kind) =>
    elements.filter((element): element is Extract<SlideElement, { type: Kind }> => element.type === kind);
  const [shapes, lines, charts] = [of("shape"), of("line"), of("chart")];
  const withWords = [...of("text"), ...shapes].flatMap((element) => {
    const html = element.type === "text" ? element.content : element.text?.content;
    // A cheap look at the raw text spares parsing the HTML of elements that have neither indents
    // nor styled marks.
    return html && /padding-left|text-indent|data-bullet-/.test(html)
      ? [{ place: placeOf(element), root: parseHtml(html) }]
      : [];
  });
  // Both collectors walk the same parsed tree, which they only read, so it is parsed once per
  // element.
  const indents = withWords.map(({ place, root }) => {
    const paragraphs = new Array<ParagraphIndent>();
    collectParagraphIndents(root, paragraphs);
    return { ...place, paragraphs };
  });
  const bullets = withWords.map(({ place, root }) => {
    const paragraphs = new Array<BulletLook>();
    collectBulletStyles(root, paragraphs);
    return { ...place, paragraphs };
  });
  // Entries without a single setting are dropped as a whole. Where one paragraph has something to
  // say, its empty neighbours stay, since [{}, {indent}] must reach the second paragraph and not
  // the first.
  const says = ({ paragraphs }: { paragraphs: object[] }) =>
    paragraphs.some((paragraph) => Object.keys(paragraph).length > 0);

  return {
    background,
    tableRotations: [...of("table"), ...charts]
      .filter(({ rotate }) => rotate)
      .map((element) => ({ ...placeOf(element), rotate: turnOf(element, element.rotate) })),
    ...animateGroups(groupsOf(elements), animationsOf(page)),
    gradientFills: shapes.flatMap((shape) =>
      shape.gradient && !shape.pattern
        ? [{ ...placeOf(shape), gradient: shape.gradient, opacity: shape.opacity ?? 1 }]
        : [],
    ),
    patternFills: shapes.flatMap((shape) =>
      shape.pattern ? [{ ...placeOf(shape), pattern: shape.pattern }] : [],
    ),
    lineConnectors: lines
      .filter(({ fromId, toId }) => fromId ?? toId)
      .map((line) => {
        const { start, end } = lineEnds(line);
        return { ...placeOf(line), from: lineEndAt(line.fromId, start), to: lineEndAt(line.toId, end) };
      }),
    chartPatches: charts.flatMap(({ chartType, options = {} }, chartIndex) => {
      const patch = {
        chartIndex,
        forceLineStacked: chartType === "line" && options.stack === true,
        forceAreaStacked: chartType === "area" && options.stack === true,
        forceScatterSmooth: chartType === "scatter" && options.lineSmooth === true,
        forceRadarFilled: chartType === "radar" && options.radarFilled === true,
      };
      // The index is a number and can't equal true, so this asks about the four flags alone.
      return Object.values(patch).includes(true) ? [patch] : [];
    }),
    mediaMetadata: [...of("video"), ...of("audio")].map((media) => ({
      ...placeOf(media),
      type: media.type,
      autoplay: media.autoplay,
      loop: media.loop ?? false,
      ext: media.ext,
      ...(media.type === "audio" && { fixedRatio: media.fixedRatio, color: media.color }),
      rotate: turnOf(media, media.rotate),
      flipH: media.flipH,
      flipV: media.flipV,
      opacity: media.opacity,
    })),
    textIndents: indents.filter(says),
    bulletStyles: bullets.filter(says),
    lineArrowPatches: lines.flatMap((line) =>
      line.pointSizes
        ? [{ ...placeOf(line), headSize: line.pointSizes[0], tailSize: line.pointSizes[1] }]
        : [],
    ),
    themeColorFills: [...shapes, ...lines].flatMap((element) => {
      const keys =
        element.type === "line"
          ? { outlineThemeKey: element.colorThemeKey }
          : {
              // a gradient has colours of its own
              fillThemeKey: element.gradient || element.pattern ? undefined : element.fillThemeKey,
              fillThemeTransforms: element.fillThemeTransforms,
              outlineThemeKey: element.outline?.themeKey,
            };
      // Transforms alone make no patch, as they need a theme colour to work on. The outline's key
      // still counts when a gradient or pattern has taken the fill's key away.
      return keys.fillThemeKey || keys.outlineThemeKey ? [{ ...placeOf(element), ...keys }] : [];
    }),
    slideTransition: page.turningMode,
  };
}

const lineEndAt = (elementId: string | undefined, { x, y }: Point): LineEnd | undefined =>
  elementId ? { elementId, x: pixels(x), y: pixels(y) } : undefined;

const animationsOf = ({
  elements,
  animations = [],
}: Pick<SlidePage, "elements" | "animations">): AnimationPatch[] =>
  animations.flatMap(({ elId, trigger, type, effect, duration, delay }) => {
    // An animation whose element is no longer on the page is dropped.
    const element = elements.find(({ id }) => id === elId);
    return element
      ? [{ ...placeOf(element), trigger, type, effect, durationMs: duration, delayMs: delay ?? 0 }]
      : [];
  });

/**
 * Page lengths are pixels at 96 to the inch, while emuOf is given inches: 48 pixels go in as 0.5.
 */
const pixels = (value: number) => emuOf(value / 96);

/** The element's place as the export has written it. */
function placeOf(element: SlideElement): ShapePatch {
  // These boxes must come out as the writer's do: where a name is missing, findShape accepts a
  // difference below 5,000 per value and otherwise finds nothing.
  const { x, y, w, h } = objectSettings(element);
  const box = { id: element.id, x: emuOf(x), y: emuOf(y), w: emuOf(w), h: emuOf(h) };
  if (element.type !== "line") return box;
  // A line's box is taken from what it covers, which may begin left of or above its own origin, so
  // minX and minY are added before converting.
  const { minX, minY, width, height } = exportLineBounds(element);
  return {
    id: element.id,
    x: pixels(element.x + minX),
    y: pixels(element.y + minY),
    w: pixels(width),
    h: pixels(height),
  };
}

function groupsOf(elements: readonly SlideElement[]): PptxPatchSet["groups"] {
  const groups = new Map<string, SlideElement[]>();
  // A Map keeps the order of first insertion: elements a (g1), b (g2), c (g1) give g1 with a and
  // c, then g2 with b.
  for (const element of elements)
    if (element.groupId) groups.set(element.groupId, [...(groups.get(element.groupId) ?? []), element]);
  return [...groups.values()]
    .filter((members) => members.length > 1)
    .map((members) => ({
      name: members.find(({ groupName }) => groupName)?.groupName ?? "",
      elements: members.map((element) => ({ ...placeOf(element), rotate: turnOf(element, element.rotate) })),
    }));
}
