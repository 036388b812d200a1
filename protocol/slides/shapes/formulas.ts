/*
 * Draws the preset shapes as path strings for a box of any size. Each entry of the table pairs an
 * outline with its keypoints: `fixed` wraps outlines that have none, while `adjustable` fills in
 * missing keypoints, brings them into range and hands over the shorter side before the outline
 * runs. Most outlines work out corner points and pass them through `polygon` to `path`, which
 * alone writes the text. The y axis points down, and the order of keypoints matters, because the
 * code for office files matches them by position.
 */
import { roundTo } from "../units.ts";

/** Where the editor puts the handle of a keypoint, and so what it counts: a share of width, height or shorter side. */
export type KeypointAnchor =
  | "left"
  | "right"
  | "top"
  | "bottom"
  | "topLeft"
  | "topRight"
  | "bottomRight"
  | "bottomLeft";

export interface PresetShapeFormula {
  /** Draws into a box of that size with moves, lines and curves alone, so that office programs get it as a shape. */
  formula(width: number, height: number, keypoints?: readonly number[]): string;
  /** The keypoints of a new one. */
  defaultValue: readonly number[];
  /** Whether people can drag the shape's keypoints. */
  editable?: boolean;
  /** The range of each keypoint; from 0 to 1 unless given. */
  range?: readonly (readonly [min: number, max: number])[];
  /** "left" unless given. */
  relative?: readonly KeypointAnchor[];
}

type Point = readonly [x: number, y: number];
/** Draws a shape's outline. A keypoint counts as it is drawn: within its range. */
type Outline = (width: number, height: number, keypoints: readonly number[], shorter: number) => string;

/** How far a curve of a quarter circle pulls. */
const ROUND = 0.5523;
/**
 * For a share measured from two opposite sides or corners, which at most meet in the middle: at
 * 0.5 in a box of 200 by 100, two corners of 50 use up the height exactly.
 */
const HALF: readonly [number, number] = [0, 0.5];

/**
 * `fixed`, `adjustable` and `arrow` run while this table is built, which works because function
 * declarations are hoisted. `HALF` is read at once too and must stay above. Constants further
 * down, such as `polygon` or `CLOUD`, may be used only inside outlines, which run later.
 */
