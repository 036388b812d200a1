import type { MouseEvent } from "react";

/** Tells how far the mouse has gone since it was pressed, in pixels of the screen, until it is released anywhere. */
export function followMouse(
  { clientX, clientY }: Pick<MouseEvent, "clientX" | "clientY">,
  move: (dx: number, dy: number) => void,
  end?: (hasMoved: boolean) => void,
): void {
  const listening = new AbortController();
  let hasMoved = false;
  const follow = (event: globalThis.MouseEvent) => {
    const [dx, dy] = [event.clientX - clientX, event.clientY - clientY];
    hasMoved ||= Math.hypot(dx, dy) > 3;
    move(dx, dy);
  };
  const stop = () => {
    listening.abort();
    end?.(hasMoved);
  };
  window.addEventListener("mousemove", follow, { signal: listening.signal });
  window.addEventListener("mouseup", stop, { signal: listening.signal, capture: true });
}
