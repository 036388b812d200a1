import { useUIStore } from "#src/shell/useUIStore.ts";
import { heedInput } from "#src/ui/lastInput.ts";

/** The part of the window in which the overlay shows and takes clicks; everywhere else the main page does. */

/** How much room the shadow around a message has. */
const MARGIN = 24;

const frame = window.frameElement as HTMLElement | null;

// whoever writes below answers no question by the next blank
if (frame) heedInput(window.parent);

export function showNowhere(): void {
  setRegion("none", "inset(100%)");
}

export function showEverywhere(): void {
  setRegion("auto", "none");
}

export function showAround({ top, right, bottom, left }: DOMRect): void {
  const edges = [top, window.innerWidth - right, window.innerHeight - bottom, left];
  setRegion("auto", `inset(${edges.map((edge) => `${Math.max(0, edge - MARGIN)}px`).join(" ")})`);
}

function setRegion(pointerEvents: string, clipPath: string): void {
  if (!frame) return;
  Object.assign(frame.style, { pointerEvents, clipPath });
  // the tab key passes by what nobody sees
  frame.inert = pointerEvents === "none";
}

/** A frame is only transparent while it has the same colour scheme as its element. */
export function followTheme(): void {
  const adopt = () => {
    if (frame) frame.style.colorScheme = getComputedStyle(document.documentElement).colorScheme;
  };
  useUIStore.subscribe(adopt);
  matchMedia("(prefers-color-scheme: dark)").addEventListener("change", adopt);
  adopt();
}

/** Takes the keyboard over from the main page; returns the function that gives it back. */
export function takeFocus(): () => void {
  const before = frame?.ownerDocument.activeElement;
  window.focus();
  return () => {
    if (before instanceof (frame?.ownerDocument.defaultView ?? window).HTMLElement)
      before.focus({ preventScroll: true });
    else window.parent.focus();
  };
}
