/*
 * Turns a picture node of a slide into the fields of an image, a film or a sound. The frame is
 * first trimmed to the part that the picture fills; then the picture is looked up, and after it a
 * film or sound, which takes precedence. Only an image goes on to get a clip from its crop and
 * geometry, and that step needs the trimmed frame, not the given one. Lookups go through the
 * relationships of the current part and may warn on the way.
 */
import { decodeMediaAltText } from "#protocol/slides/altText.ts";
import { getPresetShapePath } from "#protocol/slides/shapes/shapes.ts";
import { emuToPx, roundTo } from "#protocol/slides/units.ts";
import { readOutline, readShadow } from "./fills.ts";
import { boxFields, type Frame, pointOnPage } from "./frames.ts";
import { drawnOutline } from "./drawnShapes.ts";
import { namedShape } from "./namedShapes.ts";
import type { Fields } from "./shapes.ts";
import { mediumAt, type Surroundings } from "./surroundings.ts";
import { child, numberOf, textOf, within, type XmlNode } from "./xml.ts";

/** A picture, a film or a sound; undefined when it can't be shown. */
export async function readPicture(
  picture: XmlNode,
  given: Frame,
  around: Surroundings,
): Promise<Fields | undefined> {
  const crop = cropOf(picture);
  // Everything below uses this trimmed frame, since the clip in frameFields can't show more than
  // the picture has.
  const frame = filledPart(given, crop);
  const about = child(picture, "nvPicPr");
  const altText = textOf(child(about, "cNvPr"), "descr");
  const properties = child(picture, "spPr");
  const blip = child(picture, "blipFill/blip");
  const shown = await pictureIn(blip, around);
  const looks = {
    ...boxFields(frame),
    ...opacityOf(blip),
    ...field("shadow", readShadow(properties, around)),
  };

  // Looked up before a missing picture ends the method: a film without a readable picture still
  // arrives, just without a poster. For a sound the picture is dropped.
  const film = await mediumOf(child(about, "nvPr"), around);
  if (film)
    return {
      type: film.kind,
      ...looks,
      src: film.src,
      ext: film.ending,
      ...(film.kind === "video" && field("poster", shown)),
      ...decodeMediaAltText(altText),
    };
  if (!shown) return undefined;
  return {
    type: "image",
    ...looks,
    src: shown,
    ...(altText && { altText }),
    ...frameFields(picture, frame, crop),
    ...field("outline", readOutline(child(properties, "ln"), child(picture, "style/lnRef"), around)),
    ...field("filters", filtersOf(blip)),
  };
}

/**
 * Leaves the key out altogether for undefined, so that spreading the result never writes an empty
 * field. Null, 0 and false are kept.
 */
const field = (name: string, value: unknown): Fields => (value === undefined ? {} : { [name]: value });

