import type { WheelEvent } from "react";

/**
 * Has a wheel move a row that scrolls sideways, too, as its `onWheel`. What moves sideways already scrolls by itself.
 */
export function scrollByWheel({ currentTarget, deltaX, deltaY }: WheelEvent): void {
  if (Math.abs(deltaY) > Math.abs(deltaX)) currentTarget.scrollBy({ left: deltaY });
}
