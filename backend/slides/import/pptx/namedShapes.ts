/*
 * Turns a preset geometry from an office file into either an adjustable formula with its keypoints
 * or a fixed SVG path. The preset's name is looked up among the formulas first and then in a table
 * of outline functions, which receive the box's width, height, a reader for adjustments and the
 * shorter side. The outline functions compute points in pixels of the box, with y growing
 * downwards and angles growing clockwise from the right, and leave curves to `arcFrom`. Most
 * lengths scale with the shorter side, so that corners and tips keep their proportions when a box
 * is stretched.
 */
import { keypointsOfShape } from "#protocol/slides/shapes/adjustments.ts";
import { presetShapeFormulas } from "#protocol/slides/shapes/formulas.ts";
import { presetFromOoxmlShape } from "#protocol/slides/shapes/names.ts";
import { arcFrom, at } from "./arcs.ts";
import { ARROW_OUTLINES } from "./arrowOutlines.ts";
import { type Adjust, degreesOf, ellipse, type Outline, type Point, polygon, shares } from "./outlines.ts";
import { SIGN_OUTLINES } from "./signOutlines.ts";
import { children, child, textOf, type XmlNode } from "./xml.ts";

/** How a shape that office programs know by name is drawn in a deck. */
export type NamedShape = { pathFormula: string; keypoints?: number[] } | { path: string };

/**
 * Draws a shape by its name. With a formula of ours, people can go on adjusting it; what that can't draw keeps the
 * outline that it has now. Undefined for names that we can't draw.
 */
export function namedShape(
  geometry: XmlNode | undefined,
  width: number,
  height: number,
): NamedShape | undefined {
  // A geometry that names no preset is drawn as a rectangle.
  const name = textOf(geometry, "prst") ?? "rect";
  const adjust = adjustmentsOf(geometry);
  const like = SAME.get(name) ?? name;
  const preset = presetFromOoxmlShape(like);
  // The shape's own name goes before its alias, so an outline of its own wins over the
  // look-alike's.
  const outline = OUTLINES.get(name) ?? OUTLINES.get(like);
  const keypoints = keypointsOfShape(like, adjust);
  // The formula is given up just when the keypoints fall outside its range and an outline can take
  // over. Without an outline, the formula is used even with keypoints beyond its range; without
  // either, the result is undefined.
  if (preset && (!keypoints || isWithin(preset.pathFormula, keypoints) || !outline))
    return { ...preset, ...(keypoints && { keypoints }) };
  return outline && { path: outline(width, height, adjust, Math.min(width, height)) };
}

/**
 * Returns a reader for one geometry's adjustments. It gives shares of one: `val 25000` becomes
 * 0.25, and the caller's `standard` is in the file's measure too, so it goes through the same
 * division.
 */
export const adjustmentsOf =
  (geometry: XmlNode | undefined): Adjust =>
  (guide, standard) => {
    const said = children(child(geometry, "avLst"), "gd").find((each) => textOf(each, "name") === guide);
    // Only a plain `val` with a whole number counts. A missing guide or another kind of formula
    // becomes NaN here and falls back to `standard`, while `val 0` stays a real zero.
    const value = Number(/^val\s+(-?\d+)$/.exec(textOf(said, "fmla")?.trim() ?? "")?.[1] ?? NaN);
    return (Number.isFinite(value) ? value : standard) / 100_000;
  };

/**
 * Tells whether each keypoint lies in the range that the formula allows, ends included. A keypoint
 * without a range of its own must lie from 0 to 1. The formula must have an entry in
 * `presetShapeFormulas`, or reading its range throws.
 */
const isWithin = (formula: string, keypoints: readonly number[]) => {
  const { range = [] } = presetShapeFormulas[formula]!;
  return keypoints.every((value, at) => {
    const [min, max] = range[at] ?? [0, 1];
    return value >= min && value <= max;
  });
};

/** What looks the same under another name. */
const SAME: ReadonlyMap<string, string> = new Map(
  Object.entries({
    flowChartProcess: "rect",
    flowChartPredefinedProcess: "rect",
    flowChartInternalStorage: "rect",
    flowChartDecision: "diamond",
    flowChartSort: "diamond",
    flowChartConnector: "ellipse",
    flowChartOr: "ellipse",
    flowChartSummingJunction: "ellipse",
    flowChartExtract: "triangle",
    flowChartAlternateProcess: "roundRect",
    cloudCallout: "cloud",
    flowChartMultidocument: "flowChartDocument",
    flowChartOfflineStorage: "flowChartMerge",
    flowChartMagneticTape: "ellipse",
    nonIsoscelesTrapezoid: "trapezoid",
    rtTriangle: "rtTriangle",
  }),
);

