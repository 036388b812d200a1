import type { SlideElement } from "#protocol/slides/model.ts";
import { type Box, getElementBounds } from "#protocol/slides/boxes.ts";

export type MarqueeResult = { type: "select"; ids: string[] } | { type: "clear" } | { type: "noop" };

export interface MarqueeQuestion {
  elements: readonly SlideElement[];
  /** The rectangle that was drawn, on the page. */
  selectionInCanvas: Box;
  prevSelectedIds: readonly string[];
  /** Whether the frame adds to what is selected, and takes away what was. */
  appendMode: boolean;
}

/** What lies in the rectangle as a whole: a picture behind all else isn't caught with it. */
export function resolveMarqueeSelection({
  elements,
  selectionInCanvas,
  prevSelectedIds,
  appendMode,
}: MarqueeQuestion): MarqueeResult {
  const caught = new Set(
    elements.filter(
      (element) =>
        !element.locked &&
        element.visible !== false &&
        contains(selectionInCanvas, getElementBounds(element)),
    ),
  );
  // a group counts only with all that belongs to it
  const broken = new Set(elements.filter((element) => !caught.has(element)).map(({ groupId }) => groupId));
  const ids = [...caught].filter(({ groupId }) => !groupId || !broken.has(groupId)).map(({ id }) => id);
  if (ids.length === 0) return { type: appendMode ? "noop" : "clear" };
  if (!appendMode) return { type: "select", ids };
  const others = prevSelectedIds.filter((id) => !ids.includes(id));
  return { type: "select", ids: [...others, ...ids.filter((id) => !prevSelectedIds.includes(id))] };
}

const contains = (outer: Box, inner: Box): boolean =>
  inner.x >= outer.x &&
  inner.y >= outer.y &&
  inner.x + inner.width <= outer.x + outer.width &&
  inner.y + inner.height <= outer.y + outer.height;
