import { type Editor, posToDOMRect } from "@tiptap/core";

/** Scrolls only as far as it takes. The keyboard stays where it is. */
export function bringIntoSight(
  { view }: Editor,
  scroller: HTMLElement | null,
  { from, to }: { from: number; to: number },
): void {
  if (!scroller) return;
  showInWideBlocks(view, from, to);
  const { top, bottom } = posToDOMRect(view, from, to);
  const around = scroller.getBoundingClientRect();
  if (top >= around.top + 48 && bottom <= around.bottom - 24) return;
  scroller.scrollTop += top - around.top - scroller.clientHeight / 3;
}

/** Scrolls within wide tables and long lines of code, which scroll by themselves. */
function showInWideBlocks(view: Editor["view"], from: number, to: number): void {
  const { node } = view.domAtPos(from);
  let element = node instanceof Element ? node : node.parentElement;
  for (; element && element !== view.dom; element = element.parentElement) {
    if (element.scrollWidth <= element.clientWidth) continue;
    const { left, right } = posToDOMRect(view, from, to);
    const around = element.getBoundingClientRect();
    if (left < around.left || right > around.right)
      element.scrollLeft += left - around.left - element.clientWidth / 3;
  }
}
