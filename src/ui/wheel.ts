import type { WheelEvent } from "react";

/** As `onWheel` of a row that scrolls sideways: a wheel moves it, too. What moves sideways already scrolls by itself. */
export function scrollByWheel({ currentTarget, deltaX, deltaY }: WheelEvent): void {
  if (Math.abs(deltaY) > Math.abs(deltaX)) currentTarget.scrollBy({ left: deltaY });
}