export const presetShapeFormulas: Readonly<Record<string, PresetShapeFormula>> = {
  rect: fixed((w, h) => polygon([0, 0], [w, 0], [w, h], [0, h])),
  // top left, bottom left, bottom right, top right
  roundRect: {
    // Built by hand instead of with `adjustable`, since a single value here stands for all four
    // corners rather than for the first alone.
    formula: (w, h, keypoints) => roundedRect(w, h, normalizeRoundRectRadii(keypoints)),
    defaultValue: [0.1, 0.1, 0.1, 0.1],
    editable: true,
    range: [HALF, HALF, HALF, HALF],
    relative: ["topLeft", "bottomLeft", "bottomRight", "topRight"],
  },
  roundRectSingle: adjustable([["topRight", 0.2, HALF]], (w, h, [radius = 0]) =>
    roundedRect(w, h, [0, 0, 0, radius]),
  ),
  cutRect: adjustable([["topRight", 0.1667, HALF]], (w, h, [share = 0], m) => {
    const cut = share * m;
    return polygon([0, 0], [w - cut, 0], [w, cut], [w, h], [cut, h], [0, h - cut]);
  }),
  ellipse: fixed((w, h) => {
    // A quarter curve's control points lie on the tangents at both its ends, `ROUND` of the half
    // axis away: 55.23 across and 27.615 down in a box of 200 by 100.
    const [cx, cy, dx, dy] = [w / 2, h / 2, (w / 2) * ROUND, (h / 2) * ROUND];
    return path(
      ["M", [cx, 0]],
      ["C", [cx + dx, 0], [w, cy - dy], [w, cy]],
      ["C", [w, cy + dy], [cx + dx, h], [cx, h]],
      ["C", [cx - dx, h], [0, cy + dy], [0, cy]],
      ["C", [0, cy - dy], [cx - dx, 0], [cx, 0]],
    );
  }),
  triangle: adjustable([["left", 0.5]], (w, h, [top = 0]) => polygon([top * w, 0], [w, h], [0, h])),
  rtTriangle: fixed((w, h) => polygon([0, 0], [w, h], [0, h])),
  diamond: fixed((w, h) => polygon([w / 2, 0], [w, h / 2], [w / 2, h], [0, h / 2])),
  parallelogram: adjustable([["topLeft", 0.25]], (w, h, [share = 0], m) => {
    const lean = share * m;
    return polygon([lean, 0], [w, 0], [w - lean, h], [0, h]);
  }),
  trapezoid: adjustable([["topLeft", 0.25, HALF]], (w, h, [share = 0], m) => {
    // Both sides lean, so the limit of a half keeps the upper corners from passing each other. The
    // parallelogram leans by one amount at each edge and may go up to 1.
    const lean = share * m;
    return polygon([lean, 0], [w - lean, 0], [w, h], [0, h]);
  }),
  pentagon: fixed((w, h) => scaled(w, h, regular(5))),
  hexagon: adjustable([["topLeft", 0.25, HALF]], (w, h, [share = 0], m) => {
    const lean = share * m;
    return polygon([lean, 0], [w - lean, 0], [w, h / 2], [w - lean, h], [lean, h], [0, h / 2]);
  }),
  octagon: adjustable([["topLeft", 0.2929, HALF]], (w, h, [share = 0], m) => {
    const cut = share * m;
    return polygon(
      [cut, 0],
      [w - cut, 0],
      [w, cut],
      [w, h - cut],
      [w - cut, h],
      [cut, h],
      [0, h - cut],
      [0, cut],
    );
  }),
  star4: fixed((w, h) => scaled(w, h, regular(4, 0.25))),
  star5: fixed((w, h) => scaled(w, h, regular(5, 0.382))),
  star6: fixed((w, h) => scaled(w, h, regular(6, 0.5774))),
  rightArrow: arrow("right"),
  leftArrow: arrow("left"),
  upArrow: arrow("up"),
  downArrow: arrow("down"),
  leftRightArrow: adjustable(
    [
      ["top", 0.25, HALF],
      ["topRight", 0.5, HALF],
    ],
    (w, h, [edge = 0, share = 0], m) => doubleArrow(w, h, edge * h, share * m),
  ),
  upDownArrow: adjustable(
    [
      ["left", 0.25, HALF],
      ["topLeft", 0.5, HALF],
    ],
    (w, h, [edge = 0, share = 0], m) => doubleArrow(h, w, edge * w, share * m, ([x, y]) => [y, x]),
  ),
  notchedRightArrow: adjustable(
    [
      ["top", 0.25, HALF],
      ["topRight", 0.5],
    ],
    (w, h, [edge = 0, share = 0], m) => {
      const [y, head] = [edge * h, share * m];
      // Makes the notch as steep as the head. In a box of 200 by 100 with the defaults, `y` is 25
      // and `head` 50, so the notch is 50 * 25 / 50 = 25 deep over a half shaft of 25. A box
      // without height would divide zero by zero and write NaN.
      const notch = h > 0 ? (head * (h / 2 - y)) / (h / 2) : 0;
      // The notch ends where the head begins at the latest; in a narrow box the head can take the
      // whole width, and then no notch is left.
      return polygon(...arrowHead(w, h, y, head), [0, h - y], [Math.min(notch, w - head), h / 2], [0, y]);
    },
  ),
  heart: fixed((w, h) =>
    path(
      ["M", [w / 2, h / 4]],
      ["C", [w * 0.7083, -h / 3], [w * 1.5208, h / 4], [w / 2, h]],
      ["C", [w * -0.5208, h / 4], [w * 0.2917, -h / 3], [w / 2, h / 4]],
    ),
  ),
  lightningBolt: fixed((w, h) =>
    scaled(w, h, [
      [0.39, 0],
      [0.6, 0.28],
      [0.51, 0.315],
      [0.77, 0.555],
      [0.68, 0.595],
      [1, 1],
      [0.465, 0.69],
      [0.565, 0.648],
      [0.23, 0.45],
      [0.35, 0.388],
      [0, 0.18],
    ]),
  ),
  cloud: fixed((w, h) => bulging(w, h, CLOUD)),
  chevron: adjustable([["topRight", 0.5]], (w, h, [share = 0], m) => {
    // The same length serves the tip and the notch. It is at most the shorter side, so `w - point`
    // never falls below zero.
    const point = share * m;
    return polygon([0, 0], [w - point, 0], [w, h / 2], [w - point, h], [0, h], [point, h / 2]);
  }),
  callout1: adjustable([["bottom", 0.2, HALF]], (w, h, [tail = 0]) => callout(w, h, tail * h, 0)),
  callout2: adjustable([["bottom", 0.2, HALF]], (w, h, [tail = 0]) => callout(w, h, tail * h, 0.16)),
  cross: adjustable([["topLeft", 0.25, HALF]], (w, h, [share = 0], m) => {
    const cut = share * m;
    const [right, low] = [w - cut, h - cut];
    return polygon(
      [cut, 0],
      [right, 0],
      [right, cut],
      [w, cut],
      [w, low],
      [right, low],
      [right, h],
      [cut, h],
      [cut, low],
      [0, low],
      [0, cut],
      [cut, cut],
    );
  }),
};

