/*
 * Turns settings in inches, points, degrees and percent into the DrawingML elements of a shape.
 * shapeProperties joins place, outline, fill, line and shadow, and the single builders also serve
 * pictures, tables and backgrounds. A transparency of the whole object travels beside a colour's
 * own down to colorElement, where the two are multiplied. Nothing is kept between calls, so their
 * order doesn't matter.
 */
import { xml, type XmlElement } from "../xml.ts";
import type { Fill, Geometry, GeometryPoint, Ink, Line, Place, Shadow, ShapeSettings } from "./settings.ts";

const EMU_PER_INCH = 914_400;
const EMU_PER_POINT = 12_700;
const WHOLE = 100_000;
const TURN = 360;

export const emuOf = (inches: number): number => Math.round(inches * EMU_PER_INCH);
export const emuOfPoints = (points: number): number => Math.round(points * EMU_PER_POINT);
/** A share from 0 to 1 as the file writes it. */
export const partsOf = (share: number): number => Math.round(share * WHOLE);
/**
 * Counts 60,000ths of a degree, so 90 becomes 5,400,000. turnOf takes the remainder once more
 * after this rounding, since 359.999999 would otherwise come out as a full 21,600,000 and not as
 * 0.
 */
const angleOf = (degrees: number): number => Math.round(degrees * 60_000);
/** An angle within one turn. */
const turnOf = (degrees: number) => angleOf(((degrees % TURN) + TURN) % TURN) % angleOf(TURN);

export function transform(
  name: "a:xfrm" | "p:xfrm",
  { x, y, w, h, rotate, flipH, flipV }: Place,
): XmlElement {
  // Sizes below 0 are written as 0, since an extent can't be negative. A turn of -90 is written as
  // 270 degrees, 16,200,000, and a full turn gives undefined, like no turn.
  return xml(
    name,
    { rot: (rotate && turnOf(rotate)) || undefined, flipH: flipH && 1, flipV: flipV && 1 },
    xml("a:off", { x: emuOf(x), y: emuOf(y) }),
    xml("a:ext", { cx: emuOf(Math.max(0, w)), cy: emuOf(Math.max(0, h)) }),
  );
}

/** How much is seen of something that lets this much through, within something that does, too. */
const alphaOf = (...transparencies: (number | undefined)[]) =>
  transparencies.reduce<number>((alpha, each = 0) => alpha * (1 - Math.min(100, Math.max(0, each)) / 100), 1);

export function colorElement(ink: Ink, ...transparencies: (number | undefined)[]): XmlElement {
  // Percentages multiply and don't add up: 50 for the colour and 20 for the object leave 0.5 × 0.8
  // = 0.4, written as 40000. Missing ones count as 0, and an opaque colour gets no alpha.
  const alpha = alphaOf(...transparencies);
  const shown = alpha < 1 && xml("a:alpha", { val: partsOf(alpha) });
  return typeof ink === "string"
    ? xml("a:srgbClr", { val: ink }, shown)
    : xml("a:schemeClr", { val: ink.scheme }, shown);
}

export const solidFill = ({ color, transparency }: Fill, ofObject?: number): XmlElement =>
  xml("a:solidFill", {}, colorElement(color, transparency, ofObject));

/**
 * Without a line, or with one of no width, the element still appears and says noFill, so that no
 * inherited line shows. The children keep the schema's order: fill, dash, join, head, tail.
 */
export const lineElement = (name: string, line: Line | undefined, ofObject?: number): XmlElement =>
  line && line.width > 0
    ? xml(
        name,
        { w: emuOfPoints(line.width), cap: line.cap },
        solidFill(line, ofObject),
        line.dash && line.dash !== "solid" && xml("a:prstDash", { val: line.dash }),
        line.join && (line.join === "miter" ? xml("a:miter", { lim: 800_000 }) : xml(`a:${line.join}`)),
        line.begin && xml("a:headEnd", { type: line.begin }),
        line.end && xml("a:tailEnd", { type: line.end }),
      )
    : xml(name, {}, xml("a:noFill"));

