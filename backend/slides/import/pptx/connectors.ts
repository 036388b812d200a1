/*
 * Turns the connectors of an office file into line elements of a deck, and tells which other
 * shapes count as lines. The route is worked out first within the shape's own box, in pixels from
 * its upper left corner, from a drawn path or else from the name of a preset, as a list of pieces.
 * After that each point goes through the frame, which mirrors and turns it onto the page. Colour,
 * width and shadow are the same for every piece, while markers and joined shapes belong to the
 * outer ends.
 */
import type { LineMarker } from "#protocol/slides/model.ts";
import { drawnOutline } from "./drawnShapes.ts";
import { readOutline, readShadow } from "./fills.ts";
import { type Frame, pointOnPage } from "./frames.ts";
import { type Fields, strokeFields } from "./shapes.ts";
import type { Surroundings } from "./surroundings.ts";
import { child, children, textOf, within, type XmlNode } from "./xml.ts";

type Point = [x: number, y: number];

/**
 * Lines, also those between shapes. A line of ours has one right angle, so that one with more of them becomes several, which
 * end in each other.
 */
export function readConnector(line: XmlNode, frame: Frame, around: Surroundings): Fields[] {
  const stroke = child(line, "spPr/ln");
  const outline = readOutline(stroke, child(line, "style/lnRef"), around);
  // Without an outline nothing of the line would be seen, so no element is made, whatever its
  // route.
  if (!outline) return [];
  // x and y stay 0 because the points of each piece are already places on the page.
  const looks = { type: "line", x: 0, y: 0, ...strokeFields(outline), ...shadowOf(line, around) };
  const [first, last] = [markerOf(stroke, "headEnd"), markerOf(stroke, "tailEnd")];
  const drawn = drawnRoute(child(line, "spPr/custGeom"), frame);
  // A drawn route is a single piece. A preset may give several, in order from start to end, which
  // the choice of the first and last one below relies on.
  const pieces = drawn ? [drawn] : routeOf(child(line, "spPr/prstGeom"), frame);
  const ends = child(line, "nvCxnSpPr/cNvCxnSpPr");
  const end = (name: string) => textOf(child(ends, name), "id");
  return pieces.map((piece, at) => {
    // A lone piece is both first and last and gets both markers and both shapes. Of three pieces
    // the middle one gets neither, so that no arrowhead appears at a joint.
    const [isFirst, isLast] = [at === 0, at === pieces.length - 1];
    const place = (point: Point) => pointOnPage(frame, { x: point[0], y: point[1] });
    return {
      ...looks,
      start: place(piece.start),
      end: place(piece.end),
      ...(piece.broken && { broken: place(piece.broken) }),
      ...(piece.broken2 && { broken2: place(piece.broken2) }),
      ...(piece.curve && { curve: place(piece.curve) }),
      ...(piece.cubic && { cubic: piece.cubic.map(place) }),
      points: [isFirst ? first.kind : "", isLast ? last.kind : ""],
      pointSizes: [isFirst ? first.size : {}, isLast ? last.size : {}],
      // by their numbers in the file, until all shapes are read
      ...(isFirst && { fromShape: end("stCxn") }),
      ...(isLast && { toShape: end("endCxn") }),
    };
  });
}

const shadowOf = (line: XmlNode, around: Surroundings): Fields => {
  const shadow = readShadow(child(line, "spPr"), around);
  return shadow ? { shadow } : {};
};

const MARKERS: Readonly<Record<string, LineMarker>> = {
  triangle: "triangle",
  stealth: "stealth",
  diamond: "diamond",
  oval: "dot",
  arrow: "arrow",
};

/**
 * An end without a type, or with one that the table lacks, gets "" as its kind. Sizes are passed
 * on only as far as the file says them.
 */
function markerOf(stroke: XmlNode | undefined, name: string) {
  const end = child(stroke, name);
  const [w, len] = [textOf(end, "w"), textOf(end, "len")];
  return { kind: MARKERS[textOf(end, "type") ?? ""] ?? "", size: { ...(w && { w }), ...(len && { len }) } };
}

interface Piece {
  start: Point;
  end: Point;
  broken?: Point;
  broken2?: Point;
  curve?: Point;
  cubic?: [Point, Point];
}

type BentPiece = Piece & { broken: Point };

