import type { SlideElementUpdate, SlideLineElement, SlidePoint } from "#protocol/slides/model.ts";

export const ROUTINGS = ["straight", "broken", "broken2", "curve", "cubic"] as const;
/** How a line gets from its start to its end. */
export type LineRouting = (typeof ROUTINGS)[number];

const BENDS = ["broken", "broken2", "curve", "cubic"] as const;

export const routingOf = (line: SlideLineElement): LineRouting =>
  BENDS.find((bend) => line[bend] !== undefined) ?? "straight";

/** Changes a line's way. One that already has such a bend keeps it. */
export function setLineRouting(line: SlideLineElement, routing: LineRouting): SlideElementUpdate {
  const { start, end } = line;
  const [x, y]: SlidePoint = [(start[0] + end[0]) / 2, (start[1] + end[1]) / 2];
  const bends = {
    broken: line.broken ?? [x, y],
    broken2: line.broken2 ?? [x, y],
    curve: line.curve ?? [x, y - Math.max(40, Math.abs(end[0] - start[0]) * 0.2)],
    cubic: line.cubic ?? [
      [x - 40, y - 40],
      [x + 40, y + 40],
    ],
  } satisfies SlideElementUpdate;
  return Object.fromEntries(BENDS.map((bend) => [bend, bend === routing ? bends[bend] : undefined]));
}
