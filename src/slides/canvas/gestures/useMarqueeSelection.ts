/*
 * Keeps the rectangle drawn around elements and selects by it on release. A press is remembered
 * outside React's state, movements make a box from it in window coordinates, and the end converts
 * that box to the page's own units before asking what it selects. Updates without a start do
 * nothing, and React hears of a new box at most once a frame.
 */
import { useState } from "react";
import type { Box } from "#protocol/slides/boxes.ts";
import type { Deck } from "../../store/deck.ts";
import { useDeck } from "../../store/deckScope.tsx";
import { resolveMarqueeSelection } from "../geometry/marquee.ts";
import { DRAG_THRESHOLD, isAppending } from "./drag.ts";

type Place = Pick<MouseEvent, "clientX" | "clientY">;
type Press = Place & Pick<MouseEvent, "button" | "shiftKey" | "ctrlKey" | "metaKey">;

/** A rectangle that the person draws around elements. Of the canvas there is one, and of the mouse as well. */
export function useMarqueeSelection() {
  const { store } = useDeck();
  const [selectionRect, setSelectionRect] = useState<Box | null>(null);
  // Made once, so the press and the pending frame outlive the renders that each new rectangle
  // causes.
  const [functions] = useState(() => createMarquee(store, setSelectionRect));
  return { selectionRect, ...functions };
}

export type MarqueeSelection = ReturnType<typeof useMarqueeSelection>;

function createMarquee(store: Deck["store"], setRect: (rect: Box | null) => void) {
  let press: { from: Place; corner: Place; appendMode: boolean; container: Element } | undefined;
  let drawn: Box | null = null;
  let frame = 0;
  const show = (box: Box | null) => {
    drawn = box;
    // While a frame is pending no other is asked for; it reads `drawn` when it runs, so the latest
    // box wins.
    frame ||= requestAnimationFrame(() => {
      frame = 0;
      setRect(drawn);
    });
  };
  /** Ends the frame; nothing is chosen by it. */
  const cancelSelection = () => {
    press = undefined;
    show(null);
  };
  return {
    cancelSelection,
    /** `container` is the page, whose corner is the elements' (0, 0). */
    startSelection(event: Press, container: Element) {
      if (event.button !== 0) return;
      const { left, top } = container.getBoundingClientRect();
      press = {
        from: { clientX: event.clientX, clientY: event.clientY },
        corner: { clientX: left, clientY: top },
        appendMode: isAppending(event),
        container,
      };
      show(null);
    },
    updateSelection({ clientX, clientY }: Place) {
      if (!press) return;
      const { from, corner, container } = press;
      // the page may have moved on since the press
      const { left, top } = container.getBoundingClientRect();
      // The starting point travels with the page: pressed at 300 with the page's left at 100, it
      // counts as 260 once that left is 60.
      const [fromX, fromY] = [from.clientX + left - corner.clientX, from.clientY + top - corner.clientY];
      const [width, height] = [Math.abs(clientX - fromX), Math.abs(clientY - fromY)];
      if (width < DRAG_THRESHOLD && height < DRAG_THRESHOLD) return;
      show({ x: Math.min(fromX, clientX), y: Math.min(fromY, clientY), width, height });
    },
    endSelection() {
      // Both are read before cancelSelection empties them.
      const [box, started] = [drawn, press];
      cancelSelection();
      const { currentPage, zoom, selectedElementIds, selectElements, clearSelection } = store.getState();
      const page = currentPage();
      // Here both sides must reach the threshold, while one is enough to show the rectangle.
      if (!box || !page || !started || Math.min(box.width, box.height) < DRAG_THRESHOLD) return;
      const { left, top } = started.container.getBoundingClientRect();
      // Window pixels become page units: at zoom 2, with the page's left at 100, a box at 300
      // begins at (300 - 100) / 2 = 100.
      const result = resolveMarqueeSelection({
        elements: page.elements,
        selectionInCanvas: {
          x: (box.x - left) / zoom,
          y: (box.y - top) / zoom,
          width: box.width / zoom,
          height: box.height / zoom,
        },
        prevSelectedIds: selectedElementIds,
        appendMode: started.appendMode,
      });
      if (result.type === "select") selectElements(result.ids);
      else if (result.type === "clear") clearSelection();
    },
  };
}
