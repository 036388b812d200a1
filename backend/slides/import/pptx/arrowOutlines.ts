/*
 * Draws block arrows as SVG path strings that fill a box of w by h. Each outline asks `adjust` for
 * its proportions, scales them by m or by a side of the box, and walks once around the shape.
 * Arrows that exist for four sides are drawn pointing right as steps, and `towards` turns their
 * points. The bent and circular ones write their path directly, with `arcFrom` for the round
 * parts, while the angular ones hand their corners to `polygon`.
 */
import { arcFrom, at } from "./arcs.ts";
import { degreesOf, type Outline, type Point, polygon } from "./outlines.ts";

type Side = "right" | "left" | "up" | "down";
/**
 * Before turning, a point is a distance along the arrow and one across it. Steps hold nothing but
 * points, so each can be mapped by itself; radii or arc flags would not survive that.
 */
type Step = readonly [command: "M" | "L" | "C" | "Z", ...points: Point[]];

/** An outline that points to the right, for the other sides. */
const towards =
  (side: Side, draw: (...box: Parameters<Outline>) => Step[]): Outline =>
  (w, h, adjust, m) => {
    const isLevel = side === "right" || side === "left";
    // For up and down the box is swapped before drawing, so the drawing's w is then the real
    // height.
    const [length, breadth] = isLevel ? [w, h] : [h, w];
    const turned = ([along, across]: Point): string => {
      // Left and up mirror the length only. In a box 200 wide and 100 high, an upward tip drawn at
      // (100, 100) becomes 100 - 100 = 0 along, and lands at (100, 0), the middle of the top edge.
      const x = side === "left" || side === "up" ? length - along : along;
      return isLevel ? at(x, across) : at(across, x);
    };
    // "Z" has no points, so the trim removes the space left behind it.
    return draw(length, breadth, adjust, m)
      .map(([command, ...points]) => `${command} ${points.map(turned).join(", ")}`.trim())
      .join(" ");
  };

/** A box from which an arrow grows. */
const arrowCallout = (side: Side): Outline =>
  towards(side, (w, h, adjust, m) => {
    // The shaft is halved because it is laid off on both sides of the middle. The head's value
    // already counts as half its width.
    const [shaft, head] = [(adjust("adj1", 25_000) * m) / 2, adjust("adj2", 25_000) * m];
    const [neck, edge] = [w - adjust("adj3", 25_000) * m, adjust("adj4", 64_977) * w];
    const middle = h / 2;
    const points: Point[] = [
      [edge, 0],
      [edge, middle - shaft],
      [neck, middle - shaft],
      [neck, middle - head],
      [w, middle],
      [neck, middle + head],
      [neck, middle + shaft],
      [edge, middle + shaft],
      [edge, h],
      [0, h],
    ];
    return [["M", [0, 0]], ...points.map((point): Step => ["L", point]), ["Z"]];
  });

/** A ribbon that bends away from its tip and comes back to it. */
const curvedArrow = (side: Side): Outline =>
  towards(side, (w, h, adjust, m) => {
    // Here the head's value is its full width, unlike in `arrowCallout`, hence the tip at half of
    // it above the lower edge.
    const [thick, head] = [adjust("adj1", 25_000) * m, adjust("adj2", 50_000) * m];
    const neck = w - adjust("adj3", 25_000) * m;
    const tip = h - head / 2;
    const [top, low] = [tip - thick / 2, tip + thick / 2];
    const bend = low / 2;
    // as near as one curve comes to a quarter of an ellipse
    const pull = 0.448;
    // Goes down the outer edge in two curves that meet at the bend, around the head, and back
    // along the inner edge.
    return [
      ["M", [w, 0]],
      ["C", [w * pull, 0], [0, bend * pull], [0, bend]],
      ["C", [0, low - bend * pull], [neck * pull, low], [neck, low]],
      ["L", [neck, h]],
      ["L", [w, tip]],
      ["L", [neck, h - head]],
      ["L", [neck, top]],
      ["C", [neck * pull, top], [thick * 0.3, bend + thick], [thick * 0.1, bend + thick / 2]],
      ["C", [thick * 0.5, bend * 0.7], [w * pull, thick], [w, thick]],
      ["Z"],
    ];
  });

const inRadians = (degrees: number) => (degrees * Math.PI) / 180;

