/*
 * Works out how far words must stay from the sides of a shape's box so that they lie within its
 * outline. wordsAreaOf looks up a rule by the formula's name and hands it the box, the keypoints
 * and the shorter side, by which the rules multiply keypoints to get pixels. Shapes without a rule
 * get the whole box.
 */
import { presetShapeFormulas } from "./formulas.ts";

/** Pixels from each side of a shape's box. */
export interface Inset {
  top: number;
  right: number;
  bottom: number;
  left: number;
}

type Area = (width: number, height: number, keypoints: readonly number[], shorter: number) => Inset;

const even = (across: number, down = across): Inset => ({
  top: down,
  right: across,
  bottom: down,
  left: across,
});
/** A part that grows with the shape alone. */
const shares =
  (top: number, right: number, bottom: number, left: number): Area =>
  (w, h) => ({ top: top * h, right: right * w, bottom: bottom * h, left: left * w });

/** How far a square reaches into a round corner. */
const IN_CORNER = 0.29289;
/**
 * Half of IN_CORNER, since an ellipse's radii are half of its box. A box of 200 by 100 loses 29.29
 * at the left and right and 14.645 at the top and bottom.
 */
const IN_ELLIPSE = 0.14645;

/** The area of an arrow's words: in the shaft, and as far into the head as it has room there. */
const intoHead = (breadth: number, edge: number, head: number) =>
  breadth > 0 ? head - (edge * head) / (breadth / 2) : head;

const AREAS: ReadonlyMap<string, Area> = new Map(
  Object.entries<Area>({
    // The largest radius counts for all four sides, so the area stays centred even if the corners
    // differ.
    roundRect: (_w, _h, radii, m) => even(Math.max(...radii) * m * IN_CORNER),
    roundRectSingle: (_w, _h, [radius = 0], m) => ({ ...even(0), right: radius * m * IN_CORNER }),
    // The middle of a slanted cut lies half the cut from both sides: a cut of 0.2 in a box of 200
    // by 100 takes 20 off the corner and insets by 10.
    cutRect: (_w, _h, [cut = 0], m) => even((cut * m) / 2),
    octagon: (_w, _h, [cut = 0], m) => even((cut * m) / 2),
    ellipse: (w, h) => even(w * IN_ELLIPSE, h * IN_ELLIPSE),
    diamond: (w, h) => even(w / 4, h / 4),
    triangle: (w, h, [top = 0.5]) => ({
      top: h / 2,
      right: w / 2 - (top * w) / 2,
      bottom: 0,
      left: (top * w) / 2,
    }),
    rtTriangle: shares(7 / 12, 5 / 12, 1 / 12, 1 / 12),
    // Without a slant the inset is a twelfth of each side. A share of 0.5 at 200 by 100 gives (1 +
    // 250 / 200) / 12 = 0.1875, so 37.5 across and 18.75 down.
    parallelogram: (w, h, [share = 0], m) => {
      const inset = (1 + (5 * share * m) / w) / 12;
      return even(inset * w, inset * h);
    },
    trapezoid: (w, h, [share = 0], m) => {
      const inset = (share * m) / (w / 2) / 3;
      return { ...even(inset * w), top: inset * h, bottom: 0 };
    },
    pentagon: shares(0.236, 0.191, 0, 0.191),
    // There are just two insets: the larger one applies once the slanted part is wider than a
    // quarter of the box.
    hexagon: (w, h, [share = 0], m) => {
      const inset = (share * m) / (w / 2) > 0.5 ? 5 / 24 : 1 / 6;
      return even(inset * w, inset * h);
    },
    star4: shares(0.412, 0.412, 0.412, 0.412),
    star5: shares(0.382, 0.309, 0.236, 0.309),
    star6: shares(0.25, 0.25, 0.25, 0.25),
    // With edge 0.25 and head 0.5 at 200 by 100, top and bottom are 25 and the right is 50 - 25 *
    // 50 / 50 = 25, halfway into the head.
    rightArrow: (_w, h, [edge = 0, head = 0], m) => ({
      ...even(0, edge * h),
      right: intoHead(h, edge * h, head * m),
    }),
    // The left gets the same inset as the right, which leaves room for the notch.
    notchedRightArrow: (_w, h, [edge = 0, head = 0], m) => {
      const right = intoHead(h, edge * h, head * m);
      return { ...even(right, edge * h) };
    },
    leftArrow: (_w, h, [edge = 0, head = 0], m) => ({
      ...even(0, edge * h),
      left: intoHead(h, edge * h, head * m),
    }),
    upArrow: (w, _h, [edge = 0, head = 0], m) => ({
      ...even(edge * w, 0),
      top: intoHead(w, edge * w, head * m),
    }),
    downArrow: (w, _h, [edge = 0, head = 0], m) => ({
      ...even(edge * w, 0),
      bottom: intoHead(w, edge * w, head * m),
    }),
    leftRightArrow: (_w, h, [edge = 0, head = 0], m) => even(intoHead(h, edge * h, head * m), edge * h),
    upDownArrow: (w, _h, [edge = 0, head = 0], m) => even(edge * w, intoHead(w, edge * w, head * m)),
    // If both points together take the whole width or more, nothing would be left between them, so
    // the inset is dropped.
    chevron: (w, _h, [share = 0], m) => even(w > 2 * share * m ? share * m : 0, 0),
    heart: shares(1 / 4, 1 / 6, 1 / 3, 1 / 6),
    lightningBolt: shares(0.344, 0.356, 0.339, 0.405),
    cloud: shares(0.151, 0.209, 0.197, 0.138),
    // Words go into the longer bar: the level one if the box is wider than high, else the upright
    // one, also in a square.
    cross: (w, h, [cut = 0], m) => (w > h ? even(0, cut * m) : even(cut * m, 0)),
  }),
);

/** What office programs keep free between a shape's box and the part in which its words lie. */
export function wordsAreaOf(
  pathFormula: string | undefined,
  keypoints: readonly number[] | undefined,
  width: number,
  height: number,
): Inset {
  const area = AREAS.get(pathFormula ?? "");
  // Written as "not above zero" so that NaN is caught too; some rules divide by the width.
  if (!area || !(width > 0) || !(height > 0)) return even(0);
  // An empty list is kept and does not bring in the defaults. Each name in AREAS needs an entry
  // among the formulas, or this throws when keypoints are missing.
  const values = keypoints ?? presetShapeFormulas[pathFormula!]!.defaultValue;
  return area(width, height, values, Math.min(width, height));
}
