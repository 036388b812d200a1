import { createContext, type ReactNode, type RefObject, useCallback, useEffect, useRef } from "react";

/**
 * Stops the list from scrolling: true takes the lock, false gives it back, for as long as something of a row is open
 * beside it.
 */
export const ScrollLockContext = createContext<(isLocked: boolean) => void>(() => undefined);

/** What scrolls by itself while the list is locked. */
const EXEMPT = "[data-im-scroll-lock-exempt]";

interface IMScrollLockProviderProps {
  /** The list's visible area, which is what scrolls. */
  scrollerRef: RefObject<HTMLElement | null>;
  children: ReactNode;
}

/** Keeps the messages where they are while a menu or picker stands beside one of them. */
export function IMScrollLockProvider({ scrollerRef, children }: IMScrollLockProviderProps) {
  const holders = useRef(0);
  const unlock = useRef<() => void>(undefined);
  const setScrollLocked = useCallback(
    (isLocked: boolean) => {
      holders.current = Math.max(0, holders.current + (isLocked ? 1 : -1));
      if (holders.current === 0) {
        unlock.current?.();
        unlock.current = undefined;
      } else if (scrollerRef.current) unlock.current ??= lock(scrollerRef.current);
    },
    [scrollerRef],
  );
  useEffect(() => () => unlock.current?.(), []);
  return <ScrollLockContext value={setScrollLocked}>{children}</ScrollLockContext>;
}

function lock(scroller: HTMLElement): () => void {
  const { overflowY } = scroller.style;
  const listening = new AbortController();
  const block = (event: WheelEvent | TouchEvent) => {
    if ((event.target as Element).closest?.(EXEMPT)) return;
    const point = "touches" in event ? event.touches[0] : event;
    if (!point || isWithin(scroller, point)) event.preventDefault();
  };
  const options = { capture: true, passive: false, signal: listening.signal };
  scroller.style.overflowY = "hidden";
  document.addEventListener("wheel", block, options);
  document.addEventListener("touchmove", block, options);
  return () => {
    scroller.style.overflowY = overflowY;
    listening.abort();
  };
}

function isWithin(element: Element, { clientX, clientY }: { clientX: number; clientY: number }): boolean {
  const { left, right, top, bottom } = element.getBoundingClientRect();
  return clientX >= left && clientX <= right && clientY >= top && clientY <= bottom;
}
