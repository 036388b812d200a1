import type { Box } from "./targets.ts";

export const CARD_WIDTH = 320;
const MARGIN = 16;
const GAP = 14;
/** The card stands a little above its element's middle, and leaves room for its own height. */
const RISE = 90;
const ROOM_BELOW = 210;

interface Size {
  width: number;
  height: number;
}

/** Where the card stands beside its element; nothing when it belongs in the middle of the window. */
export function placeOnboardingCard(box: Box | null, window: Size): { left: number; top: number } | null {
  if (!box) return null;
  const rightEdge = window.width - MARGIN;
  const leftOfBox = box.left - GAP - CARD_WIDTH;
  const top = Math.max(MARGIN, Math.min(box.top + box.height / 2 - RISE, window.height - ROOM_BELOW));
  if (box.right + GAP + CARD_WIDTH <= rightEdge) return { left: box.right + GAP, top };
  if (leftOfBox >= MARGIN) return { left: leftOfBox, top };
  return { left: Math.max(MARGIN, Math.min(box.left, rightEdge - CARD_WIDTH)), top };
}
