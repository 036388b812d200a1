import { normalizeRoundRectRadii } from "./formulas.ts";
import { ooxmlShapeFromPreset } from "./names.ts";

/** How office files say how pointed, thick or round a shape is: by these names, in hundred thousandths. */
export interface AdjustedShape {
  shape: string;
  adjustments: Readonly<Record<string, number>>;
}

interface Adjustment {
  name: string;
  /** They count the thickness of a shaft, we the room beside it. */
  isShaft?: true;
}

const ONE: readonly Adjustment[] = [{ name: "adj" }];
const ARROW: readonly Adjustment[] = [{ name: "adj1", isShaft: true }, { name: "adj2" }];

/** One for each keypoint. Shapes that aren't named here have none, or are drawn otherwise in office programs. */
const ADJUSTMENTS: Readonly<Record<string, readonly Adjustment[]>> = {
  triangle: ONE,
  parallelogram: ONE,
  trapezoid: ONE,
  hexagon: ONE,
  octagon: ONE,
  chevron: ONE,
  plus: ONE,
  round1Rect: ONE,
  snip2DiagRect: [{ name: "adj2" }],
  rightArrow: ARROW,
  leftArrow: ARROW,
  upArrow: ARROW,
  downArrow: ARROW,
  leftRightArrow: ARROW,
  upDownArrow: ARROW,
  notchedRightArrow: ARROW,
};
const WHOLE = 100_000;
const SAME = 0.0005;

/** Nothing for a shape that only its outline can tell. */
export function adjustedShapeOf(
  pathFormula: string | undefined,
  keypoints: readonly number[] | undefined,
): AdjustedShape | undefined {
  if (pathFormula === "roundRect") return roundedShape(normalizeRoundRectRadii(keypoints));
  const shape = ooxmlShapeFromPreset(pathFormula);
  // the speech bubbles of office files are a box with a line
  if (!shape || shape.startsWith("callout")) return undefined;
  const values = (ADJUSTMENTS[shape] ?? []).flatMap(({ name, isShaft }, at) => {
    const keypoint = keypoints?.[at];
    return keypoint === undefined ? [] : [[name, inFile(isShaft ? 1 - 2 * keypoint : keypoint)] as const];
  });
  return { shape, adjustments: Object.fromEntries(values) };
}

const inFile = (share: number) => Math.round(share * WHOLE);

function roundedShape([topLeft = 0, bottomLeft = 0, bottomRight = 0, topRight = 0]: readonly number[]):
  | AdjustedShape
  | undefined {
  const isSame = (one: number, other: number) => Math.abs(one - other) < SAME;
  const [adj1, adj2] = [inFile(topLeft), inFile(bottomLeft)];
  if (isSame(topLeft, topRight) && isSame(bottomLeft, bottomRight))
    return isSame(topLeft, bottomLeft)
      ? { shape: "roundRect", adjustments: { adj: adj1 } }
      : { shape: "round2SameRect", adjustments: { adj1, adj2 } };
  if (isSame(topLeft, bottomRight) && isSame(topRight, bottomLeft))
    return { shape: "round2DiagRect", adjustments: { adj1, adj2 } };
  return undefined;
}

/** The same way back, for a shape of an office file. Nothing where it says none, so that the shape's own ones hold. */
export function keypointsOfShape(
  shape: string,
  adjustments: Readonly<Record<string, number>>,
): number[] | undefined {
  const share = (name: string, standard: number) => (adjustments[name] ?? standard) / WHOLE;
  if (shape === "roundRect") return Array.from({ length: 4 }, () => share("adj", 16_667));
  if (shape === "round2SameRect" || shape === "round2DiagRect") {
    const [first, second] = [share("adj1", 16_667), share("adj2", 0)];
    return shape === "round2SameRect" ? [first, second, second, first] : [first, second, first, second];
  }
  const known = ADJUSTMENTS[shape];
  if (!known?.some(({ name }) => name in adjustments)) return undefined;
  return known.map(({ name, isShaft }) => {
    const value = share(name, STANDARD[shape] ?? 50_000);
    return isShaft ? (1 - value) / 2 : value;
  });
}

/** What office programs take where a file says nothing; 50,000 for all others. */
const STANDARD: Readonly<Record<string, number>> = {
  parallelogram: 25_000,
  trapezoid: 25_000,
  hexagon: 25_000,
  octagon: 29_289,
  plus: 25_000,
  round1Rect: 16_667,
  snip2DiagRect: 16_667,
};
