/*
 * Reads an SVG path into steps with absolute places, keeping the current point and the start of
 * the current subpath as it goes. Relative letters, H and V are resolved on the way, so callers
 * meet only moves, lines, curves and closings. One unusable command gives up the whole path rather
 * than a part of it.
 */
import type { GeometryPoint } from "./writer/settings.ts";

const TOKEN = /[a-z]|[-+]?(?:\d+\.?\d*|\.\d+)(?:e[-+]?\d+)?/gi;
const COUNTS: Readonly<Record<string, number>> = { M: 2, L: 2, H: 1, V: 1, C: 6, Q: 4, Z: 0 };

/** The steps of a path in absolute places. Nothing for one with arcs, or that breaks off. */
export function parseSvgPathCommands(d: string): GeometryPoint[] | undefined {
  const tokens = d.match(TOKEN) ?? [];
  const steps = new Array<GeometryPoint>();
  let [x, y, startX, startY] = [0, 0, 0, 0];
  for (let at = 0; at < tokens.length;) {
    const letter = tokens[at++]!;
    const command = letter.toUpperCase();
    const count = COUNTS[command];
    if (count === undefined) return undefined;
    if (count === 0) {
      steps.push({ type: "close" });
      [x, y] = [startX, startY];
      // numbers after it belong to nothing
      if (at < tokens.length && !/[a-z]/i.test(tokens[at]!)) return undefined;
      continue;
    }
    let isFirst = true;
    // A letter may be followed by several sets of numbers. After M, further pairs are lines: "M0 0
    // 10 0" is a move and a line.
    do {
      const numbers = tokens.slice(at, at + count).map(Number);
      if (numbers.length < count || !numbers.every(Number.isFinite)) return undefined;
      at += count;
      const [fromX, fromY] = letter === command ? [0, 0] : [x, y];
      // V has one number, which at place 0 would be taken for an x. From (10, 20), "v5" must give
      // 25, not 15.
      const values = numbers.map((value, place) =>
        command === "V" ? value + fromY : value + (place % 2 === 0 ? fromX : fromY),
      );
      const [a = 0, b = 0, c = 0, e = 0] = values;
      if (command === "H") x = a;
      else if (command === "V") y = a;
      else [x, y] = [values.at(-2)!, values.at(-1)!];
      if (command === "C") steps.push({ type: "cubic", x, y, x1: a, y1: b, x2: c, y2: e });
      else if (command === "Q") steps.push({ type: "quadratic", x, y, x1: a, y1: b });
      else if (command === "M" && isFirst) {
        steps.push({ type: "move", x, y });
        [startX, startY] = [x, y];
      } else steps.push({ type: "line", x, y });
      isFirst = false;
    } while (at < tokens.length && !/^[a-z]$/i.test(tokens[at]!));
  }
  return steps.length > 0 ? steps : undefined;
}
