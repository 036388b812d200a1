/** Dots that run along an outline, which turns into the next one: something is taking shape. */

export interface Dot {
  x: number;
  y: number;
  r: number;
}

/** How far an outline lies from the middle, by the angle, in parts of the picture's size. */
type Outline = (angle: number) => number;

const OUTLINES: readonly Outline[] = [
  () => 0.34,
  // a square, a flower, a triangle
  (angle) => 0.28 / Math.max(Math.abs(Math.cos(angle)), Math.abs(Math.sin(angle))),
  (angle) => 0.31 * (1 + 0.16 * Math.cos(5 * angle)),
  (angle) => 0.2 / Math.cos(((angle + Math.PI / 2) % THIRD) - THIRD / 2),
];
const THIRD = (2 * Math.PI) / 3;

/** Seconds that an outline stays, with its change into the next one at the end. */
const PERIOD = 2.4;
const CHANGE = 0.9;
const SAMPLES = 160;
const DOTS = 34;

/** The dots of the orb in a square of this size, at a time in seconds. */
export function iconMorphField(size: number, time: number): Dot[] {
  const cycle = time % (PERIOD * OUTLINES.length);
  const place = Math.floor(cycle / PERIOD);
  const within = cycle % PERIOD;
  const progress = eased(Math.max(0, (within - (PERIOD - CHANGE)) / CHANGE));
  const [now, next] = [OUTLINES[place]!, OUTLINES[(place + 1) % OUTLINES.length]!];
  const breath = 1 + 0.02 * Math.sin(3.1 * within);
  const points = Array.from({ length: SAMPLES }, (_, sample) => {
    const angle = (sample / SAMPLES) * 2 * Math.PI;
    const radius = (now(angle) * (1 - progress) + next(angle) * progress) * breath;
    return [radius * Math.cos(angle), radius * Math.sin(angle)] as const;
  });
  return evenly(points, DOTS).map(([x, y]) => ({
    x: size * (0.5 + x),
    y: size * (0.5 + y),
    r: Math.max(0.35, 0.021 * 1.35 * size),
  }));
}

const eased = (part: number) => part * part * (3 - 2 * part);

type Point = readonly [x: number, y: number];

/** So many points at equal distances along a closed line. */
function evenly(line: readonly Point[], count: number): Point[] {
  const lengths = line.map(([x, y], place) => {
    const [nextX, nextY] = line[(place + 1) % line.length]!;
    return Math.hypot(nextX - x, nextY - y);
  });
  const step = lengths.reduce((sum, length) => sum + length, 0) / count;
  const found: Point[] = [];
  let [place, passed] = [0, 0];
  for (let dot = 0; dot < count; dot++) {
    while (place < line.length - 1 && passed + lengths[place]! < dot * step) passed += lengths[place++]!;
    const part = lengths[place]! > 0 ? (dot * step - passed) / lengths[place]! : 0;
    const [[x, y], [nextX, nextY]] = [line[place]!, line[(place + 1) % line.length]!];
    found.push([x + (nextX - x) * part, y + (nextY - y) * part]);
  }
  return found;
}