/** The way of a connector from the upper left corner to the lower right one; the frame turns and mirrors it. */
function routeOf(geometry: XmlNode | undefined, { width: w, height: h }: Frame): Piece[] {
  const name = textOf(geometry, "prst") ?? "line";
  // Adjustments are taken by their position in the list, not by name, in 100,000ths of a side:
  // "val 25000" on a width of 200 puts the bend at x = 50. Values below 0 or above 100,000 are
  // kept, so that a way may leave its box. Any formula other than a plain val counts as the
  // standard, the middle.
  const adjust = (at: number, standard = 50_000) => {
    const guide = children(child(geometry, "avLst"), "gd")[at];
    const value = /^val\s+(-?\d+)$/.exec(textOf(guide, "fmla") ?? "")?.[1];
    return (value === undefined ? standard : Number(value)) / 100_000;
  };
  const [start, end]: [Point, Point] = [
    [0, 0],
    [w, h],
  ];
  // A name such as straightConnector1 doesn't match and becomes one straight piece. A match means
  // that bends is 2 to 5, on which the lookup in corners rests.
  const [, kind, bends] = /^(bent|curved)Connector([2-5])$/.exec(name) ?? [];
  if (!kind) return [name === "lineInv" ? { start: [0, h], end: [w, 0] } : { start, end }];
  const [x, y, other] = [w * adjust(0), h * adjust(1), w * adjust(2)];
  // Both control points stand on the same upright, which gives an S in one cubic. The other curved
  // presets are cut into pieces with one corner each and rounded afterwards.
  if (kind === "curved" && bends === "3") {
    const cubic: Piece["cubic"] = [
      [x, 0],
      [x, h],
    ];
    return [{ start, cubic, end }];
  }
  const corners: Readonly<Record<string, Point[]>> = {
    2: [[w, 0]],
    3: [
      [x, 0],
      [x, h],
    ],
    4: [
      [x, 0],
      [x, y],
      [w, y],
    ],
    5: [
      [x, 0],
      [x, y],
      [other, y],
      [other, h],
    ],
  };
  const pieces = piecesAlong([start, ...corners[bends!]!, end]);
  return kind === "curved" ? pieces.map(rounded) : pieces;
}

const middle = (one: Point, other: Point): Point => [(one[0] + other[0]) / 2, (one[1] + other[1]) / 2];

/**
 * The control points lie halfway along both legs of the corner. A corner at (100, 0) between (0,
 * 0) and (100, 80) gives (50, 0) and (100, 40). The curve so leaves and arrives along the legs,
 * and neighbouring pieces meet without a kink.
 */
const rounded = ({ start, broken, end }: BentPiece): Piece => ({
  start,
  cubic: [middle(start, broken), middle(broken, end)],
  end,
});

/** The pieces of a way, cut in the middle between two bends. */
function piecesAlong(points: readonly Point[]): BentPiece[] {
  // Each bend gets a piece, so a way needs at least one. Bends at (100, 0) and (100, 80) between
  // (0, 0) and (200, 80) give two pieces that meet at (100, 40).
  const bends = points.slice(1, -1);
  return bends.map((broken, at) => ({
    start: at === 0 ? points[0]! : middle(bends[at - 1]!, broken),
    broken,
    end: at === bends.length - 1 ? points.at(-1)! : middle(broken, bends[at + 1]!),
  }));
}

/** A single curve or a few straight pieces that nobody has closed: as decks have them, and as they leave one. */
function drawnRoute(geometry: XmlNode | undefined, { width, height }: Frame): Piece | undefined {
  const outline = geometry && drawnOutline(geometry, width, height);
  // Takes a path with one M, at its beginning, and no Z, so that outlines of several parts and
  // closed ones are turned down.
  const [, steps] = /^M ([^MZ]+)$/.exec(outline ?? "") ?? [];
  if (!steps) return undefined;
  const numbers = (steps.match(/-?[\d.]+(?:e-?\d+)?/g) ?? []).map(Number);
  const points = numbers.flatMap((x, at): Point[] => (at % 2 === 0 ? [[x, numbers[at + 1] ?? 0]] : []));
  const [start, first, second, third] = points;
  const end = points.at(-1);
  if (!start || !first || !end) return undefined;
  switch (steps.replace(/[^CLQ]/g, "")) {
    case "Q":
      return { start, curve: first, end };
    case "C":
      return second && { start, cubic: [first, second], end };
    case "LL":
      return { start, broken: first, end };
    case "LLL":
      // The second bend gets lost here, so it must lie where it follows from the other points:
      // halfway across between start and end, and halfway down between the first bend and the end,
      // to less than a pixel. With (0, 0), a first bend at (50, 20) and an end at (200, 100), that
      // is (100, 60).
      return third && second && isSecondBend(second, { start, first, end })
        ? { start, broken2: first, end }
        : undefined;
    default:
      return undefined;
  }
}

/** Lines of ours with two bends store the first one alone. Any other line of three pieces stays an outline. */
const isSecondBend = ([x, y]: Point, { start, first, end }: Record<"start" | "first" | "end", Point>) =>
  Math.abs(x - (start[0] + end[0]) / 2) < 1 && Math.abs(y - (first[1] + end[1]) / 2) < 1;

const LINES = /^(?:line|lineInv|(?:straight|bent|curved)Connector\d)$/;

/** Whether a shape is only a line, under whatever name. */
export function isLine(shape: XmlNode, frame: Frame): boolean {
  if (shape.name === "cxnSp") return true;
  const properties = child(shape, "spPr");
  if (LINES.test(textOf(child(properties, "prstGeom"), "prst") ?? "")) return true;
  // Only an explicit noFill counts, as a shape that says nothing about its fill may still get one
  // from its style.
  const isEmpty =
    child(properties, "noFill") !== undefined && within(child(shape, "txBody"), "t").length === 0;
  return isEmpty && drawnRoute(child(properties, "custGeom"), frame) !== undefined;
}

/**
 * Looks one level below the children, as the element around cNvPr has different names for
 * different kinds of shapes.
 */
export const numberInFile = (shape: XmlNode): string | undefined =>
  shape.children.flatMap((each) => textOf(child(each, "cNvPr"), "id") ?? [])[0];