// ---- Outlines

const open = (...points: Point[]) => `M ${points.map((point) => at(...point)).join(" L ")}`;

/** Draws a star whose inner corners lie this far from the middle, as a share of half its size. */
const star =
  (corners: number, standard: number): Outline =>
  (w, h, adjust) => {
    // The adjustment is a share of the whole size, and doubling it gives a share of the radius:
    // 37,500 is 0.375, so the inner corners lie at 0.75 of the radius. The cap at 1 keeps them
    // from passing the outer ones.
    const inner = Math.min(1, adjust("adj", standard) * 2);
    return polygon(
      ...Array.from({ length: 2 * corners }, (_, step): Point => {
        // Even steps are tips and odd steps inner corners. Step 0 points straight up and the rest
        // follow clockwise; in a box of 100 by 100, the first tip is at 50, 0.
        const [turn, radius] = [(Math.PI * step) / corners, step % 2 === 1 ? inner : 1];
        return [(w / 2) * (1 + radius * Math.sin(turn)), (h / 2) * (1 - radius * Math.cos(turn))];
      }),
    );
  };

/**
 * Spreads corners evenly over the ellipse that fills the box, clockwise from the top.
 */
const evenCorners =
  (corners: number): Outline =>
  (w, h) =>
    polygon(
      ...Array.from({ length: corners }, (_, step): Point => {
        // An odd count starts with a corner at the top. An even count is turned by half a step to
        // get a flat top: ten corners begin at 18° and end at 342°.
        const turn = (2 * Math.PI * (step + (corners % 2 === 0 ? 0.5 : 0))) / corners;
        return [(w / 2) * (1 + Math.sin(turn)), (h / 2) * (1 - Math.cos(turn))];
      }),
    );

/**
 * Draws the arrow once, along its length and across its breadth, and then maps those points to the
 * direction asked for.
 */
function arrowTo(direction: "right" | "left" | "up" | "down"): Outline {
  return (w, h, adjust, m) => {
    const isLevel = direction === "right" || direction === "left";
    const [length, breadth] = isLevel ? [w, h] : [h, w];
    // The head's length follows the shorter side. In a box of 200 by 100 with the standard values,
    // a right arrow has its neck at 200 - 0.5 * 100 = 150. A head longer than the arrow stops at
    // 0, which leaves no shaft.
    const neck = Math.max(0, length - adjust("adj2", 50_000) * m);
    // This is the gap on each side of the shaft. At a breadth of 100 and a share of 0.5 it is 25,
    // so the shaft runs from 25 to 75; the cap at 1 keeps the shaft from growing broader than the
    // head.
    const edge = (breadth * (1 - Math.min(1, adjust("adj1", 50_000)))) / 2;
    const points: Point[] = [
      [0, edge],
      [neck, edge],
      [neck, 0],
      [length, breadth / 2],
      [neck, breadth],
      [neck, breadth - edge],
      [0, breadth - edge],
    ];
    return polygon(
      ...points.map(([along, across]): Point => {
        // Left and up run against the axis, so their length is mirrored; up and down also swap the
        // two axes below.
        const x = direction === "left" || direction === "up" ? length - along : along;
        return isLevel ? [x, across] : [across, x];
      }),
    );
  };
}

