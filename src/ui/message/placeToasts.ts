import { TOAST_MARK } from "../overlay/exceptOnToasts.ts";

/** Toasts stand above the middle of this part of the window; without one, above the window's own. */
export function placeToasts(part: { left: number; width: number } | null): void {
  // not on the page's root: with each change there the browser styles the whole window anew
  const host = document.querySelector<HTMLElement>(`[${TOAST_MARK}]`);
  const inPixels = (value: number) => `${Math.round(value)}px`;
  host?.style.setProperty("--norvane-toast-viewport-center-x", part && inPixels(part.left + part.width / 2));
  host?.style.setProperty("--norvane-toast-viewport-width", part && inPixels(part.width));
}
