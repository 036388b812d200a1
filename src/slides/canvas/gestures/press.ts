import type { SlideElement } from "#protocol/slides/model.ts";
import { type CanvasTools, pagePlace, panTo, toPage, withinReach } from "../canvasTools.ts";
import { elementAt } from "../geometry/hit.ts";
import { drag, type Gesture, isAppending } from "./drag.ts";
import { moveSelection } from "./move.ts";

/** How near to a line a press still means it, in pixels of the screen. */
const LINE_REACH = 6;

export function elementUnder(tools: CanvasTools, event: MouseEvent): SlideElement | undefined {
  const { currentPage, zoom } = tools.deck.store.getState();
  return elementAt(currentPage()?.elements ?? [], toPage(tools, event), LINE_REACH / zoom);
}

/** A press on an element selects it, and a movement takes all along that is selected. */
export function pressElement(tools: CanvasTools, event: MouseEvent, element: SlideElement): void {
  const { selectedElementIds, selectElement } = tools.deck.store.getState();
  const wasSelected = selectedElementIds.includes(element.id);
  const isAdding = isAppending(event);
  // one of several: only a press without a movement means it alone
  if (!wasSelected) selectElement(element.id, isAdding);
  drag(tools, event, () => moveSelection(tools, event), {
    click: () => wasSelected && selectElement(element.id, isAdding),
  });
}

/** Moves the page itself under the pointer. */
export function panPage(tools: CanvasTools, press: MouseEvent): void {
  const from = withinReach(pagePlace(tools), tools.viewport().getBoundingClientRect());
  const begin = (): Gesture => ({
    move: ({ event }) =>
      panTo(tools, from.x + event.clientX - press.clientX, from.y + event.clientY - press.clientY),
    end: () => {},
    cancel: () => panTo(tools, from.x, from.y),
  });
  drag(tools, press, begin, { pans: false });
}
