import { type Box, halfOf, nearestSide, type Pane } from "#src/shell/splitLayout.ts";
import type { SplitSide } from "#src/shell/splits.ts";
import { MAX_SPLIT_TABS } from "#src/shell/useSpaceContextTabsStore.ts";

/** What happens when a dragged tab is let go over the canvas. */
export type TabDrop =
  | { besideTabKey: string; side: SplitSide; box: Box }
  | { blocked: "self" | "full" | "move_to_edge" };

/** How far from its edge a pane is still divided, as a share of its width or height. */
const EDGE = 1 / 3;

interface DropInput {
  /** The pointer's place, as a share of the canvas. */
  x: number;
  y: number;
  panes: readonly Pane[];
  draggedTabKey: string;
}

/** Nothing where there is no pane. */
export function decideTabDrop({ x, y, panes, draggedTabKey }: DropInput): TabDrop | undefined {
  const pane = panes.find(
    ({ left, top, width, height }) => x >= left && x <= left + width && y >= top && y <= top + height,
  );
  if (!pane) return undefined;
  if (pane.key === draggedTabKey) return { blocked: "self" };
  // a tab that shows already only changes its place
  const isNew = !panes.some(({ key }) => key === draggedTabKey);
  if (isNew && panes.length >= MAX_SPLIT_TABS) return { blocked: "full" };

  const { side, distance } = nearestSide(pane, x, y);
  // with a single pane every place has a nearest side; among several the middle would be a guess
  if (distance > EDGE && panes.length > 1) return { blocked: "move_to_edge" };
  return { besideTabKey: pane.key, side, box: halfOf(pane, side) };
}
