/*
 * Tells whether a point lies in a box, its four edges included.
 */
import type { Box } from "../engine/types.ts";

export function isWithinBox(point: { x: number; y: number }, { x, y, width, height }: Box): boolean {
  return point.x >= x && point.x <= x + width && point.y >= y && point.y <= y + height;
}
