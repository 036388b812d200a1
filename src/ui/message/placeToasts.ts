import { TOAST_MARK } from "../overlay/exceptOnToasts.ts";

/** Toasts stand above the middle of this part of the window; without one, above the window's own. */
export function placeToasts(part: { left: number; width: number } | null): void {
  const inPixels = (value: number) => `${Math.round(value)}px`;
  change("--norvane-toast-viewport-center-x", part && inPixels(part.left + part.width / 2));
  change("--norvane-toast-viewport-width", part && inPixels(part.width));
}

/** How much is covered by what stands at the window's right edge. */
const covered = new Map<object, number>();

/** Keeps messages clear of so many pixels at the window's right edge, until the answer is called. */
export function keepToastsClear(width: number): () => void {
  const owner = {};
  const tell = () =>
    change("--norvane-toast-clear", covered.size > 0 ? `${Math.max(...covered.values())}px` : null);
  covered.set(owner, width);
  tell();
  return () => {
    covered.delete(owner);
    tell();
  };
}

/** Sets a variable, but not on the page's root: with each change there the browser styles the whole window anew. */
const change = (name: string, value: string | null) =>
  document.querySelector<HTMLElement>(`[${TOAST_MARK}]`)?.style.setProperty(name, value);
