/*
 * Turns the selected elements around the middle of the box that holds them. The angle between the
 * press and the pointer, seen from that middle, is added to the box's turn at the press and then
 * neatened. Drafts are written only at the end, after the drawing is cleared.
 */
import { middleOf, type Point } from "#protocol/slides/boxes.ts";
import { movable } from "../../store/layers.ts";
import { type CanvasTools, endLive, toPage, writeDrafts } from "../canvasTools.ts";
import { type Drafts, turnedBy } from "../geometry/drafts.ts";
import type { Gesture } from "./drag.ts";
import { heldBox } from "./resize.ts";
import { createDraftDrawing } from "./showDrafts.ts";

const STEP = 15;
/** A hand finds upright and level only with some help. */
const CATCH = 2;

export function turnSelection(tools: CanvasTools, press: MouseEvent): Gesture {
  const { currentPage, selectedElementIds } = tools.deck.store.getState();
  const before = currentPage()?.elements ?? [];
  const ids = movable(before, new Set(selectedElementIds));
  const box = heldBox(before.filter(({ id }) => ids.has(id)));
  const middle = box && middleOf(box);
  const drawing = createDraftDrawing(tools);
  const from = toPage(tools, press);
  let drafts: Drafts = new Map();

  const stop = () => {
    drawing.clear();
    endLive(tools);
  };
  return {
    move({ at, shift, mod }) {
      if (!middle) return;
      // Across the seam of atan2 this can be a full turn off: from 170 to -170 gives -340, the
      // same direction as 20.
      const way = directionOf(at, middle) - directionOf(from, middle);
      const wanted = neatTurn(box.turn + way, { inSteps: shift, isFree: mod });
      drafts = turnedBy(before, ids, wanted - box.turn, middle);
      drawing.show(drafts);
      tools.live.setState({ held: { ...box, turn: wanted } });
    },
    end() {
      stop();
      writeDrafts(tools, before, drafts);
    },
    cancel: stop,
  };
}

const directionOf = ({ x, y }: Point, from: Point) => (Math.atan2(y - from.y, x - from.x) * 180) / Math.PI;

/**
 * In steps, 52 becomes 45. Otherwise 88.5 is caught by 90, while 87.6 is too far off and becomes
 * 88; when free, 88.5 becomes 89.
 */
function neatTurn(degrees: number, { inSteps = false, isFree = false }): number {
  if (inSteps) return Math.round(degrees / STEP) * STEP;
  const quarter = Math.round(degrees / 90) * 90;
  return !isFree && Math.abs(degrees - quarter) <= CATCH ? quarter : Math.round(degrees);
}
