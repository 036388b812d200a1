import { create } from "zustand";

export interface TabDrag {
  scopeKey: string;
  tabKey: string;
  /** Whether the tab is dragged by the pane that shows it beside others, and not by its place in the strip. */
  isPane?: boolean;
  isOverStrip?: boolean;
}

/**
 * The tab that somebody drags. What the browser carries along can't be read before it is dropped, and the canvas
 * has to know it earlier.
 */
export const useTabDragStore = create<{ drag: TabDrag | null }>()(() => ({ drag: null }));

let start: ReturnType<typeof setTimeout> | undefined;

export function startTabDrag(drag: TabDrag): void {
  // a page that changes while the drag begins makes the browser give it up
  start = setTimeout(() => useTabDragStore.setState({ drag }));
  for (const type of ENDS) window.addEventListener(type, endTabDrag, { capture: true });
}

export function endTabDrag(): void {
  clearTimeout(start);
  for (const type of ENDS) window.removeEventListener(type, endTabDrag, { capture: true });
  useTabDragStore.setState({ drag: null });
}

/** The browser tells the end to the tab alone, which may be gone by then. But no pointer moves during a drag. */
const ENDS = ["dragend", "pointermove", "pointerdown"] as const;