/** The four corners of `roundRect` from any list, or none; one value stands for all of them. */
export function normalizeRoundRectRadii(keypoints?: readonly number[], fallback = 0.1): number[] {
  // An empty list counts as none and takes the fallback. One value is spread, so [0.2] gives four
  // corners of 0.2, but in a longer list that is too short the missing corners become 0: [0.2,
  // 0.3] gives [0.2, 0.3, 0, 0].
  const given = keypoints?.length ? keypoints : [fallback];
  return [0, 1, 2, 3].map((corner) => within(given.length === 1 ? given[0] : given[corner], HALF));
}

/**
 * Missing, NaN and infinite values all become the minimum, even positive infinity. Without the
 * check, NaN would pass through `Math.min` and `Math.max` into the path.
 */
const within = (value: number | undefined, [min, max]: readonly [number, number]) =>
  Number.isFinite(value) ? Math.min(max, Math.max(min, value!)) : min;

function fixed(outline: (width: number, height: number) => string): PresetShapeFormula {
  return { formula: outline, defaultValue: [] };
}

type Keypoint = [anchor: KeypointAnchor, defaultValue: number, range?: readonly [number, number]];

function adjustable(keypoints: Keypoint[], outline: Outline): PresetShapeFormula {
  const range = keypoints.map(([, , limits]) => limits ?? ([0, 1] as const));
  return {
    formula: (w, h, given = []) => {
      // Only a missing keypoint takes the default; NaN is there and so becomes the minimum. For a
      // triangle, [] puts the top at 0.5 and [NaN] at 0.
      const values = keypoints.map(([, standard], at) => within(given[at] ?? standard, range[at]!));
      return outline(w, h, values, Math.min(w, h));
    },
    defaultValue: keypoints.map(([, standard]) => standard),
    editable: true,
    range,
    relative: keypoints.map(([anchor]) => anchor),
  };
}

// ---- Outlines

function path(...commands: [command: "M" | "L" | "C", ...points: Point[]][]): string {
  const drawn = commands.map(([command, ...points]) => `${command} ${points.map(written).join(", ")}`);
  return `${drawn.join(" ")} Z`;
}

/**
 * Rounding waits until a point is written, so errors don't add up in the steps before.
 */
