import { type Box, halfOf, nearestSide, type Pane, WHOLE } from "#src/shell/splitLayout.ts";
import type { SplitSide } from "#src/shell/splits.ts";
import { MAX_SPLIT_TABS } from "#src/shell/useSpaceContextTabsStore.ts";

/** What happens when a dragged tab is let go over the canvas. */
export type TabDrop =
  | { besideTabKey: string; side: SplitSide; box: Box; isAlongAll?: boolean }
  | { blocked: "self" | "full" | "move_to_edge" };

/** How far from its edge a pane is still divided, as a share of its width or height. */
const EDGE = 1 / 3;
/** How far from the edge of all panes a tab comes to stand along them, as a share of the canvas. */
const OUTER_EDGE = 0.04;

interface DropInput {
  /** The pointer's place, as a share of the canvas. */
  x: number;
  y: number;
  panes: readonly Pane[];
  draggedTabKey: string;
}

/** Where a dropped tab goes; nothing where there is no pane. */
export function decideTabDrop({ x, y, panes, draggedTabKey }: DropInput): TabDrop | undefined {
  const pane = panes.find(
    ({ left, top, width, height }) => x >= left && x <= left + width && y >= top && y <= top + height,
  );
  if (!pane) return undefined;
  // a tab that shows already only changes its place
  const others = panes.filter(({ key }) => key !== draggedTabKey);
  const isFull = others.length >= MAX_SPLIT_TABS;
  const outer = nearestSide(WHOLE, x, y);
  if (others.length > 1 && !isFull && outer.distance < OUTER_EDGE)
    return {
      besideTabKey: others[0]!.key,
      side: outer.side,
      box: halfOf(WHOLE, outer.side),
      isAlongAll: true,
    };
  if (pane.key === draggedTabKey) return { blocked: "self" };
  if (isFull) return { blocked: "full" };

  const { side, distance } = nearestSide(pane, x, y);
  // with a single pane every place has a nearest side; among several the middle would be a guess
  if (distance > EDGE && panes.length > 1) return { blocked: "move_to_edge" };
  return { besideTabKey: pane.key, side, box: halfOf(pane, side) };
}