/** A bubble whose tip lies anywhere, also beyond its box. */
const bubble =
  (corner: number): Outline =>
  (w, h, adjust, m) => {
    // The tip counts from the middle of the box. With the standard values in a box of 100 by 100
    // it lies at about 29.2, 112.5, which is below the bottom edge.
    const tip: Point = [w / 2 + adjust("adj1", -20_833) * w, h / 2 + adjust("adj2", 62_500) * h];
    const [dx, dy] = [tip[0] - w / 2, tip[1] - h / 2];
    // Compares the tip's distances as shares of width and height, multiplied out to avoid
    // dividing. The larger share decides whether the tail leaves from a side or from the top or
    // bottom.
    const isBeside = Math.abs(dx) * h > Math.abs(dy) * w;
    // The tail's foot is a quarter of the side long and sits in the half towards which the tip
    // leans. For a width of 100 and a tip to the left, it runs from about 16.7 to 41.7.
    const foot = (size: number, towards: number) =>
      towards < 0 ? [size / 6, (size * 5) / 12] : [(size * 7) / 12, (size * 5) / 6];
    const [from = 0, to = 0] = isBeside ? foot(h, dy) : foot(w, dx);
    const r = corner * m;
    // The sides go clockwise from the top, each ending where its rounded corner begins. The
    // conditions exclude one another, so one side alone carries the tail; the bottom and left
    // sides list the foot backwards because the path runs backwards along them.
    const sides: [isHere: boolean, tail: Point[], end: Point, turn: number, start: Point][] = [
      [!isBeside && dy < 0, [[from, 0], tip, [to, 0]], [w - r, 0], 270, [r, 0]],
      [isBeside && dx >= 0, [[w, from], tip, [w, to]], [w, h - r], 0, [w, r]],
      [!isBeside && dy >= 0, [[to, h], tip, [from, h]], [r, h], 90, [w - r, h]],
      [isBeside && dx < 0, [[0, to], tip, [0, from]], [0, r], 180, [0, h - r]],
    ];
    const drawn = sides.map(([isHere, tail, end, turn]) => {
      const points = [...(isHere ? tail : []), end].map((point) => `L ${at(...point)}`).join(" ");
      // Without a radius the sides meet in the corners themselves, and no arc is written.
      return r > 0 ? `${points} ${arcFrom(end, [r, r], turn, 90).path}` : points;
    });
    return `M ${at(r, 0)} ${drawn.join(" ")} Z`;
  };

/**
 * The path goes over the top of the lid, down the right side, under the bottom and back up by
 * closing. `lid` is half the lid's height: in a box of 100 by 200 it is 0.25 * 100 / 2 = 12.5.
 */
const can: Outline = (w, h, adjust, m) => {
  const lid = (adjust("adj", 25_000) * m) / 2;
  const bottom = arcFrom([w, h - lid], [w / 2, lid], 0, 180).path;
  const top = arcFrom([0, lid], [w / 2, lid], 180, 180).path;
  return `M ${at(0, lid)} ${top} L ${at(w, h - lid)} ${bottom} Z`;
};

/**
 * The round ends take a fixed 16.1% of the width each, whatever the height, so they are halves of
 * an ellipse rather than of a circle. At a width of 100, the straight edges run from 16.1 to 83.9.
 */
const pill: Outline = (w, h) => {
  const [rx, ry] = [w * 0.161, h / 2];
  const right = arcFrom([w - rx, 0], [rx, ry], 270, 180).path;
  return `M ${at(rx, 0)} L ${at(w - rx, 0)} ${right} L ${at(rx, h)} ${arcFrom([rx, h], [rx, ry], 90, 180).path} Z`;
};

/**
 * The clockwise way between two angles, above 0 and up to 360. From 270 to 0 it is 90; equal
 * angles give a full turn rather than nothing.
 */
const clockwise = (from: number, to: number) => (((to - from) % 360) + 360) % 360 || 360;
/** A point on an ellipse that is this much smaller than the box. */
const pointAt = (w: number, h: number, degrees: number, inset = 0): Point => {
  // The angle is that of a circle before it is stretched to the box. At 45° in a box of 200 by
  // 100, the point is at about 170.7, 85.4.
  const turn = (degrees * Math.PI) / 180;
  return [w / 2 + (w / 2 - inset) * Math.cos(turn), h / 2 + (h / 2 - inset) * Math.sin(turn)];
};

/**
 * Runs along the outer ellipse, steps in to the inner one at the stop angle, and comes back by the
 * same sweep, negated. The standard angles 180 and 0 give the upper half; in a box of 100 by 100,
 * the ring is 25 thick.
 */
const blockArc: Outline = (w, h, adjust, m) => {
  const [start, stop] = [degreesOf(adjust, "adj1", 180), degreesOf(adjust, "adj2", 0)];
  const [sweep, ring] = [clockwise(start, stop), adjust("adj3", 25_000) * m];
  const [outer, inner] = [pointAt(w, h, start), pointAt(w, h, stop, ring)];
  const back = arcFrom(inner, [w / 2 - ring, h / 2 - ring], stop, -sweep).path;
  return `M ${at(...outer)} ${arcFrom(outer, [w / 2, h / 2], start, sweep).path} L ${at(...inner)} ${back} Z`;
};

/**
 * Draws a clockwise arc between two angles and ends it through the middle, straight, or not at
 * all. The pie's standard angles, 0 and 270, leave out the upper right quarter.
 */
