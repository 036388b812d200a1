/*
 * Turns one picture of a slide into an image, video or audio element. Its place comes from
 * parseTransform, its look from parsePictureEffects, and its files from relationship ids, which
 * are followed to data or, failing that, to an address. A film or sound wins over the picture,
 * which can then serve as the poster of a video. Without a transform or a file that can be found,
 * the answer is undefined, and parseSlidePart counts the picture as unsupported.
 */
import { colorWithOpacity } from "#protocol/slides/appearance.ts";
import { createElementId } from "#protocol/slides/ids.ts";
import type {
  ImageFilter,
  SlideAudioElement,
  SlideImageElement,
  SlidePoint,
  SlideShadow,
  SlideVideoElement,
} from "#protocol/slides/model.ts";
import { emuToPx, roundTo } from "#protocol/slides/units.ts";
import { attributeOf, elementIn, hasElement, isTrue, type Relationship, wholeNumber } from "./markup.ts";
import { classifyMediaKind, fileExtensionOf, fileNameOfTarget, mimeTypeForExtension } from "./mediaNames.ts";
import { parseTransform } from "./shapes.ts";

/** The files by relationship id, and by file name as data. */
type Relationships = ReadonlyMap<string, Relationship>;
type MediaMap = ReadonlyMap<string, string>;

interface MediaReference {
  /**
   * The data of the file if it was read, else an address such as media/image1.png.
   */
  src: string;
  ext?: string;
  mime?: string;
  relType: string;
}

/**
 * A field that is absent means that the markup asks for nothing special there.
 */
export interface PictureEffects {
  flipH?: boolean;
  flipV?: boolean;
  fixedRatio?: boolean;
  opacity?: number;
  /**
   * The range holds corners as shares of width and height, clockwise from the top left; it is
   * empty for an ellipse.
   */
  clip?: { shape: "rect" | "ellipse"; range: SlidePoint[] };
  objectFit?: "cover" | "contain";
  radius?: number;
  filters?: Partial<Record<ImageFilter, number>>;
  shadow?: SlideShadow;
}

/** What a picture of a page is: a film or a sound has a picture, too. */
export function parsePictureElement(
  markup: string,
  relationships: Relationships,
  media: MediaMap,
): SlideImageElement | SlideVideoElement | SlideAudioElement | undefined {
  const transform = parseTransform(markup);
  if (!transform) return undefined;
  // The size is needed for the corner radius, which is a share of the shorter side.
  const effects = parsePictureEffects(markup, transform.width, transform.height);
  const { flipH, flipV, shadow, opacity = 1 } = effects;
  const common = {
    id: createElementId(),
    ...transform,
    opacity,
    locked: false,
    ...(flipH && { flipH }),
    ...(flipV && { flipV }),
    ...(shadow && { shadow }),
  };
  const found = (id: string) => {
    const reference = resolveMediaRelationship(id, relationships, media);
    return reference && { ...reference, kind: classifyMediaKind(reference.relType, reference.ext) };
  };

  // An id that leads nowhere is passed over, so if one of two references to the same film fails,
  // the other can still be found.
  const film = mediaIds(markup)
    .map(found)
    .find((each) => each?.kind === "video" || each?.kind === "audio");
  const blip = /<a:blip\s+r:embed="(rId\d+)"/i.exec(markup)?.[1];
  const picture = blip === undefined ? undefined : found(blip);
  if (film) {
    const plays = { src: film.src, autoplay: false, ...(film.ext && { ext: film.ext }) };
    if (film.kind === "audio")
      return { type: "audio", ...common, ...plays, color: "#666666", fixedRatio: true, loop: false };
    // The poster is added if the file behind the picture is an image by its kind.
    return { type: "video", ...common, ...plays, ...(picture?.kind === "image" && { poster: picture.src }) };
  }
  // Comes after the films, because a film or sound counts even without a picture.
  if (!picture) return undefined;
  const { clip, radius, objectFit, filters } = effects;
  // An image that carries its data is marked as waiting for upload; one with a mere address isn't.
  return {
    type: "image",
    ...common,
    src: picture.src,
    fixedRatio: true,
    ...(picture.src.startsWith("data:") && { offlinePendingUpload: true }),
    ...(clip && { clip }),
    ...(radius && { radius }),
    ...(objectFit && { objectFit }),
    ...(filters && { filters }),
  };
}