const written = ([x, y]: Point) => `${roundTo(x)} ${roundTo(y)}`;

const polygon = (first: Point, ...others: Point[]) =>
  path(["M", first], ...others.map((point): ["L", Point] => ["L", point]));

/** Points in a box of size 1, brought to this size. */
function scaled(w: number, h: number, points: readonly Point[]): string {
  const [first, ...others] = points.map(([x, y]): Point => [x * w, y * h]);
  return polygon(first!, ...others);
}

/** A polygon of equal sides that fills a box of size 1, or a star whose inner corners lie this far from its middle. */
function regular(corners: number, inner?: number): Point[] {
  // A star has an inner corner after each outer one, hence twice the points, with the odd ones on
  // the inner radius.
  const count = inner === undefined ? corners : 2 * corners;
  const points = Array.from({ length: count }, (_, at): Point => {
    const angle = (2 * Math.PI * at) / count;
    const radius = inner !== undefined && at % 2 === 1 ? inner : 1;
    // Starts at the top and goes clockwise, as y points down.
    return [radius * Math.sin(angle), -radius * Math.cos(angle)];
  });
  // A pentagon in a circle doesn't fill the circle's square: x runs from about -0.951 to 0.951 and
  // y from -1 to 0.809. Moving and stretching by these bounds makes it touch all four sides, with
  // its top at (0.5, 0).
  const [xs, ys] = [points.map(([x]) => x), points.map(([, y]) => y)];
  const [left, top] = [Math.min(...xs), Math.min(...ys)];
  const [width, height] = [Math.max(...xs) - left, Math.max(...ys) - top];
  return points.map(([x, y]) => [(x - left) / width, (y - top) / height]);
}

function roundedRect(w: number, h: number, shares: readonly number[]): string {
  const m = Math.min(w, h);
  // Keypoints run counterclockwise from the top left, but `corners` takes its radii clockwise, so
  // the names here carry the change of order.
  const [topLeft = 0, bottomLeft = 0, bottomRight = 0, topRight = 0] = shares.map((share) => share * m);
  return path(...corners(w, h, topLeft, topRight, bottomRight, bottomLeft));
}

/** Clockwise, from behind the corner at the top left. */
function corners(
  w: number,
  h: number,
  topLeft: number,
  topRight: number,
  bottomRight: number,
  bottomLeft: number,
  alongBottom: Point[] = [],
): Parameters<typeof path> {
  // Control points are measured from the box's corner here, so this is what remains of the radius:
  // for a radius of 50 they lie 22.385 from the corner. With a radius of 0 the whole curve falls
  // onto the corner.
  const pull = 1 - ROUND;
  return [
    ["M", [topLeft, 0]],
    ["L", [w - topRight, 0]],
    ["C", [w - topRight * pull, 0], [w, topRight * pull], [w, topRight]],
    ["L", [w, h - bottomRight]],
    ["C", [w, h - bottomRight * pull], [w - bottomRight * pull, h], [w - bottomRight, h]],
    ...alongBottom.map((point): ["L", Point] => ["L", point]),
    ["L", [bottomLeft, h]],
    ["C", [bottomLeft * pull, h], [0, h - bottomLeft * pull], [0, h - bottomLeft]],
    ["L", [0, topLeft]],
    ["C", [0, topLeft * pull], [topLeft * pull, 0], [topLeft, 0]],
  ];
}

/** A bubble with its tail at the bottom left, all within the box. */
function callout(w: number, h: number, tail: number, rounding: number): string {
  // The tail takes its height from the box instead of hanging out of it: at 0.2 of a height of
  // 100, the body is 80 high and the tip stands at 100.
  const body = h - tail;
  const radius = rounding * Math.min(w, body);
  // Listed from right to left, since the outline runs that way along the bottom. A rounding of
  // 0.16 takes at most 0.16 of the width, so the last point at 0.22 stays clear of the round
  // corner.
  const foot: Point[] = [
    [w * 0.42, body],
    [w * 0.2, h],
    [w * 0.22, body],
  ];
  if (radius === 0) return polygon([0, 0], [w, 0], [w, body], ...foot, [0, body]);
  return path(...corners(w, body, radius, radius, radius, radius, foot));
}

