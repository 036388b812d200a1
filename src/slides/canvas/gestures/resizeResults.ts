/*
 * Turns the last frames of a resize into updates of the elements. Each event is matched to an
 * element by the id on its target, its box is fitted to that element, and only the fields that
 * differ are kept. Both endings gather changes first and write afterwards.
 */
import { changedFields } from "#protocol/slides/diff.ts";
import type { SlideElement, SlideElementUpdate } from "#protocol/slides/model.ts";
import { fitIntoBox } from "../geometry/resize.ts";

/** The last that a gesture says of an element's frame. */
export interface ResizeEvent {
  target: Element;
  lastEvent?: { drag: { left: number; top: number }; width: number; height: number };
}

interface ResizeResultOptions {
  elements: readonly SlideElement[];
  /** Runs once before anything is written. */
  beforeWrite: () => void;
  updateElement: (id: string, updates: SlideElementUpdate) => void;
  updateElements: (changes: { id: string; updates: SlideElementUpdate }[]) => void;
}

/** Writes what came of resizing: only what has really changed, and all of it at once. */
export function createResizeResults({
  elements,
  beforeWrite,
  updateElement,
  updateElements,
}: ResizeResultOptions) {
  function changeOf({ target, lastEvent }: ResizeEvent) {
    const id = target.getAttribute("data-element-id");
    const element = elements.find((each) => each.id === id);
    // An empty list stands for nothing to write, so the callers can flatten it or take its first
    // entry.
    if (!lastEvent || !element) return [];
    const { drag, width, height } = lastEvent;
    const resized = { ...element, ...fitIntoBox(element, { x: drag.left, y: drag.top, width, height }) };
    const updates = changedFields(element, resized as SlideElement);
    return updates ? [{ id: element.id, updates }] : [];
  }
  return {
    onResizeEnd(event: ResizeEvent) {
      const [change] = changeOf(event);
      if (!change) return;
      // It runs only once a change is certain: a resize that ends where it began leaves no step to
      // undo.
      beforeWrite();
      updateElement(change.id, change.updates);
    },
    onResizeGroupEnd({ events }: { events: readonly ResizeEvent[] }) {
      const changes = events.flatMap(changeOf);
      if (changes.length === 0) return;
      beforeWrite();
      updateElements(changes);
    },
  };
}
