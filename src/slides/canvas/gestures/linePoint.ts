/*
 * Lets a line be reshaped by dragging one of its points. The holds give the places on the page
 * where the line can be gripped, and the gesture turns each pointer position into a new draft of
 * the line, either with a moved end or with a moved bend. Drafts are shown while dragging and
 * written at the end; cancelling just clears them.
 */
import type { Point } from "#protocol/slides/boxes.ts";
import {
  connectionPoints,
  lineEnds,
  pointOnPage,
  redrawLine,
  withLineEnds,
} from "#protocol/slides/connections.ts";
import { normalizeLineBox } from "#protocol/slides/lines.ts";
import type { SlideElement, SlideLineElement, SlidePoint } from "#protocol/slides/model.ts";
import { type CanvasTools, endLive, writeDrafts } from "../canvasTools.ts";
import type { Drafts } from "../geometry/drafts.ts";
import { elementAt } from "../geometry/hit.ts";
import { snapPoint } from "../geometry/snap.ts";
import type { Gesture } from "./drag.ts";
import { createDraftDrawing } from "./showDrafts.ts";
import { snapRules } from "./snapRules.ts";

/** A point by which a line can be held. */
export type LineHandle = "start" | "end" | "broken" | "broken2" | "curve" | "cubic0" | "cubic1";

export interface LineHold {
  handle: LineHandle;
  /** The point's place on the page. */
  at: Point;
}

export function lineHolds(line: SlideLineElement): LineHold[] {
  const { start, end, broken, broken2, curve, cubic } = line;
  // the same that is drawn: of several bends only the strongest counts
  const bends: [LineHandle, SlidePoint | undefined][] = cubic
    ? [
        ["cubic0", cubic[0]],
        ["cubic1", cubic[1]],
      ]
    : curve
      ? [["curve", curve]]
      : broken2
        ? [["broken2", broken2]]
        : [["broken", broken]];
  // A straight line has no bend point, and its undefined entry is dropped below, which leaves the
  // two ends.
  const points: [LineHandle, SlidePoint | undefined][] = [["start", start], ...bends, ["end", end]];
  return points.flatMap(([handle, point]) => (point ? [{ handle, at: pointOnPage(line, point) }] : []));
}

export function moveLinePoint(tools: CanvasTools, line: SlideLineElement, handle: LineHandle): Gesture {
  const before = tools.deck.store.getState().currentPage()?.elements ?? [];
  // Lines are left out, so an end can be tied to a shape but not to another line.
  const others = before.filter(({ id, type }) => id !== line.id && type !== "line");
  const rules = snapRules(tools, new Set([line.id]));
  const drawing = createDraftDrawing(tools);
  let drafts: Drafts = new Map();

  const stop = () => {
    drawing.clear();
    endLive(tools);
  };
  return {
    move({ at, shift, mod }) {
      const isEnd = handle === "start" || handle === "end";
      // Just the ends can be tied to an element, and holding mod prevents it.
      const target = isEnd && !mod ? elementAt(others, at, 0) : undefined;
      // Over a target the side decides the place, and with shift the angle does; snapping would
      // pull the end away from either. For a bend, shift merely turns snapping off.
      const snap = mod || shift || target ? { x: 0, y: 0 } : snapPoint(at, rules());
      const free = { x: at.x + snap.x, y: at.y + snap.y };
      const drawn = isEnd
        ? withEnd(line, handle, target, shift ? inSteps(line, handle, at) : free)
        : withBend(line, handle, free);
      // Each draft starts from the line as it was at the press, so movements don't add up.
      drafts = new Map<string, SlideElement>([[line.id, drawn]]);
      drawing.show(drafts);
      tools.live.setState({ targetId: target?.id ?? null });
    },
    end() {
      stop();
      // The elements from the start of the gesture go along as the state the drafts are based on.
      writeDrafts(tools, before, drafts);
    },
    cancel: stop,
  };
}

/** Over another element, the end goes to the nearest of its sides and remembers it. */
function withEnd(
  line: SlideLineElement,
  end: "start" | "end",
  target: SlideElement | undefined,
  at: Point,
): SlideLineElement {
  const distance = (point: Point) => Math.hypot(point.x - at.x, point.y - at.y);
  const place = target ? connectionPoints(target).sort((a, b) => distance(a) - distance(b))[0]! : at;
  // The old tie of this end is taken out first, so an end dropped on free ground is let go. The
  // tie of the other end is kept.
  const { [end === "start" ? "fromId" : "toId"]: _before, ...free } = withLineEnds(line, { [end]: place });
  return (target ? { ...free, [end === "start" ? "fromId" : "toId"]: target.id } : free) as SlideLineElement;
}

function withBend(line: SlideLineElement, handle: LineHandle, { x, y }: Point): SlideLineElement {
  const plain = redrawLine(line, (point) => point);
  // Bends are stored relative to the line's own place: for a line at 100, 50 the page point 130,
  // 90 becomes 30, 40.
  const to: SlidePoint = [x - plain.x, y - plain.y];
  // The pull that isn't held must stay as it is. Without a cubic the pair is a mere filler, as the
  // other handles don't use it.
  const [first, second] = plain.cubic ?? [to, to];
  const bends: Partial<Record<LineHandle, object>> = {
    cubic0: { cubic: [to, second] },
    cubic1: { cubic: [first, to] },
  };
  // Handles other than the cubic ones are named like the field they change. The box is fitted
  // last, since a moved bend can alter how far the line reaches.
  return normalizeLineBox({ ...plain, ...(bends[handle] ?? { [handle]: to }) });
}

/** The line at the nearest angle: level, upright, and each 15° between. */
function inSteps(line: SlideLineElement, end: "start" | "end", at: Point): Point {
  const ends = lineEnds(line);
  const from = end === "start" ? ends.end : ends.start;
  const step = Math.PI / 12;
  // The angle is taken from the end that stays, and the length is kept. From 0, 0 a pointer at
  // 100, 20 lies at about 11°, which becomes 15° and gives about 98.5, 26.4.
  const angle = Math.round(Math.atan2(at.y - from.y, at.x - from.x) / step) * step;
  const length = Math.hypot(at.x - from.x, at.y - from.y);
  return { x: from.x + Math.cos(angle) * length, y: from.y + Math.sin(angle) * length };
}
