/*
 * Draws a rectangle given in window coordinates inside its parent element, and nothing when it is
 * null.
 */
import { useLayoutEffect, useRef } from "react";
import type { Box } from "#protocol/slides/boxes.ts";

/** `rect` lies in the window, and is drawn in the canvas. */
export function Marquee({ rect }: { rect: Box | null }) {
  const drawn = useRef<HTMLDivElement>(null);
  // Runs before the browser paints, so the box doesn't flash unplaced. With rect.x 340 and
  // canvas.left 300, left becomes 40px.
  useLayoutEffect(() => {
    const canvas = drawn.current?.parentElement?.getBoundingClientRect();
    if (!rect || !canvas) return;
    Object.assign(drawn.current!.style, {
      left: `${rect.x - canvas.left}px`,
      top: `${rect.y - canvas.top}px`,
      width: `${rect.width}px`,
      height: `${rect.height}px`,
    });
  }, [rect]);
  return (
    rect && <div ref={drawn} className="pointer-events-none absolute z-2 border border-mark bg-mark/10" />
  );
}
