import type { CapsulePlacement } from "#src/shell/useUIStore.ts";

export interface Size {
  width: number;
  height: number;
}

export interface Point {
  x: number;
  y: number;
}

export interface OverlayPlace extends Point, Size {
  /** The point within the overlay from where it grows. */
  transformOrigin: Point;
  transformOriginCss: string;
}

/** Between the capsule, or the conversation, and the edges of the files. */
export const MARGIN_PX = 16;
/** The room below the capsule: there, presentations have their zoom and tables their sums. */
export const FOOTER_PX = 48;
/** How far somebody throws the capsule, in milliseconds of its speed. */
const THROW_MS = 120;

/** The upper left corner of the capsule. */
export function capsuleAt({ side, yRatio }: CapsulePlacement, capsule: Size, viewport: Size): Point {
  const room = Math.max(0, viewport.height - capsule.height - MARGIN_PX - FOOTER_PX);
  return {
    x: side === "left" ? MARGIN_PX : Math.max(0, viewport.width - capsule.width - MARGIN_PX),
    y: MARGIN_PX + yRatio * room,
  };
}

/** Where the capsule comes to rest once somebody lets it go there. */
export function placementAt(at: Point, velocity: Point, capsule: Size, viewport: Size): CapsulePlacement {
  const middle = at.x + velocity.x * THROW_MS + capsule.width / 2;
  const room = viewport.height - capsule.height - MARGIN_PX - FOOTER_PX;
  const yRatio = room > 0 ? (at.y + velocity.y * THROW_MS - MARGIN_PX) / room : 1;
  return {
    side: middle < viewport.width / 2 ? "left" : "right",
    yRatio: Math.min(Math.max(yRatio, 0), 1),
  };
}

/** The size of the overlay, which gets smaller in a small window. */
export const overlaySizeIn = ({ width, height }: Size): Size => ({
  width: Math.min(420, Math.max(1, width - 48)),
  height: Math.min(560, Math.max(1, height - 140)),
});

/** The conversation grows out of its capsule, and stays within the files. */
export function placeAgentChatOverlay(
  viewport: Size,
  overlaySize: Size,
  capsuleRect: Point & Size,
  side: CapsulePlacement["side"],
  safeMargin = MARGIN_PX,
): OverlayPlace {
  const width = Math.min(overlaySize.width, viewport.width - 2 * safeMargin);
  const height = Math.min(overlaySize.height, viewport.height - 2 * safeMargin);
  const anchor = {
    x: side === "left" ? capsuleRect.x : capsuleRect.x + capsuleRect.width,
    y: capsuleRect.y + capsuleRect.height / 2,
  };
  const within = (at: number, length: number, all: number) =>
    Math.min(Math.max(at, safeMargin), Math.max(safeMargin, all - length - safeMargin));
  const x = within(side === "left" ? anchor.x : anchor.x - width, width, viewport.width);
  const y = within(anchor.y - height / 2, height, viewport.height);
  const transformOrigin = {
    x: Math.min(Math.max(anchor.x - x, 0), width),
    y: Math.min(Math.max(anchor.y - y, 0), height),
  };
  const transformOriginCss = `${transformOrigin.x}px ${transformOrigin.y}px`;
  return { x, y, width, height, transformOrigin, transformOriginCss };
}
