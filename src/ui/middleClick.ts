import type { MouseEvent } from "react";

const isMiddle = ({ button }: MouseEvent) => button === 1;
const keep = (event: MouseEvent) => {
  if (isMiddle(event)) event.preventDefault();
};

/**
 * Does something at a click of the middle button. By itself a browser begins to scroll then, or, on Linux, puts the
 * words that were selected last into whatever has the keyboard.
 */
export const onMiddleClick = (act: () => void) => ({
  onMouseDown: keep,
  onMouseUp: keep,
  onAuxClick: (event: MouseEvent) => {
    if (isMiddle(event)) act();
  },
});
