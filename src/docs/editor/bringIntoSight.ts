import { type Editor, posToDOMRect } from "@tiptap/core";

/** Scrolls only as far as it takes. The keyboard stays where it is. */
export function bringIntoSight(
  { view }: Editor,
  scroller: HTMLElement | null,
  { from, to }: { from: number; to: number },
): void {
  if (!scroller) return;
  const { top, bottom } = posToDOMRect(view, from, to);
  const around = scroller.getBoundingClientRect();
  if (top >= around.top + 48 && bottom <= around.bottom - 24) return;
  scroller.scrollTop += top - around.top - scroller.clientHeight / 3;
}