/** Newer programs refer to a film a second time, where it lies within the file. */
const mediaIds = (markup: string): string[] =>
  [
    ...markup.matchAll(
      /<(?:a:(?:video|audio|wavAudio|quickTime)File|p14:media)\s[^>]*?r:(?:link|embed)="([^"]+)"/gi,
    ),
  ].map(([, id]) => id!);

function resolveMediaRelationship(
  id: string,
  relationships: Relationships,
  media: MediaMap,
): MediaReference | undefined {
  const relationship = relationships.get(id);
  if (!relationship) return undefined;
  const { target, type = "" } = relationship;
  const name = fileNameOfTarget(target);
  // ../media/a.png gives the key a.png. The replacement leaves /ppt/media/a.png as it is, and then
  // the second lookup finds it by the name behind the last slash.
  const key = target.replace("../media/", "") || name;
  const data = media.get(key) ?? media.get(name);
  const type64 = data && /^data:([^;,]+)/.exec(data)?.[1];
  // If the name has no ending, the second half of the data's type stands in for it.
  const ext = fileExtensionOf(name || key || target) ?? type64?.split("/")[1];
  const mime = type64 ?? (ext && mimeTypeForExtension(ext));
  return {
    src: data ?? (name ? `media/${name}` : target),
    ...(ext && { ext }),
    ...(mime && { mime }),
    relType: type,
  };
}

const ROUNDED = ["roundRect", "round1Rect", "round2SameRect", "round2DiagRect", "snipRndRect"];
/**
 * Crops up to this share of a side, 10 of 100000, count as none.
 */
const NOTHING = 0.0001;

export function parsePictureEffects(markup: string, width: number, height: number): PictureEffects {
  const effects: PictureEffects = {};
  // The first tag is enough, as the flips are attributes of the transform itself.
  const transform = elementIn(markup, "a:xfrm")?.match(/^<[^>]*>/)?.[0];
  if (isTrue(attributeOf(transform, "flipH"))) effects.flipH = true;
  if (isTrue(attributeOf(transform, "flipV"))) effects.flipV = true;
  if (isTrue(attributeOf(elementIn(markup, "a:picLocks"), "noChangeAspect"))) effects.fixedRatio = true;
  const amount = wholeNumber(elementIn(markup, "a:alphaModFix"), "amt");
  // An amount of 35000 becomes an opacity of 0.35; share keeps stray values between 0 and 1.
  if (amount !== undefined) effects.opacity = share(amount / 100_000);

  const crop = elementIn(markup, "a:srcRect");
  const cut = (side: string) => (wholeNumber(crop, side) ?? 0) / 100_000;
  const [l, t, r, b] = [cut("l"), cut("t"), cut("r"), cut("b")];
  // The cuts are measured inwards from each side: l of 10000 and b of 25000 give the corners [0.1,
  // 0], [1, 0], [1, 0.75] and [0.1, 0.75].
  if ([l, t, r, b].some((side) => side > NOTHING))
    effects.clip = {
      shape: "rect",
      range: [
        [l, t],
        [1 - r, t],
        [1 - r, 1 - b],
        [l, 1 - b],
      ],
    };
  const area = elementIn(markup, "a:fillRect");
  // Edges that are absent or 0 are untouched, so an empty a:fillRect means cover, and one moved
  // edge is enough for contain.
  if (area)
    effects.objectFit = ["t", "r", "b", "l"].some((side) => wholeNumber(area, side)) ? "contain" : "cover";

  const geometry = elementIn(markup, "a:prstGeom");
  const preset = attributeOf(geometry, "prst") ?? "";
  // Has to follow the crop, which it replaces: there is room for one clip.
  if (preset === "ellipse") effects.clip = { shape: "ellipse", range: [] };
  if (ROUNDED.includes(preset)) {
    const adjusted = /<a:gd\s[^>]*?fmla="val\s+(-?\d+)"/i.exec(geometry!)?.[1];
    // Without an adjustment 16667 holds, about a sixth of the shorter side: 300 × 120 gives
    // 0.16667 × 120, rounded to 20 pixels. A negative value becomes 0 and leaves no radius.
    const radius = Math.round(Math.max(0, Number(adjusted ?? 16_667) / 100_000) * Math.min(width, height));
    if (radius > 0) effects.radius = radius;
  }
  const filters = parseFilters(markup);
  if (Object.keys(filters).length > 0) effects.filters = filters;
  const shadow = parseShadow(markup);
  if (shadow) effects.shadow = shadow;
  return effects;
}

