/*
 * Turns shape formulas into SVG paths, either for one shape at a given size or for the menu of
 * shapes to insert. The menu is built once, while the module loads: presets finds each name's
 * formula and view box and draws its path with the formula's default keypoints. FORMULAS and SIZES
 * must therefore stand above shapeMenuPresets, while the hoisted functions presets and all may
 * stand below it.
 */
import { presetShapeFormulas } from "./formulas.ts";

/**
 * The outline of any shape at this size: by its formula, if it has a known one, else as it is stored, else the whole box.
 */
export function getPresetShapePath(
  pathFormula: string | undefined,
  storedPath: string | undefined,
  width: number,
  height: number,
  keypoints?: readonly number[],
): string {
  // Own keys alone count, so a name such as toString is not taken for a formula.
  if (pathFormula && Object.hasOwn(presetShapeFormulas, pathFormula))
    return presetShapeFormulas[pathFormula]!.formula(width, height, keypoints);
  // An empty stored path counts as none. A stored one is returned as it is, not scaled to this
  // width and height.
  return storedPath || `M 0 0 L ${width} 0 L ${width} ${height} L 0 ${height} Z`;
}

export interface ShapeMenuPreset {
  /** The shape's name; its text is `kivslide:insertShape.presets.NAME`. */
  name: string;
  viewBox: [width: number, height: number];
  path: string;
  pathFormula: string;
  keypoints?: number[];
}

export type ShapeMenuCategory = "rect" | "basic" | "basic2" | "arrows" | "stars";

/** Names that aren't those of their formulas. */
const FORMULAS: Readonly<Record<string, string>> = {
  circle: "ellipse",
  rightTriangle: "rtTriangle",
  lightning: "lightningBolt",
  callout: "callout1",
  roundCallout: "callout2",
};
const WIDE: [number, number] = [140, 100];
const TALL: [number, number] = [100, 140];
const EVEN: [number, number] = [100, 100];
const SIZES: Readonly<Record<string, [number, number]>> = {
  ...all(WIDE, "rect roundRect roundRectSingle cutRect ellipse parallelogram trapezoid cloud callout"),
  ...all(WIDE, "roundCallout rightArrow leftArrow leftRightArrow notchedRightArrow"),
  ...all(TALL, "upArrow downArrow upDownArrow"),
};

/** What people choose from, in its order. */
export const shapeMenuPresets: Readonly<Record<ShapeMenuCategory, readonly ShapeMenuPreset[]>> = {
  rect: presets("rect roundRect roundRectSingle cutRect"),
  basic: presets("ellipse circle triangle diamond parallelogram trapezoid pentagon hexagon octagon cross"),
  basic2: presets("rightTriangle heart lightning cloud chevron callout roundCallout"),
  arrows: presets("rightArrow leftArrow upArrow downArrow leftRightArrow upDownArrow notchedRightArrow"),
  stars: presets("star5 star4 star6"),
};

function presets(names: string): ShapeMenuPreset[] {
  return names.split(" ").map((name) => {
    const pathFormula = FORMULAS[name] ?? name;
    const viewBox = SIZES[name] ?? EVEN;
    // A name without a formula throws here, as the module loads. The name circle gives the formula
    // ellipse at 100 by 100, while the name ellipse gives the same formula at 140 by 100.
    const { defaultValue, formula } = presetShapeFormulas[pathFormula]!;
    // The keypoints are copied, so that changing a preset leaves the formula's defaults alone.
    return {
      name,
      viewBox,
      path: formula(...viewBox, defaultValue),
      pathFormula,
      ...(defaultValue.length > 0 && { keypoints: [...defaultValue] }),
    };
  });
}

/**
 * The names of one call share one size array, so it must not be changed in place.
 */
function all(size: [number, number], names: string): Record<string, [number, number]> {
  return Object.fromEntries(names.split(" ").map((name) => [name, size]));
}
