import { type RefObject, useLayoutEffect, useRef } from "react";
import { keepInWindow, readFromWindow } from "#src/services/windowMemory.ts";

/**
 * Brings a box that scrolls, with one element in it, back to where somebody was, also after a reload. `name` is the
 * same for the same thing to read.
 */
export function useKeptScroll(name: string, isWanted = true): RefObject<HTMLDivElement | null> {
  const box = useRef<HTMLDivElement>(null);
  const hasBegun = useRef(!isWanted);
  useLayoutEffect(() => {
    const scroller = box.current;
    if (!scroller) return undefined;
    // out of sight and back, the browser keeps it by itself
    let wanted = hasBegun.current ? 0 : Number(readFromWindow(name)) || 0;
    hasBegun.current = true;
    // what is drawn later, as pictures are, makes room for it
    const goOn = () => {
      if (wanted) scroller.scrollTop = wanted;
      if (scroller.scrollTop >= wanted - 1) wanted = 0;
    };
    const note = () => {
      if (!wanted) keepInWindow(name, Math.round(scroller.scrollTop));
    };
    const letGo = () => {
      wanted = 0;
    };
    goOn();
    const growth = new ResizeObserver(goOn);
    if (wanted && scroller.firstElementChild) growth.observe(scroller.firstElementChild);
    scroller.addEventListener("scrollend", note);
    for (const act of ACTS) scroller.addEventListener(act, letGo, { passive: true });
    return () => {
      growth.disconnect();
      scroller.removeEventListener("scrollend", note);
      for (const act of ACTS) scroller.removeEventListener(act, letGo);
    };
  }, [name]);
  return box;
}

/** Events by which the person scrolls: whoever does decides where the text stands. */
const ACTS = ["wheel", "pointerdown", "keydown"] as const;