const share = (value: number) => Math.min(1, Math.max(0, value));

function parseFilters(markup: string): Partial<Record<ImageFilter, number>> {
  const filters: Partial<Record<ImageFilter, number>> = {};
  const value = (name: string, attribute: string) => wholeNumber(elementIn(markup, name), attribute);
  // The amounts are offsets from the normal look: 20000 becomes 1.2, -30000 becomes 0.7, and 0
  // stays 1.
  const factor = (amount: number) => roundTo(1 + amount / 100_000, 2);
  if (hasElement(markup, "a:grayscl")) filters.grayscale = 1;
  if (hasElement(markup, "a:inv")) filters.invert = 1;
  const blur = roundTo(emuToPx(value("a:blur", "rad") ?? 0), 2);
  if (blur > 0) filters.blur = blur;
  const [bright, contrast] = [value("a:lum", "bright"), value("a:lum", "contrast")];
  if (bright !== undefined) filters.brightness = factor(bright);
  if (contrast !== undefined) filters.contrast = factor(contrast);
  const [hue, saturation] = [value("a:hsl", "hue"), value("a:hsl", "sat")];
  // Counted in 60000ths of a degree, so 7200000 becomes 120.
  if (hue !== undefined) filters.hueRotate = Math.round(hue / 60_000);
  if (saturation !== undefined) filters.saturate = factor(saturation);
  // The two colours aren't read; a sepia tone stands in for them. A saturation that was found
  // above is kept.
  if (hasElement(markup, "a:duotone")) {
    filters.sepia ??= 0.8;
    filters.saturate ??= 1.5;
  }
  // Comes last because it overrides a contrast read above: black and white is approached by grey
  // with doubled contrast.
  if (hasElement(markup, "a:biLevel")) Object.assign(filters, { contrast: 2, grayscale: 1 });
  return filters;
}

function parseShadow(markup: string): SlideShadow | undefined {
  const shadow = elementIn(markup, "a:outerShdw");
  if (!shadow) return undefined;
  // The first tag alone, so that attributes of the colour inside aren't taken for those of the
  // shadow.
  const tag = /^<[^>]*>/.exec(shadow)![0];
  const pixels = (name: string) => emuToPx(wholeNumber(tag, name) ?? 0);
  // The angle runs clockwise from the right, in 60000ths of a degree. 5400000 is 90 degrees or
  // π/2, so the whole distance goes into v, downwards, and h is 0.
  const direction = ((wholeNumber(tag, "dir") ?? 0) / 60_000 / 180) * Math.PI;
  const alpha = share((wholeNumber(elementIn(shadow, "a:alpha"), "val") ?? 100_000) / 100_000);
  // A colour given by its theme name has no digits here and ends up as black, while its alpha is
  // still kept as opacity.
  const digits = attributeOf(elementIn(shadow, "a:srgbClr"), "val");
  return {
    h: roundTo(pixels("dist") * Math.cos(direction), 2),
    v: roundTo(pixels("dist") * Math.sin(direction), 2),
    blur: roundTo(Math.max(0, pixels("blurRad")), 2),
    color: digits ? colorWithOpacity(`#${digits}`, alpha) : "#000000",
    ...(alpha < 1 && { opacity: alpha }),
  };
}