const pieceOf =
  (end: "middle" | "straight" | "open", from: number, to: number): Outline =>
  (w, h, adjust) => {
    const [start, stop] = [degreesOf(adjust, "adj1", from), degreesOf(adjust, "adj2", to)];
    const begin = pointAt(w, h, start);
    const arc = arcFrom(begin, [w / 2, h / 2], start, clockwise(start, stop)).path;
    const close = { middle: ` L ${at(w / 2, h / 2)} Z`, straight: " Z", open: "" }[end];
    return `M ${at(...begin)} ${arc}${close}`;
  };

/** From which side of the box a length counts. */
type Side = (x: number) => number;

/** `reach` is how far it goes into the box, `r` how round it is. */
const bracketLine = (x: Side, h: number, reach: number, r: number) =>
  `M ${at(x(reach), 0)} Q ${at(x(0), 0)}, ${at(x(0), r)} L ${at(x(0), h - r)} Q ${at(x(0), h)}, ${at(x(reach), h)}`;

/**
 * Draws two halves that meet at the tip, which touches the side of the box at height `tip`. The
 * spine stands halfway into `reach`: on the right of a box 100 wide with a reach of 20, the tip is
 * at 100, the spine at 90 and the ends at 80.
 */
const braceLine = (x: Side, h: number, reach: number, r: number, tip: number) => {
  const half = x(reach / 2);
  return [
    `M ${at(x(reach), 0)} Q ${at(half, 0)}, ${at(half, r)} L ${at(half, tip - r)} Q ${at(half, tip)}, ${at(x(0), tip)}`,
    `Q ${at(half, tip)}, ${at(half, tip + r)} L ${at(half, h - r)} Q ${at(half, h)}, ${at(x(reach), h)}`,
  ].join(" ");
};

/**
 * The right side mirrors x, which lets one drawing serve both sides.
 */
const sidesOf = (w: number): [left: Side, right: Side] => [(x) => x, (x) => w - x];

/**
 * A single bracket uses the whole width of its box. Its radius stops at half the height, where the
 * two curves meet; a larger one would make them cross.
 */
const bracket =
  (side: 0 | 1): Outline =>
  (w, h, adjust, m) =>
    bracketLine(sidesOf(w)[side], h, w, Math.min(h / 2, adjust("adj", 8_333) * m));

const brace =
  (side: 0 | 1): Outline =>
  (w, h, adjust, m) => {
    // A brace bends four times along its height, at both ends and on either side of the tip, hence
    // a quarter of the height at most.
    const r = Math.min(h / 4, adjust("adj1", 8_333) * m);
    return braceLine(sidesOf(w)[side], h, w, r, h * adjust("adj2", 50_000));
  };

/**
 * Entries below replace those of the same name in the two spread tables. The helpers called here
 * run while the module loads, so those that are constants must stand above this map.
 */
