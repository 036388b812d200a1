import { getElementBounds, type Point, subtract, union } from "#protocol/slides/boxes.ts";
import { type CanvasTools, endLive, toPage, writeDrafts } from "../canvasTools.ts";
import { type Drafts, movedBy } from "../geometry/drafts.ts";
import { guidesAt, snapMove } from "../geometry/snap.ts";
import { movable } from "../../store/layers.ts";
import type { Gesture } from "./drag.ts";
import { createDraftDrawing } from "./showDrafts.ts";
import { snapRules } from "./snapRules.ts";

/** Moves what is selected. What is locked stays, and with it the rest of its group. */
export function moveSelection(tools: CanvasTools, press: MouseEvent): Gesture {
  const { currentPage, selectedElementIds } = tools.deck.store.getState();
  const before = currentPage()?.elements ?? [];
  const ids = movable(before, new Set(selectedElementIds));
  const moved = before.filter(({ id }) => ids.has(id));
  const rules = snapRules(tools, ids);
  const drawing = createDraftDrawing(tools);
  const from = toPage(tools, press);
  const bounds = moved.length > 0 ? union(moved.map(getElementBounds)) : undefined;
  let drafts: Drafts = new Map();

  return {
    move({ at, shift, mod }) {
      if (!bounds) return;
      const way = alongAxis(subtract(at, from), shift);
      const place = { ...bounds, x: bounds.x + way.x, y: bounds.y + way.y };
      const snap = mod ? { x: 0, y: 0 } : snapMove(place, rules());
      // held to one axis, it isn't pulled off it again
      const by = {
        x: shift && way.x === 0 ? 0 : roundedWay(bounds.x, way.x, snap.x),
        y: shift && way.y === 0 ? 0 : roundedWay(bounds.y, way.y, snap.y),
      };
      drafts = movedBy(before, ids, by);
      drawing.show(drafts);
      const now = { ...bounds, x: bounds.x + by.x, y: bounds.y + by.y };
      tools.live.setState({ guides: mod ? [] : guidesAt(now, rules().stops) });
    },
    end() {
      drawing.clear();
      endLive(tools);
      writeDrafts(tools, before, drafts);
    },
    cancel() {
      drawing.clear();
      endLive(tools);
    },
  };
}

const alongAxis = ({ x, y }: Point, isHeld: boolean): Point => {
  if (!isHeld) return { x, y };
  return Math.abs(x) > Math.abs(y) ? { x, y: 0 } : { x: 0, y };
};

/** How far a move goes to end at a whole number: nobody wants to read that something lies at 100.384. */
const roundedWay = (from: number, way: number, snap: number): number =>
  snap === 0 ? Math.round(from + way) - from : way + snap;
