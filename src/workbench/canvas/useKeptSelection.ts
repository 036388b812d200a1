import { type RefObject, useLayoutEffect, useRef } from "react";

/**
 * Takes the selection out of a pane that goes out of sight, and brings it back with the pane: the browser reads all of
 * the text around it at every frame, for whatever helps people write.
 */
export function useKeptSelection(pane: RefObject<HTMLElement | null>, isVisible: boolean): void {
  // a range moves along with what others write before it
  const kept = useRef<Range>(undefined);
  useLayoutEffect(() => {
    const selection = document.getSelection();
    if (!selection) return;
    if (isVisible) {
      const isFree = selection.rangeCount === 0;
      if (isFree && kept.current) selection.addRange(kept.current);
      kept.current = undefined;
    } else if (selection.rangeCount > 0 && pane.current?.contains(selection.anchorNode)) {
      kept.current = selection.getRangeAt(0);
      selection.removeAllRanges();
    }
  }, [pane, isVisible]);
}
