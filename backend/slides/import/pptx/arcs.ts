import { roundTo } from "#protocol/slides/units.ts";

/** A point in the path of an SVG. */
export const at = (x: number, y: number): string => `${roundTo(x)} ${roundTo(y)}`;

/**
 * A piece of an ellipse as curves, from where the pen is, since files of other programs know no arcs. Degrees clockwise from
 * the right. Its end is answered, too.
 */
export function arcFrom(
  [x, y]: readonly [number, number],
  [rx, ry]: readonly [number, number],
  start: number,
  sweep: number,
): { path: string; end: [number, number] } {
  const radians = (degrees: number) => (degrees * Math.PI) / 180;
  const [from, whole] = [radians(start), radians(Math.min(360, Math.max(-360, sweep)))];
  const middle = [x - rx * Math.cos(from), y - ry * Math.sin(from)] as const;
  const pieces = Math.max(1, Math.ceil(Math.abs(whole) / (Math.PI / 2)));
  const step = whole / pieces;
  const pull = (4 / 3) * Math.tan(step / 4);
  const on = (angle: number, along = 0): [number, number] => [
    middle[0] + rx * (Math.cos(angle) - along * Math.sin(angle)),
    middle[1] + ry * (Math.sin(angle) + along * Math.cos(angle)),
  ];
  const curves = Array.from({ length: pieces }, (_, piece) => {
    const [begin, end] = [from + piece * step, from + (piece + 1) * step];
    return `C ${at(...on(begin, pull))}, ${at(...on(end, -pull))}, ${at(...on(end))}`;
  });
  return { path: curves.join(" "), end: on(from + whole) };
}
