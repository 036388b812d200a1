/** How many cards stand side by side, from the widest: for at least so many pixels. */
const BREAKPOINTS = [
  [1536, 6],
  [1280, 5],
  [1024, 4],
  [768, 3],
  [640, 2],
] as const;

const MORE_FOR_SIZE: Readonly<Record<string, number>> = { small: 1, large: -1 };

/** How many cards stand side by side. Whatever is no size counts as medium. */
export function galleryColumnCount(width: number, size?: unknown): number {
  const columns = BREAKPOINTS.find(([least]) => width >= least)?.[1] ?? 1;
  return Math.max(1, columns + (MORE_FOR_SIZE[String(size)] ?? 0));
}