/** An arrow around a middle, as in the cycles of diagrams. */
const circularArrow: Outline = (w, h, adjust, m) => {
  const [thick, head] = [adjust("adj1", 12_500) * m, adjust("adj5", 12_500) * m];
  const [start, end] = [degreesOf(adjust, "adj4", 180), degreesOf(adjust, "adj3", 340.9613)];
  const tip = end + degreesOf(adjust, "adj2", 19.0387);
  // Brings the sweep into 0 up to, but not including, 360, so the ring runs clockwise even past
  // the right: from 300 to 60 degrees gives -240, then 120. Equal angles give no ring.
  const sweep = (((end - start) % 360) + 360) % 360;
  // The ring's middle line lies one `head` inside the box, so the head's outer corner just touches
  // the box's ellipse. Small boxes stop at radius 0.
  const radii = (more: number): Point => [Math.max(0, w / 2 - head + more), Math.max(0, h / 2 - head + more)];
  const on = (angle: number, more: number): Point => {
    const [rx, ry] = radii(more);
    return [w / 2 + rx * Math.cos(inRadians(angle)), h / 2 + ry * Math.sin(inRadians(angle))];
  };
  const [outer, inner] = [on(start, thick / 2), on(end, -thick / 2)];
  const point = [on(end, head), on(tip, 0), on(end, -head), inner].map((each) => `L ${at(...each)}`);
  // `arcFrom` starts at the pen, so each arc must begin at the very point reached before it:
  // `outer` at the start angle, then `inner` at the end angle, swept backwards.
  return [
    `M ${at(...outer)} ${arcFrom(outer, radii(thick / 2), start, sweep).path} ${point.join(" ")}`,
    `${arcFrom(inner, radii(-thick / 2), end, -sweep).path} Z`,
  ].join(" ");
};

const bentArrow: Outline = (w, h, adjust, m) => {
  const [thick, head] = [adjust("adj1", 25_000) * m, adjust("adj2", 25_000) * m];
  const neck = w - adjust("adj3", 25_000) * m;
  const top = head - thick / 2;
  // The bend may be no rounder than the room before the head and below the shaft allows.
  const outer = Math.max(0, Math.min(adjust("adj4", 43_750) * m, neck, h - top));
  // Taking off the thickness keeps both arcs around one centre. With thickness 25 and an outer
  // radius of 43.75 the inner one is 18.75; a thicker shaft leaves a sharp inner corner.
  const inner = Math.max(0, outer - thick);
  const corner: Point = [thick + inner, top + thick];
  return [
    `M ${at(0, h)} L ${at(0, top + outer)} ${arcFrom([0, top + outer], [outer, outer], 180, 90).path}`,
    `L ${at(neck, top)} L ${at(neck, 0)} L ${at(w, head)} L ${at(neck, 2 * head)} L ${at(neck, top + thick)}`,
    `L ${at(...corner)} ${arcFrom(corner, [inner, inner], 270, -90).path} L ${at(thick, h)} Z`,
  ].join(" ");
};

const uturnArrow: Outline = (w, h, adjust, m) => {
  const [thick, head] = [adjust("adj1", 25_000) * m, adjust("adj2", 25_000) * m];
  const tip = adjust("adj5", 75_000) * h;
  const neck = tip - adjust("adj3", 25_000) * m;
  // The outer edge of the leg that comes down, whose centre line is one `head` from the right,
  // above the tip.
  const right = w - head + thick / 2;
  // Two corners share the top edge, so each gets half of it at most. With w 100, head 25 and
  // thickness 25, `right` is 87.5 and the limit 43.75.
  const outer = Math.max(0, Math.min(adjust("adj4", 43_750) * m, right / 2, neck));
  const inner = Math.max(0, outer - thick);
  // Where the inner edge's two arcs begin, on the way back from the head to the left leg.
  const [end, back]: Point[] = [
    [right - thick, thick + inner],
    [thick + inner, thick],
  ];
  return [
    `M ${at(0, h)} L ${at(0, outer)} ${arcFrom([0, outer], [outer, outer], 180, 90).path}`,
    `L ${at(right - outer, 0)} ${arcFrom([right - outer, 0], [outer, outer], 270, 90).path}`,
    `L ${at(right, neck)} L ${at(w, neck)} L ${at(w - head, tip)} L ${at(w - 2 * head, neck)} L ${at(right - thick, neck)}`,
    `L ${at(...end!)} ${arcFrom(end!, [inner, inner], 0, -90).path}`,
    `L ${at(...back!)} ${arcFrom(back!, [inner, inner], 270, -90).path} L ${at(thick, h)} Z`,
  ].join(" ");
};