/**
 * Opacity becomes a transparency in percent for colorElement: 0.35 turns into 65, and in an object
 * that is 50 transparent the shadow keeps 0.35 × 0.5, written as 17500.
 */
export const shadowEffect = (shadow: Shadow | undefined, ofObject?: number): XmlElement | undefined =>
  shadow &&
  xml(
    "a:effectLst",
    {},
    xml(
      "a:outerShdw",
      {
        blurRad: emuOfPoints(shadow.blur),
        dist: emuOfPoints(shadow.distance),
        dir: turnOf(shadow.direction),
        algn: "ctr",
        rotWithShape: 0,
      },
      colorElement(shadow.color, (1 - shadow.opacity) * 100, ofObject),
    ),
  );

export function geometryElement(geometry: Geometry, { w, h }: Pick<Place, "w" | "h">): XmlElement {
  if ("preset" in geometry) {
    const guides = Object.entries(geometry.adjustments ?? {}).map(([name, value]) =>
      xml("a:gd", { name, fmla: `val ${value}` }),
    );
    return xml("a:prstGeom", { prst: geometry.preset }, xml("a:avLst", {}, guides));
  }
  // The path has a grid of its own, as large as the box in EMU, so that points map one to one. The
  // minimum of 1 keeps a level or upright line, whose box has no height or width, from a grid of
  // size 0.
  const size = { w: Math.max(1, emuOf(w)), h: Math.max(1, emuOf(h)) };
  return xml(
    "a:custGeom",
    {},
    ...["a:avLst", "a:gdLst", "a:ahLst"].map((name) => xml(name)),
    SITES,
    // words have all of the box, as on the page
    xml("a:rect", { l: "0", t: "0", r: "r", b: "b" }),
    xml("a:pathLst", {}, xml("a:path", size, geometry.points.map(pathStep))),
  );
}

/** Where lines may hold on: in the middle of its box's sides, in the order that rectangles have. */
const SITES = xml(
  "a:cxnLst",
  {},
  [
    ["3cd4", "hc", "t"],
    ["cd2", "l", "vc"],
    ["cd4", "hc", "b"],
    ["0", "r", "vc"],
  ].map(([ang, x, y]) => xml("a:cxn", { ang }, xml("a:pos", { x, y }))),
);

const pointElement = (x: number, y: number) => xml("a:pt", { x: emuOf(x), y: emuOf(y) });

function pathStep(point: GeometryPoint): XmlElement {
  switch (point.type) {
    case "close":
      return xml("a:close");
    case "move":
      return xml("a:moveTo", {}, pointElement(point.x, point.y));
    case "line":
      return xml("a:lnTo", {}, pointElement(point.x, point.y));
    case "quadratic":
      return xml("a:quadBezTo", {}, pointElement(point.x1, point.y1), pointElement(point.x, point.y));
    case "cubic":
      return xml(
        "a:cubicBezTo",
        {},
        pointElement(point.x1, point.y1),
        pointElement(point.x2, point.y2),
        pointElement(point.x, point.y),
      );
  }
}

export const shapeProperties = (settings: ShapeSettings): XmlElement =>
  xml(
    "p:spPr",
    {},
    transform("a:xfrm", settings),
    geometryElement(settings.geometry ?? { preset: "rect" }, settings),
    settings.fill ? solidFill(settings.fill, settings.transparency) : xml("a:noFill"),
    lineElement("a:ln", settings.line, settings.transparency),
    shadowEffect(settings.shadow, settings.transparency),
  );

/**
 * A picture over all of a box, beyond which it may reach. Both are numbers of width for height. Said so and not as a cut
 * of the picture, since some programs would stretch that.
 */
export function stretched(picture: number | undefined, box: number): XmlElement {
  // A picture twice as wide as high in a square box gives (2 - 1) / 2 = 0.5 across, written as
  // -50000, so it reaches half a box beyond the left and right sides. Down comes to 0 and is left
  // undefined.
  const beyond = (share: number) => partsOf(-Math.max(0, (share - 1) / 2)) || undefined;
  const [across, down] = picture ? [beyond(picture / box), beyond(box / picture)] : [];
  return xml("a:stretch", {}, xml("a:fillRect", { l: across, t: down, r: across, b: down }));
}