const OUTLINES: ReadonlyMap<string, Outline> = new Map(
  Object.entries<Outline>({
    ...ARROW_OUTLINES,
    ...SIGN_OUTLINES,
    rightArrow: arrowTo("right"),
    leftArrow: arrowTo("left"),
    upArrow: arrowTo("up"),
    downArrow: arrowTo("down"),
    line: (w, h) => open([0, 0], [w, h]),
    lineInv: (w, h) => open([0, h], [w, 0]),
    // The top is the narrower edge: in a box of 200 by 100 it runs from 25 to 175.
    trapezoid: (w, h, adjust, m) => {
      const lean = adjust("adj", 25_000) * m;
      return polygon([lean, 0], [w - lean, 0], [w, h], [0, h]);
    },
    parallelogram: (w, h, adjust, m) => {
      const lean = adjust("adj", 25_000) * m;
      return polygon([lean, 0], [w, 0], [w - lean, h], [0, h]);
    },
    // The notch on the left is as deep as the point on the right, so chevrons fit into each other
    // in a row.
    chevron: (w, h, adjust, m) => {
      const tip = adjust("adj", 50_000) * m;
      return polygon([0, 0], [w - tip, 0], [w, h / 2], [w - tip, h], [0, h], [tip, h / 2]);
    },
    homePlate: (w, h, adjust, m) => {
      const neck = Math.max(0, w - adjust("adj", 50_000) * m);
      return polygon([0, 0], [neck, 0], [w, h / 2], [neck, h], [0, h]);
    },
    snip1Rect: (w, h, adjust, m) => {
      const cut = adjust("adj", 16_667) * m;
      return polygon([0, 0], [w - cut, 0], [w, cut], [w, h], [0, h]);
    },
    snip2SameRect: (w, h, adjust, m) => {
      // The lower corners have a standard cut of 0; their two points then coincide and the corner
      // stays square.
      const [top, low] = [adjust("adj1", 16_667) * m, adjust("adj2", 0) * m];
      return polygon(
        [top, 0],
        [w - top, 0],
        [w, top],
        [w, h - low],
        [w - low, h],
        [low, h],
        [0, h - low],
        [0, top],
      );
    },
    foldedCorner: (w, h, adjust, m) => {
      const fold = adjust("adj", 16_667) * m;
      return polygon([0, 0], [w, 0], [w, h - fold], [w - fold, h], [0, h]);
    },
    frame: (w, h, adjust, m) => {
      const edge = adjust("adj1", 12_500) * m;
      // The hole's points run against those of the outer edge, which leaves it empty when the path
      // is filled by the nonzero rule.
      const hole = polygon([edge, edge], [edge, h - edge], [w - edge, h - edge], [w - edge, edge]);
      return `${polygon([0, 0], [w, 0], [w, h], [0, h])} ${hole}`;
    },
    halfFrame: (w, h, adjust, m) => {
      const [down, across] = [adjust("adj1", 33_333) * m, adjust("adj2", 33_333) * m];
      // Both arms are cut along the diagonal from the upper right to the lower left corner. In a
      // box of 200 by 100, the arms are about 33.3 thick, the top one ends at x = 133.3 on its
      // inner edge, and the left one at y = 83.3.
      const [slope, low] = [w / h, h - (across * h) / w];
      return polygon([0, 0], [w, 0], [w - down * slope, down], [across, down], [across, low], [0, h]);
    },
    corner: (w, h, adjust, m) => {
      // The first adjustment is the height of the lower arm, the second the width of the upright
      // one.
      const [low, left] = [adjust("adj1", 50_000) * m, adjust("adj2", 50_000) * m];
      return polygon([0, 0], [left, 0], [left, h - low], [w, h - low], [w, h], [0, h]);
    },
    // The share applies to each side by itself here, not to the shorter one: 0.5 cuts from the
    // middle of the left edge to the middle of the top.
    diagStripe: (w, h, adjust) => {
      const share = adjust("adj", 50_000);
      return polygon([0, h * share], [w * share, 0], [w, 0], [0, h]);
    },
    donut: (w, h, adjust, m) => {
      const ring = adjust("adj", 25_000) * m;
      // The inner ellipse is drawn backwards to become a hole. In a box of 200 by 100, the ring is
      // 25 and the inner radii are 75 and 25.
      return `${ellipse(w / 2, h / 2, w / 2, h / 2)} ${ellipse(w / 2, h / 2, w / 2 - ring, h / 2 - ring, -360)}`;
    },
    pie: pieceOf("middle", 0, 270),
    chord: pieceOf("straight", 45, 270),
    arc: pieceOf("open", 270, 0),
    blockArc,
    can,
    bevel: shares([0, 0], [1, 0], [1, 1], [0, 1]),
    cube: (w, h, adjust, m) => {
      const deep = adjust("adj", 25_000) * m;
      return polygon([0, deep], [deep, 0], [w, 0], [w, h - deep], [w - deep, h], [0, h]);
    },
    plaque: (w, h, adjust, m) => {
      const r = adjust("adj", 16_667) * m;
      // The arcs are centred on the box's corners and run backwards, so they bite into the shape.
      // The first goes from 0, r to r, 0.
      const inwards = (from: Point, start: number) => arcFrom(from, [r, r], start, -90).path;
      return [
        `M ${at(0, r)} ${inwards([0, r], 90)} L ${at(w - r, 0)} ${inwards([w - r, 0], 180)}`,
        `L ${at(w, h - r)} ${inwards([w, h - r], 270)} L ${at(r, h)} ${inwards([r, h], 0)} Z`,
      ].join(" ");
    },
    // Three quarters of an ellipse, with the upper right quarter drawn out to the corner of the
    // box.
    teardrop: (w, h) =>
      `M ${at(0, h / 2)} ${arcFrom([0, h / 2], [w / 2, h / 2], 180, 90).path} L ${at(w, 0)} L ${at(w, h / 2)} ${arcFrom([w, h / 2], [w / 2, h / 2], 0, 180).path} Z`,
    wedgeRectCallout: bubble(0),
    wedgeRoundRectCallout: bubble(0.16667),
    wedgeEllipseCallout: (w, h, adjust) => {
      const tip: Point = [w / 2 + adjust("adj1", -20_833) * w, h / 2 + adjust("adj2", 62_500) * h];
      // Dividing by height and width gives the angle on the unstretched circle, which is what
      // `pointAt` expects. The standard tip lies at about 108.4°.
      const towards = (Math.atan2((tip[1] - h / 2) / h, (tip[0] - w / 2) / w) * 180) / Math.PI;
      const begin = pointAt(w, h, towards + 11);
      // The arc starts 11° past the tip's direction and sweeps 338°, which leaves a gap of 22° for
      // the tail.
      return `M ${at(...tip)} L ${at(...begin)} ${arcFrom(begin, [w / 2, h / 2], towards + 11, 338).path} Z`;
    },
    heptagon: evenCorners(7),
    decagon: evenCorners(10),
    dodecagon: evenCorners(12),
    star7: star(7, 34_601),
    star8: star(8, 37_500),
    star10: star(10, 42_533),
    star12: star(12, 37_500),
    star16: star(16, 37_500),
    star24: star(24, 37_500),
    star32: star(32, 37_500),
    mathPlus: (w, h, adjust, m) => {
      // The bars are equally thick in both directions because they follow the shorter side, while
      // their lengths follow width and height.
      const half = (adjust("adj1", 23_520) * m) / 2;
      const [x, y, dx, dy] = [w / 2, h / 2, w * 0.3675, h * 0.3675];
      return polygon(
        ...([
          [x - half, y - dy],
          [x + half, y - dy],
          [x + half, y - half],
          [x + dx, y - half],
          [x + dx, y + half],
          [x + half, y + half],
          [x + half, y + dy],
          [x - half, y + dy],
          [x - half, y + half],
          [x - dx, y + half],
          [x - dx, y - half],
          [x - half, y - half],
        ] satisfies Point[]),
      );
    },
    mathMinus: (w, h, adjust) => {
      // The thickness follows the height alone, unlike that of the plus.
      const half = (adjust("adj1", 23_520) * h) / 2;
      const [left, right] = [w * 0.1325, w * 0.8675];
      return polygon(
        [left, h / 2 - half],
        [right, h / 2 - half],
        [right, h / 2 + half],
        [left, h / 2 + half],
      );
    },
    leftBracket: bracket(0),
    rightBracket: bracket(1),
    bracketPair: (w, h, adjust, m) => {
      const r = adjust("adj", 16_667) * m;
      // The reach equals the radius, so each bracket is as deep as its curve. The two paths are
      // separate and stay open.
      return sidesOf(w)
        .map((side) => bracketLine(side, h, r, r))
        .join(" ");
    },
    bracePair: (w, h, adjust, m) => {
      const r = adjust("adj", 8_333) * m;
      return sidesOf(w)
        .map((side) => braceLine(side, h, 2 * r, r, h / 2))
        .join(" ");
    },
    leftBrace: brace(0),
    rightBrace: brace(1),
    flowChartInputOutput: shares([0.2, 0], [1, 0], [0.8, 1], [0, 1]),
    flowChartManualInput: shares([0, 0.2], [1, 0], [1, 1], [0, 1]),
    flowChartManualOperation: shares([0, 0], [1, 0], [0.8, 1], [0.2, 1]),
    flowChartPreparation: shares([0.2, 0], [0.8, 0], [1, 0.5], [0.8, 1], [0.2, 1], [0, 0.5]),
    flowChartMerge: shares([0, 0], [1, 0], [0.5, 1]),
    flowChartCollate: shares([0, 0], [1, 0], [0, 1], [1, 1]),
    flowChartOffpageConnector: shares([0, 0], [1, 0], [1, 0.8], [0.5, 1], [0, 0.8]),
    flowChartPunchedCard: shares([0.2, 0], [1, 0], [1, 1], [0, 1], [0, 0.2]),
    flowChartTerminator: pill,
    flowChartMagneticDisk: can,
    // The left half is straight and the right half is half an ellipse.
    flowChartDelay: (w, h) =>
      `M ${at(0, 0)} L ${at(w / 2, 0)} ${arcFrom([w / 2, 0], [w / 2, h / 2], 270, 180).path} L ${at(0, h)} Z`,
    // The lower edge is one curve from 80% of the height on the right to 93.4% on the left; its
    // control points make the wave.
    flowChartDocument: (w, h) =>
      `M ${at(0, 0)} L ${at(w, 0)} L ${at(w, h * 0.8)} C ${at(w / 2, h * 0.8)}, ${at(w / 2, h * 1.11)}, ${at(0, h * 0.934)} Z`,
  }),
);