/** The points of an arrow's head, from the upper edge of the shaft around the head to the lower one. */
const arrowHead = (w: number, h: number, edge: number, head: number): [Point, ...Point[]] => [
  [w - head, edge],
  [w - head, 0],
  [w, h / 2],
  [w - head, h],
  [w - head, h - edge],
];

type Direction = "right" | "left" | "up" | "down";

function arrow(direction: Direction): PresetShapeFormula {
  const isLevel = direction === "right" || direction === "left";
  const head = ({ right: "topRight", left: "topLeft", up: "topLeft", down: "bottomLeft" } as const)[
    direction
  ];
  return adjustable(
    [
      [isLevel ? "top" : "left", 0.25, HALF],
      [head, 0.5],
    ],
    (w, h, [edge = 0, share = 0], m) => {
      // Each arrow is worked out as one that points right, with its length along the direction it
      // points in, and turned only at the end.
      const [length, breadth] = isLevel ? [w, h] : [h, w];
      const y = edge * breadth;
      const points: Point[] = [...arrowHead(length, breadth, y, share * m), [0, breadth - y], [0, y]];
      const turned = points.map(([along, across]): Point => {
        // Left and up are mirrored along the length, and upright arrows swap their axes. In a box
        // 100 wide and 200 high, the tip of an up arrow goes from (200, 50) to (0, 50) and then to
        // (50, 0).
        const x = direction === "left" || direction === "up" ? length - along : along;
        return isLevel ? [x, across] : [across, x];
      });
      return polygon(...(turned as [Point, ...Point[]]));
    },
  );
}

function doubleArrow(
  length: number,
  breadth: number,
  edge: number,
  head: number,
  turn: (point: Point) => Point = (point) => point,
): string {
  // The second head is the first one turned halfway around the middle, not mirrored, so that the
  // points go on in the same direction and the outline doesn't cross itself. The lower end of the
  // first head at (150, 75) is followed by (50, 75) in a box of 200 by 100.
  const points = [
    ...arrowHead(length, breadth, edge, head),
    ...arrowHead(length, breadth, edge, head).map(([x, y]): Point => [length - x, breadth - y]),
  ];
  return polygon(...(points.map(turn) as [Point, ...Point[]]));
}

/** The points where a cloud's curves meet, clockwise in a box of size 1. */
const CLOUD: readonly Point[] = [
  [0.09, 0.56],
  [0.2, 0.24],
  [0.46, 0.14],
  [0.75, 0.17],
  [0.92, 0.46],
  [0.84, 0.79],
  [0.52, 0.88],
  [0.18, 0.82],
];

/** How far a cloud's curve stands out, as a share of the distance between two points. */
const BULGE = 0.4;

/** Joins the points by curves that bulge outwards. */
function bulging(w: number, h: number, points: readonly Point[]): string {
  const curves = points.map(([ax, ay], at): ["C", Point, Point, Point] => {
    const [bx, by] = points[(at + 1) % points.length]!;
    // The way to the next point, turned by a quarter to the left as seen on screen. This is
    // outwards only while the points run clockwise: from (0.46, 0.14) to (0.75, 0.17) it gives
    // (0.012, -0.116), which is up.
    const [outX, outY] = [(by - ay) * BULGE, (ax - bx) * BULGE];
    const [first, second]: Point[] = [
      [ax + outX, ay + outY],
      [bx + outX, by + outY],
    ];
    return ["C", [first![0] * w, first![1] * h], [second![0] * w, second![1] * h], [bx * w, by * h]];
  });
  const [x, y] = points[0]!;
  return path(["M", [x * w, y * h]], ...curves);
}
