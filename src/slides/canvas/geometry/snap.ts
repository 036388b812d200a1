import type { Box, Point } from "#protocol/slides/boxes.ts";

/** Something to align with: an edge or the middle of a box, and how far the boxes reach that lie there. */
export interface Stop {
  at: number;
  from: number;
  to: number;
}

/** The lines at which moved things stop, in their order. */
export interface Stops {
  /** Upright lines to which elements snap. */
  x: Stop[];
  /** Level lines to which elements snap. */
  y: Stop[];
}

/** A line that shows what something is aligned with. */
export interface Guide extends Stop {
  axis: "x" | "y";
}

export interface SnapRules {
  stops?: Stops | undefined;
  gridSize?: number | undefined;
  /** How near something must be to stop, in pixels of the page. */
  reach: number;
}

const SAME = 0.05;

/** The lines to which elements snap, worked out once when a gesture begins. */
export const stopsOf = (boxes: readonly Box[]): Stops => ({
  x: merged(
    boxes.flatMap(({ x, width, y, height }) =>
      [x, x + width / 2, x + width].map((at) => ({ at, from: y, to: y + height })),
    ),
  ),
  y: merged(
    boxes.flatMap(({ x, width, y, height }) =>
      [y, y + height / 2, y + height].map((at) => ({ at, from: x, to: x + width })),
    ),
  ),
});

function merged(stops: Stop[]): Stop[] {
  const joined: Stop[] = [];
  for (const stop of stops.sort((a, b) => a.at - b.at)) {
    const last = joined.at(-1);
    if (!last || stop.at - last.at > SAME) joined.push(stop);
    else joined[joined.length - 1] = { ...last, ...reachOf(last, stop) };
  }
  return joined;
}

const reachOf = (a: Pick<Stop, "from" | "to">, b: Pick<Stop, "from" | "to">) => ({
  from: Math.min(a.from, b.from),
  to: Math.max(a.to, b.to),
});

/** How far a box has to go on for its edges or middle to be aligned. Without anything near, the grid catches its corner. */
export function snapMove(box: Box, { stops, gridSize, reach }: SnapRules): Point {
  const { x, y, width, height } = box;
  return {
    x: snapAxis([x, x + width / 2, x + width], x, stops?.x, gridSize, reach),
    y: snapAxis([y, y + height / 2, y + height], y, stops?.y, gridSize, reach),
  };
}

/** The same for one point, of which a direction may be left alone. */
export function snapPoint({ x, y }: Partial<Point>, { stops, gridSize, reach }: SnapRules): Point {
  return {
    x: x === undefined ? 0 : snapAxis([x], x, stops?.x, gridSize, reach),
    y: y === undefined ? 0 : snapAxis([y], y, stops?.y, gridSize, reach),
  };
}

function snapAxis(
  places: readonly number[],
  corner: number,
  stops: readonly Stop[] = [],
  gridSize: number | undefined,
  reach: number,
): number {
  let nearest = Infinity;
  for (const place of places) {
    const after = firstFrom(stops, place);
    for (const stop of [stops[after - 1], stops[after]]) {
      const way = stop ? stop.at - place : Infinity;
      if (Math.abs(way) < Math.abs(nearest)) nearest = way;
    }
  }
  if (Math.abs(nearest) <= reach) return nearest;
  if (!gridSize || !(gridSize > 0)) return 0;
  const toGrid = Math.round(corner / gridSize) * gridSize - corner;
  return Math.abs(toGrid) <= reach ? toGrid : 0;
}

/** The place of the first stop that doesn't lie before. */
function firstFrom(stops: readonly Stop[], place: number): number {
  let [low, high] = [0, stops.length];
  while (low < high) {
    const middle = (low + high) >> 1;
    if (stops[middle]!.at < place) low = middle + 1;
    else high = middle;
  }
  return low;
}

/** All lines on which a box lies now, as long as it and those that it is aligned with. */
export function guidesAt({ x, y, width, height }: Box, stops: Stops | undefined): Guide[] {
  if (!stops) return [];
  const find = (axis: "x" | "y", places: readonly number[], own: Pick<Stop, "from" | "to">): Guide[] =>
    [...new Set(places)].flatMap((place) => {
      const stop = stops[axis][firstFrom(stops[axis], place - SAME)];
      return stop && stop.at - place <= SAME ? [{ axis, at: stop.at, ...reachOf(stop, own) }] : [];
    });
  return [
    ...find("x", [x, x + width / 2, x + width], { from: y, to: y + height }),
    ...find("y", [y, y + height / 2, y + height], { from: x, to: x + width }),
  ];
}
