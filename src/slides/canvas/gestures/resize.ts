/*
 * Turns a drag on a handle into new frames for those selected elements that may be changed. The
 * page's elements and the box around the held ones are taken at the press, and every movement
 * reckons from them again, so steps don't add up. Movements only make drafts and guides; the deck
 * is written at the end, after the drawing is cleared, while cancelling clears it and writes
 * nothing.
 */
import {
  type Box,
  frameOf,
  getElementBounds,
  subtract,
  type TurnedBox,
  union,
} from "#protocol/slides/boxes.ts";
import type { SlideElement } from "#protocol/slides/model.ts";
import { movable } from "../../store/layers.ts";
import { type CanvasTools, endLive, toPage } from "../canvasTools.ts";
import { type Drafts, resizedInto } from "../geometry/drafts.ts";
import { type Handle, needsRatio, sizeAfter, snapSize, withSize } from "../geometry/resize.ts";
import { guidesAt } from "../geometry/snap.ts";
import type { Gesture } from "./drag.ts";
import { createResizeResults } from "./resizeResults.ts";
import { createDraftDrawing } from "./showDrafts.ts";
import { snapRules } from "./snapRules.ts";

/** What the handles stand around: a single element's own frame, or the box around several. */
export function heldBox(elements: readonly SlideElement[]): TurnedBox | undefined {
  // A single element keeps its own turn, so its handles turn with it; several share an upright
  // box, and an empty list has none.
  if (elements.length === 1) return frameOf(elements[0]!);
  return elements.length > 0 ? { ...union(elements.map(getElementBounds)), turn: 0 } : undefined;
}

export function resizeSelection(tools: CanvasTools, press: MouseEvent, handle: Handle): Gesture {
  const { currentPage, selectedElementIds } = tools.deck.store.getState();
  const before = currentPage()?.elements ?? [];
  const ids = movable(before, new Set(selectedElementIds));
  const held = before.filter(({ id }) => ids.has(id));
  const box = heldBox(held);
  const isEven = needsRatio(held);
  const rules = snapRules(tools, ids);
  const drawing = createDraftDrawing(tools);
  const from = toPage(tools, press);
  let drafts: Drafts = new Map();

  const stop = () => {
    drawing.clear();
    endLive(tools);
  };
  return {
    move({ at, shift, alt, mod }) {
      if (!box) return;
      const wishes = { keepsRatio: shift || isEven, fromMiddle: alt };
      const size = sizeAfter(box, handle, subtract(at, from), wishes);
      // Guides run along the page's axes, which the edges of a turned box don't, so only an
      // upright one snaps.
      const canSnap = !mod && box.turn === 0;
      const to = withSize(box, handle, canSnap ? snapSize(box, handle, size, wishes, rules()) : size, alt);
      drafts = resizedInto(before, ids, box, to);
      drawing.show(drafts);
      tools.live.setState({ guides: canSnap ? guidesAt(movedEdges(to, handle), rules().stops) : [] });
    },
    end() {
      const frames = new Map(held.map(({ id }) => [id, tools.frame(id)]));
      stop();
      writeResized(tools, drafts, frames);
    },
    cancel: stop,
  };
}

/** The edges of a box that the handle moves: the others were aligned before, or not. */
function movedEdges({ x, y, width, height }: Box, handle: Handle): Box {
  // An edge is a box without thickness. With the right handle (x above 0, y 0), a box at 100, 50
  // of 200 by 80 gives x 300, y 50, width 0, height 80.
  return {
    x: handle.x > 0 ? x + width : x,
    y: handle.y > 0 ? y + height : y,
    width: handle.x === 0 ? width : 0,
    height: handle.y === 0 ? height : 0,
  };
}

function writeResized(
  { deck }: CanvasTools,
  drafts: Drafts,
  frames: ReadonlyMap<string, HTMLElement | null>,
): void {
  const { presentation, currentPage, updateElement, updateElements } = deck.store.getState();
  const { onResizeEnd, onResizeGroupEnd } = createResizeResults({
    elements: currentPage()?.elements ?? [],
    beforeWrite: () => deck.history.getState().pushSnapshot(presentation!.pages),
    updateElement,
    updateElements,
  });
  // Without a movement there are no drafts, so the list stays empty and the group's way below ends
  // without a write.
  const events = [...frames].flatMap(([id, target]) => {
    const draft = drafts.get(id);
    if (!draft || !target) return [];
    const { x: left, y: top, width, height } = draft;
    return [{ target, lastEvent: { drag: { left, top }, width, height } }];
  });
  if (events.length === 1) onResizeEnd(events[0]!);
  else onResizeGroupEnd({ events });
}