interface Crop {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

const WHOLE: Crop = { left: 0, top: 0, right: 1, bottom: 1 };

/** What shows of a picture, as shares; beyond 0 and 1 where its frame is larger than the picture in it. */
function cropOf(picture: XmlNode): Crop {
  const crop = child(picture, "blipFill/srcRect");
  // Shares are counted in 100,000ths: l="25000" gives left 0.25, and r="-10000" gives right 1.1,
  // which is beyond the picture. A missing side counts as 0.
  const share = (name: string) => (numberOf(crop, name) ?? 0) / 100_000;
  const shown = { left: share("l"), top: share("t"), right: 1 - share("r"), bottom: 1 - share("b") };
  // Cuts that meet or cross leave nothing to show, as l="60000" with r="50000" does (0.6 to 0.5),
  // so the whole picture is taken. It also keeps filledPart from dividing by zero.
  return shown.right > shown.left && shown.bottom > shown.top ? shown : WHOLE;
}

/** A frame without the empty edges around its picture. */
function filledPart(frame: Frame, crop: Crop): Frame {
  const along = (from: number, to: number, size: number) => {
    // Turns a share of the picture into a distance along the frame. A crop from -0.25 to 1.25 on a
    // width of 300 puts the picture's edges at 50 and 250, so 200 remain. A crop within 0 and 1
    // gives 0 and the full size, which changes nothing.
    const at = (share: number) => ((share - from) / (to - from)) * size;
    return { start: at(Math.max(0, from)), end: at(Math.min(1, to)) };
  };
  const across = along(crop.left, crop.right, frame.width);
  const down = along(crop.top, crop.bottom, frame.height);
  const [width, height] = [across.end - across.start, down.end - down.start];
  // A crop that lies wholly beside the picture, such as 1.2 to 1.5, gives a negative size; the
  // frame then stays as it was.
  if (width <= 0 || height <= 0) return frame;
  // The new middle is placed on the page by pointOnPage, and x and y are set back from it by half
  // the new size. The frame's other fields are carried over as they are.
  const [x, y] = pointOnPage(frame, { x: across.start + width / 2, y: down.start + height / 2 });
  return { ...frame, x: x - width / 2, y: y - height / 2, width, height };
}

/** The fields that say what shows of a picture, and in what shape. */
function frameFields(picture: XmlNode, { width, height }: Frame, crop: Crop): Fields {
  // also a whole one fills its frame, even where that is wider than the picture was
  const [left, top] = [Math.max(0, crop.left), Math.max(0, crop.top)];
  const [right, bottom] = [Math.min(1, crop.right), Math.min(1, crop.bottom)];
  // Comparing with exactly 1 works because the shares were limited just before: a crop from -0.1
  // to 1.1 counts as whole, its empty edges being gone from the frame already.
  const isWhole = right - left === 1 && bottom - top === 1;
  const range = [
    [left, top],
    [right, top],
    [right, bottom],
    [left, bottom],
  ];
  const own = child(picture, "spPr/custGeom") ?? child(picture, "spPr/prstGeom");
  const name = textOf(own, "prst");
  if (name === "ellipse") return { clip: { shape: "ellipse", range } };
  const shape = own && (own.name === "custGeom" ? undefined : namedShape(own, width, height));
  const isRound = shape && "pathFormula" in shape && shape.pathFormula === "roundRect";
  // The largest keypoint is a share of the shorter side: 0.1 on 200 by 100 gives a radius of 10.
  // Without keypoints Math.max gives -Infinity, which the test for a radius above 0 below leaves
  // out.
  const radius = isRound ? Math.max(...(shape.keypoints ?? [])) * Math.min(width, height) : 0;
  const corners = isWhole && own && name !== "rect" ? cornersOf(own, shape, width, height) : undefined;
  return {
    clip: corners ? { range: corners } : { shape: "rect", range },
    ...(radius > 0 && { radius: roundTo(radius) }),
  };
}

/** A picture may be cut along any straight lines, when it isn't cropped as well. */
function cornersOf(
  geometry: XmlNode,
  shape: ReturnType<typeof namedShape>,
  width: number,
  height: number,
): number[][] | undefined {
  const path =
    geometry.name === "custGeom"
      ? drawnOutline(geometry, width, height)
      : shape && "path" in shape
        ? shape.path
        : getPresetShapePath(shape?.pathFormula, undefined, width, height, shape?.keypoints);
  // Corners can describe just one closed run of straight lines, so a path with C or Q curves, or
  // with more than one M, is given up and the picture keeps its rectangular clip.
  if (!path || /[CQ]/.test(path) || (path.match(/M/g)?.length ?? 0) !== 1) return undefined;
  // Each pair of numbers becomes a corner in shares of the size: on 200 by 100, "100 100" becomes
  // [0.5, 1].
  const points = [...path.matchAll(/(-?[\d.]+) (-?[\d.]+)/g)].map(([, x, y]) => [
    roundTo(Number(x) / width, 4),
    roundTo(Number(y) / height, 4),
  ]);
  return points.length > 2 ? points : undefined;
}

const SVG_BLIP = "svgBlip";

/** Office programs keep a drawing beside a picture of it: the picture looks the same everywhere. */
async function pictureIn(blip: XmlNode | undefined, around: Surroundings): Promise<string | undefined> {
  const drawing = within(blip, SVG_BLIP)[0];
  const ids = [textOf(blip, "r:embed"), textOf(drawing, "r:embed")].filter(Boolean);
  // The blip's own picture is tried first and the drawing only if that one can't be had or isn't
  // an image.
  for (const id of ids) {
    const found = await mediumAt(id, around);
    if (found?.kind === "image") return found.src;
  }
  // Warns just for a picture that is solely linked; with an embedded one the link doesn't matter.
  if (ids.length === 0 && textOf(blip, "r:link")) around.warn("linkedFiles");
  return undefined;
}

const MEDIA = ["videoFile", "audioFile", "wavAudioFile", "quickTimeFile"];

async function mediumOf(about: XmlNode | undefined, around: Surroundings) {
  const named = about?.children.find(({ name }) => MEDIA.includes(name));
  const [embedded] = within(about, "media");
  if (!named && !embedded) return undefined;
  // the newer reference leads into the file, the older one may lead anywhere
  const ids = [textOf(embedded, "r:embed"), textOf(named, "r:embed"), textOf(named, "r:link")];
  const inside = ids.find((id) => id && around.part.relationships.get(id)?.isExternal === false);
  // Without an id inside the file the first one there is still goes to mediumAt, which warns about
  // it and returns undefined.
  const medium = await mediumAt(inside ?? ids.find(Boolean), around, "media");
  if (!medium || medium.kind === "image") return undefined;
  // The name of the node decides over the kind of the file, so that a sound in a container for
  // films stays a sound. Lowercasing lets "wavAudioFile" match as well as "audioFile".
  const isSound = named?.name.toLowerCase().includes("audio");
  return isSound ? { ...medium, kind: "audio" as const } : medium;
}

function opacityOf(blip: XmlNode | undefined): Fields {
  const amount = numberOf(child(blip, "alphaModFix"), "amt");
  // An amount of 40000 becomes 0.4; anything outside 0 to 1 is brought back to the nearer end.
  return amount === undefined ? {} : { opacity: Math.min(1, Math.max(0, amount / 100_000)) };
}

function filtersOf(blip: XmlNode | undefined): Record<string, number> | undefined {
  const filters: Record<string, number> = {};
  // Effects are taken in their order in the file, and a later one replaces a value under the same
  // key: lum with a contrast after biLevel overrides its 2.
  for (const effect of blip?.children ?? []) {
    const value = (name: string) => numberOf(effect, name);
    if (effect.name === "grayscl") filters["grayscale"] = 1;
    if (effect.name === "biLevel") Object.assign(filters, { grayscale: 1, contrast: 2 });
    if (effect.name === "duotone") Object.assign(filters, { sepia: 0.8, saturate: 1.5 });
    if (effect.name === "blur") filters["blur"] = roundTo(emuToPx(value("rad") ?? 0), 2);
    if (effect.name === "lum") {
      const [bright, contrast] = [value("bright"), value("contrast")];
      // Changes are counted from 1, which means unchanged: bright="20000" gives 1.2. A change of 0
      // writes no filter.
      if (bright) filters["brightness"] = roundTo(1 + bright / 100_000, 2);
      if (contrast) filters["contrast"] = roundTo(1 + contrast / 100_000, 2);
    }
  }
  return Object.keys(filters).length > 0 ? filters : undefined;
}
