import type { MouseEvent } from "react";
import { type Point, turned } from "#protocol/slides/boxes.ts";
import type { SlideElement } from "#protocol/slides/model.ts";

type Turned = Pick<SlideElement, "rotate" | "flipH" | "flipV">;

/** What a way on the screen comes to along the sides of an element on a page of that zoom. */
export function wayAlong({ rotate, flipH, flipV }: Turned, [dx, dy]: [number, number], zoom: number): Point {
  const way = { x: (flipH ? -dx : dx) / zoom, y: (flipV ? -dy : dy) / zoom };
  return rotate ? turned(way, -rotate) : way;
}

/**
 * Tells how far the mouse has gone along the sides of an element since it was pressed there, in pixels of the page, until it
 * is released anywhere.
 */
export function followMouse(
  { clientX, clientY }: Pick<MouseEvent, "clientX" | "clientY">,
  element: Turned,
  zoom: number,
  move: (dx: number, dy: number) => void,
  end?: (hasMoved: boolean) => void,
): void {
  const listening = new AbortController();
  let hasMoved = false;
  const follow = (event: globalThis.MouseEvent) => {
    const [dx, dy] = [event.clientX - clientX, event.clientY - clientY];
    hasMoved ||= Math.hypot(dx, dy) > 3;
    const { x, y } = wayAlong(element, [dx, dy], zoom);
    move(x, y);
  };
  const stop = () => {
    listening.abort();
    end?.(hasMoved);
  };
  window.addEventListener("mousemove", follow, { signal: listening.signal });
  window.addEventListener("mouseup", stop, { signal: listening.signal, capture: true });
}
