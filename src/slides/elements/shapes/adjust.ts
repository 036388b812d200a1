import type { KeypointAnchor, PresetShapeFormula } from "#protocol/slides/shapes/formulas.ts";

/** What a handle of a shape is asked: its place for a value, and the value after a movement. */

interface Size {
  width: number;
  height: number;
}

const shorter = ({ width, height }: Size) => Math.max(1, Math.min(width, height));

export const anchorOf = ({ relative }: PresetShapeFormula, index: number): KeypointAnchor =>
  relative?.[index] ?? "left";

/** The middle of a shape's handle, in the frame of the shape. */
export function handlePlace(anchor: KeypointAnchor, value: number, size: Size): [x: number, y: number] {
  const { width: w, height: h } = size;
  const away = value * shorter(size);
  switch (anchor) {
    case "right":
      return [w - value * w, h / 2];
    case "top":
      return [w / 2, value * h];
    case "bottom":
      return [w / 2, h - value * h];
    case "topLeft":
      return [away, away];
    case "topRight":
      return [w - away, away];
    case "bottomRight":
      return [w - away, h - away];
    case "bottomLeft":
      return [away, h - away];
    default:
      return [value * w, h / 2];
  }
}

/** `dx` and `dy` are pixels of the page. */
export function adjustedValue(
  formula: PresetShapeFormula,
  index: number,
  value: number,
  [dx, dy]: readonly [dx: number, dy: number],
  size: Size,
): number {
  const both = 2 * shorter(size);
  const change: Record<KeypointAnchor, number> = {
    left: dx / size.width,
    right: -dx / size.width,
    top: dy / size.height,
    bottom: -dy / size.height,
    topLeft: (dx + dy) / both,
    topRight: (dy - dx) / both,
    bottomRight: (-dx - dy) / both,
    bottomLeft: (dx - dy) / both,
  };
  const [least, most] = formula.range?.[index] ?? [0, 1];
  return Math.min(most, Math.max(least, value + change[anchorOf(formula, index)]));
}
