/** Between two pages, and behind the last one, in the pixels of the window. */
export interface PageGap {
  gapStart: number;
  gapEnd: number;
}

type Side = Pick<DOMRect, "left" | "right">;
/** The pages that are drawn now, by their place. */
export type DrawnPages = ReadonlyMap<number, { getBoundingClientRect(): Side }>;

/** How far behind the last page somebody may still let go. */
const TRAILING_GAP_PX = 44;

/** Where a page would get in that becomes number `index`, counted from 0; nothing beside a page that isn't drawn. */
export function pageGapBounds(
  index: number,
  container: Side,
  drawn: DrawnPages,
  count: number,
): PageGap | undefined {
  const sideOf = (at: number) => drawn.get(at)?.getBoundingClientRect();
  if (count === 0) return { gapStart: container.left, gapEnd: container.right };
  if (index <= 0) {
    const first = sideOf(0);
    return first && { gapStart: container.left, gapEnd: first.left };
  }
  const before = sideOf(Math.min(index, count) - 1);
  if (!before) return undefined;
  if (index >= count)
    return { gapStart: before.right, gapEnd: Math.min(before.right + TRAILING_GAP_PX, container.right) };
  const after = sideOf(index);
  return after && { gapStart: before.right, gapEnd: after.left };
}

/** The gap between pages in which `x` lies; nothing over a page and far behind the last one. */
export function pageDropIndexAt(
  x: number,
  container: Side,
  drawn: DrawnPages,
  count: number,
): number | undefined {
  if (count === 0) return 0;
  const places = [...drawn.keys()].sort((one, other) => one - other);
  const gaps = new Set(places.flatMap((place) => [place, place + 1]));
  return [...gaps].find((index) => {
    const gap = pageGapBounds(index, container, drawn, count);
    return gap && x >= gap.gapStart && x <= gap.gapEnd;
  });
}
