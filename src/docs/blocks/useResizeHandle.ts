/*
 * Keeps the height of a block while its edge is dragged, and hands it to the owner at the end.
 * Mouse and touch both begin in start, which sets the drag; that makes the effect listen on the
 * window until the pointer is released. Keys skip the drag and report at once. Outside a drag the
 * height shown is the owner's initialHeight, so the owner must pass the reported height back in,
 * or the edge returns to where it was.
 */
import {
  type KeyboardEvent,
  type MouseEvent,
  type TouchEvent,
  useEffect,
  useEffectEvent,
  useRef,
  useState,
} from "react";
import { DEFAULT_TABLE_HEIGHT } from "#protocol/docs/nodes.ts";

export const KIVDATA_MIN_HEIGHT = 160;
/**
 * Limits drags and keys only: a stored height of 1500 is shown as it is, and the first move brings
 * it to 1200 or less.
 */
export const KIVDATA_MAX_HEIGHT = 1_200;
export const KIVDATA_DEFAULT_HEIGHT = DEFAULT_TABLE_HEIGHT;
/** Anybody may have written the height: what stands below must stay in reach. */
const TALLEST = 10_000;
/** How many pixels each press of an arrow key moves the edge. */
const KIVDATA_KEYBOARD_STEP = 20;

interface ResizeHandleOptions {
  initialHeight: number;
  minHeight?: number;
  maxHeight?: number;
  /** Called with the new height, once for each drag and each key. */
  onHeightChange(height: number): void;
}

/** Makes the line below a block one by which people make the block higher or lower. */
export function useResizeHandle({
  initialHeight,
  minHeight = KIVDATA_MIN_HEIGHT,
  maxHeight = KIVDATA_MAX_HEIGHT,
  onHeightChange,
}: ResizeHandleOptions) {
  const [drag, setDrag] = useState<{ startY: number; startHeight: number } | null>(null);
  const [dragged, setDragged] = useState(initialHeight);
  // Holds the height of the last move at once, while the state follows with the next frame. The
  // end of a drag reads this one, so a move whose frame hasn't run still counts.
  const latest = useRef(initialHeight);
  const isDragging = drag !== null;
  const currentHeight = isDragging ? dragged : Math.min(initialHeight, TALLEST);
  const within = (height: number) => Math.min(Math.max(height, minHeight), maxHeight);

  const start = (startY: number) => {
    // A press without any move then reports the height shown, not one left from an earlier drag.
    latest.current = currentHeight;
    setDragged(currentHeight);
    setDrag({ startY, startHeight: currentHeight });
  };
  const follow = useEffectEvent((y: number) => {
    // Begun at y 300 with a height of 400, a pointer at 350 gives 450; at 0 it would give 100,
    // which is raised to 160.
    latest.current = within(drag!.startHeight + y - drag!.startY);
  });
  const end = useEffectEvent(() => {
    onHeightChange(latest.current);
    setDrag(null);
  });

  useEffect(() => {
    if (!isDragging) return undefined;
    let frame = 0;
    const listening = new AbortController();
    const { signal } = listening;
    const move = (y: number) => {
      follow(y);
      cancelAnimationFrame(frame);
      frame = requestAnimationFrame(() => setDragged(latest.current));
    };
    const moveByTouch = (event: globalThis.TouchEvent) => {
      event.preventDefault();
      if (event.touches[0]) move(event.touches[0].clientY);
    };
    document.body.classList.add("kivdata-resizing");
    window.addEventListener("mousemove", ({ clientY }) => move(clientY), { signal });
    // Browsers may take touch listeners on the window as passive, and then preventDefault couldn't
    // keep the page from scrolling along.
    window.addEventListener("touchmove", moveByTouch, { signal, passive: false });
    for (const name of ["mouseup", "touchend", "touchcancel"])
      window.addEventListener(name, () => end(), { signal });
    // Unmounting in the middle of a drag ends here as well, and then no height is reported.
    return () => {
      listening.abort();
      cancelAnimationFrame(frame);
      document.body.classList.remove("kivdata-resizing");
    };
  }, [isDragging]);

  const handleMouseDown = (event: MouseEvent) => {
    if (event.button !== 0) return;
    event.preventDefault();
    event.stopPropagation();
    start(event.clientY);
  };
  const handleTouchStart = (event: TouchEvent) => {
    if (event.touches[0]) start(event.touches[0].clientY);
  };
  const handleKeyDown = (event: KeyboardEvent) => {
    // At 170, ArrowUp asks for 150 and gets 160. Other keys find nothing here and go on untouched.
    const next = {
      ArrowDown: within(currentHeight + KIVDATA_KEYBOARD_STEP),
      ArrowUp: within(currentHeight - KIVDATA_KEYBOARD_STEP),
      Home: minHeight,
      End: maxHeight,
    }[event.key];
    if (next === undefined) return;
    event.preventDefault();
    event.stopPropagation();
    onHeightChange(next);
  };
  return { currentHeight, isDragging, handleMouseDown, handleTouchStart, handleKeyDown };
}
