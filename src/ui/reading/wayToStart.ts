import type { ViewportController } from "./viewport.ts";

export interface WayToStart {
  /** Whether somebody wants to read the beginning, which may not have been loaded yet. */
  isWanted(): boolean;
  hasEnded(): void;
  /** `onReady`: the beginning is wanted, or the scrollbar was let go, and older rows may come. */
  attach(scroller: HTMLElement, onReady: () => void): () => void;
}

/**
 * Knows when a person wants to the very beginning of a list that loads page by page: by the key "Home", or by dragging
 * the scrollbar to its upper end. Whatever else they do next takes that back.
 */
export function createWayToStart({
  followLatest,
  holdBar,
}: Pick<ViewportController, "followLatest" | "holdBar">): WayToStart {
  let onReady = () => {};
  let isWanted = false;

  function onPointerDown({ target, currentTarget, offsetX }: PointerEvent): void {
    isWanted = false;
    if (target !== currentTarget || offsetX < (target as Element).clientWidth) return;
    holdBar(true);
    window.addEventListener("pointerup", ({ clientY }) => letBarGo(target as Element, clientY), {
      once: true,
    });
  }

  /**
   * Lets a dragged scrollbar go at the beginning. While rows turn out to be higher than was thought, the browser stops
   * a little before that, however far somebody draws. And the page hears only with its next frame where it stopped.
   */
  function letBarGo(scroller: Element, pointerY: number): void {
    requestAnimationFrame(() => {
      holdBar(false);
      isWanted = scroller.scrollTop < 1 || pointerY < scroller.getBoundingClientRect().top;
      onReady();
    });
  }

  function onWheel(): void {
    isWanted = false;
  }

  function onKeyDown(event: KeyboardEvent): void {
    isWanted = false;
    const { key, target, currentTarget, shiftKey, altKey } = event;
    const isForList = (target as Element).closest("[tabindex], input, textarea") === currentTarget;
    if (!isForList || shiftKey || altKey || (key !== "Home" && key !== "End")) return;
    // the browser would glide to where the end was when the key was pressed
    event.preventDefault();
    if (key === "End") return followLatest();
    isWanted = true;
    onReady();
  }

  return {
    isWanted: () => isWanted,
    hasEnded() {
      isWanted = false;
    },
    attach(scroller, whenReady) {
      onReady = whenReady;
      const listening = new AbortController();
      const options = { signal: listening.signal, passive: true };
      scroller.addEventListener("pointerdown", onPointerDown, options);
      scroller.addEventListener("wheel", onWheel, options);
      scroller.addEventListener("keydown", onKeyDown, { signal: listening.signal });
      return () => listening.abort();
    },
  };
}