/** Arrows beside those that a deck has by itself. */
export const ARROW_OUTLINES: Readonly<Record<string, Outline>> = {
  bentArrow,
  uturnArrow,
  circularArrow,
  curvedRightArrow: curvedArrow("right"),
  curvedLeftArrow: curvedArrow("left"),
  curvedUpArrow: curvedArrow("up"),
  curvedDownArrow: curvedArrow("down"),
  rightArrowCallout: arrowCallout("right"),
  leftArrowCallout: arrowCallout("left"),
  upArrowCallout: arrowCallout("up"),
  downArrowCallout: arrowCallout("down"),
  bentUpArrow: (w, h, adjust, m) => {
    const [thick, head] = [adjust("adj1", 25_000) * m, adjust("adj2", 25_000) * m];
    const [neck, x] = [adjust("adj3", 25_000) * m, w - head];
    return polygon(
      [0, h - thick],
      [x - thick / 2, h - thick],
      [x - thick / 2, neck],
      [w - 2 * head, neck],
      [x, 0],
      [w, neck],
      [x + thick / 2, neck],
      [x + thick / 2, h],
      [0, h],
    );
  },
  leftUpArrow: (w, h, adjust, m) => {
    const [half, head] = [(adjust("adj1", 25_000) * m) / 2, adjust("adj2", 25_000) * m];
    // Both shafts' centre lines cross at (x, y), one `head` from the right and bottom edges, so
    // that each head just fits into the box.
    const [neck, x, y] = [adjust("adj3", 25_000) * m, w - head, h - head];
    return polygon(
      [0, y],
      [neck, y - head],
      [neck, y - half],
      [x - half, y - half],
      [x - half, neck],
      [x - head, neck],
      [x, 0],
      [w, neck],
      [x + half, neck],
      [x + half, y + half],
      [neck, y + half],
      [neck, h],
    );
  },
  leftRightUpArrow: (w, h, adjust, m) => {
    const [half, head] = [(adjust("adj1", 25_000) * m) / 2, adjust("adj2", 25_000) * m];
    const [neck, x, y] = [adjust("adj3", 25_000) * m, w / 2, h - head];
    return polygon(
      [0, y],
      [neck, y - head],
      [neck, y - half],
      [x - half, y - half],
      [x - half, neck],
      [x - head, neck],
      [x, 0],
      [x + head, neck],
      [x + half, neck],
      [x + half, y - half],
      [w - neck, y - half],
      [w - neck, y - head],
      [w, y],
      [w - neck, h],
      [w - neck, y + half],
      [neck, y + half],
      [neck, h],
    );
  },
  quadArrow: (w, h, adjust, m) => {
    const [half, head] = [(adjust("adj1", 22_500) * m) / 2, adjust("adj2", 22_500) * m];
    const neck = adjust("adj3", 22_500) * m;
    // one quarter, turned four times
    const [x, y] = [w / 2, h / 2];
    // For each arrow its tip seen from the middle, the direction inwards and the one aside. They
    // go clockwise from the left, so each quarter ends where the next can go on.
    const tips: [Point, Point, Point][] = [
      [
        [-x, 0],
        [1, 0],
        [0, -1],
      ],
      [
        [0, -y],
        [0, 1],
        [1, 0],
      ],
      [
        [x, 0],
        [-1, 0],
        [0, 1],
      ],
      [
        [0, y],
        [0, -1],
        [-1, 0],
      ],
    ];
    return polygon(
      ...tips.flatMap(([[tx, ty], [ix, iy], [sx, sy]]) => {
        const point = (inwards: number, aside: number): Point => [
          x + tx + ix * inwards + sx * aside,
          y + ty + iy * inwards + sy * aside,
        ];
        // Up to the corner where two shafts meet. With w 200, h 100 and half 10, the left arrow
        // goes 90 inwards and ends at (90, 40).
        const room = (ix === 0 ? y : x) - half;
        return [
          point(neck, -half),
          point(neck, -head),
          point(0, 0),
          point(neck, head),
          point(neck, half),
          point(room, half),
        ];
      }),
    );
  },
  stripedRightArrow: (w, h, adjust, m) => {
    // The shaft's thickness is a share of the height here, not of m.
    const [half, neck] = [(adjust("adj1", 50_000) * h) / 2, w - adjust("adj2", 50_000) * m];
    const [top, low] = [h / 2 - half, h / 2 + half];
    const stripe = (from: number, to: number) =>
      polygon([m * from, top], [m * to, top], [m * to, low], [m * from, low]);
    const start = (m * 5) / 32;
    const arrow = polygon(
      [start, top],
      [neck, top],
      [neck, 0],
      [w, h / 2],
      [neck, h],
      [neck, low],
      [start, low],
    );
    // Three separate pieces with equal gaps of m / 32: for m = 96 the stripes cover 0 to 3 and 6
    // to 12, and the arrow begins at 15.
    return `${stripe(0, 1 / 32)} ${stripe(1 / 16, 1 / 8)} ${arrow}`;
  },
};
