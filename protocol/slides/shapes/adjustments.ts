import { normalizeRoundRectRadii, presetShapeFormulas } from "./formulas.ts";
import { ooxmlShapeFromPreset } from "./names.ts";

/** How office files say how pointed, thick or round a shape is: by these names, in hundred thousandths. */
export interface AdjustedShape {
  shape: string;
  adjustments: Readonly<Record<string, number>>;
}

interface Adjustment {
  name: string;
  /** What office programs take where a file says nothing. */
  standard: number;
  /** Whether office programs count the thickness of a shaft here, where we count the room beside it. */
  isShaft?: true;
}

const one = (standard: number, name = "adj"): readonly Adjustment[] => [{ name, standard }];
const ARROW: readonly Adjustment[] = [
  { name: "adj1", standard: 50_000, isShaft: true },
  { name: "adj2", standard: 50_000 },
];

/**
 * How shapes are adjusted, one entry for each keypoint. Shapes that aren't named here have none, or are drawn otherwise
 * in office programs.
 */
const ADJUSTMENTS: ReadonlyMap<string, readonly Adjustment[]> = new Map(
  Object.entries({
    triangle: one(50_000),
    parallelogram: one(25_000),
    trapezoid: one(25_000),
    hexagon: one(25_000),
    octagon: one(29_289),
    chevron: one(50_000),
    plus: one(25_000),
    round1Rect: one(16_667),
    snip2DiagRect: one(16_667, "adj2"),
    rightArrow: ARROW,
    leftArrow: ARROW,
    upArrow: ARROW,
    downArrow: ARROW,
    leftRightArrow: ARROW,
    upDownArrow: ARROW,
    notchedRightArrow: ARROW,
  }),
);
const WHOLE = 100_000;
const SAME = 0.0005;

/** The standard shape with its settings; nothing for a shape that only its outline can tell. */
export function adjustedShapeOf(
  pathFormula: string | undefined,
  keypoints: readonly number[] | undefined,
): AdjustedShape | undefined {
  if (pathFormula === "roundRect") return roundedShape(normalizeRoundRectRadii(keypoints));
  const shape = ooxmlShapeFromPreset(pathFormula);
  // the speech bubbles of office files are a box with a line
  if (!shape || shape.startsWith("callout")) return undefined;
  const { defaultValue } = presetShapeFormulas[pathFormula!]!;
  const values = (ADJUSTMENTS.get(shape) ?? []).map(({ name, isShaft }, at) => {
    const keypoint = keypoints?.[at] ?? defaultValue[at]!;
    return [name, inFile(isShaft ? 1 - 2 * keypoint : keypoint)] as const;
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
  if ([topLeft, bottomLeft, bottomRight].every((corner) => isSame(corner, 0)))
    return { shape: "round1Rect", adjustments: { adj: inFile(topRight) } };
  return undefined;
}

/** The same way back, for a shape of an office file. `shareOf` answers what the file says of it, else the standard. */
export function keypointsOfShape(
  shape: string,
  shareOf: (adjustment: string, standard: number) => number,
): number[] | undefined {
  const [only, first, second] = [shareOf("adj", 16_667), shareOf("adj1", 16_667), shareOf("adj2", 0)];
  if (shape === "roundRect") return [only, only, only, only];
  // comes back as a rectangle whose corners can all be drawn
  if (shape === "round1Rect") return [0, 0, 0, only];
  if (shape === "round2SameRect") return [first, second, second, first];
  if (shape === "round2DiagRect") return [first, second, first, second];
  return ADJUSTMENTS.get(shape)?.map(({ name, standard, isShaft }) => {
    const share = shareOf(name, standard);
    return isShaft ? (1 - share) / 2 : share;
  });
}
