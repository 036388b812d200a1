import { type CanvasTools, pagePlace, toPage, withinReach } from "../canvasTools.ts";
import type { Point } from "#protocol/slides/boxes.ts";
import { onEscape } from "../keys/keyboardShortcutManager.ts";

/** Where the pointer is, and what the person holds down. */
interface DragState {
  /** The pointer's place on the page. */
  at: Point;
  event: MouseEvent;
  shift: boolean;
  alt: boolean;
  mod: boolean;
}

export interface Gesture {
  /** Called for a movement, at most once a frame, also when only a key has changed. */
  move: (state: DragState) => void;
  end: () => void;
  /** Ends the gesture at Escape: all is as before. */
  cancel: () => void;
}

/** A hand that presses isn't quite still. */
export const DRAG_THRESHOLD = 3;

interface DragOptions {
  /** The press was no movement. */
  click?: () => void;
  /** Whether the page moves on at the edge of the canvas. */
  pans?: boolean;
}

/** Follows the mouse from a press to its release, wherever that is. The gesture begins with the first real movement. */
export function drag(
  tools: CanvasTools,
  press: MouseEvent,
  begin: () => Gesture,
  { click, pans = true }: DragOptions = {},
): void {
  const listening = new AbortController();
  const { signal } = listening;
  const room = tools.viewport().getBoundingClientRect();
  let latest = press;
  let keys = keysOf(press);
  let gesture: Gesture | undefined;
  let frame = 0;

  const run = () => {
    frame = 0;
    if (!gesture) return;
    const goesOn = pans && panAtEdge(tools, latest, room);
    gesture.move({ at: toPage(tools, latest, room), event: latest, ...keys });
    if (goesOn) schedule();
  };
  const schedule = () => {
    frame ||= requestAnimationFrame(run);
  };
  const stop = () => {
    listening.abort();
    cancelAnimationFrame(frame);
    stopEscape();
    tools.running.cancel = undefined;
  };
  const finish = () => {
    stop();
    if (!gesture) return click?.();
    gesture.move({ at: toPage(tools, latest, room), event: latest, ...keys });
    gesture.end();
  };
  const cancel = () => {
    stop();
    gesture?.cancel();
  };
  const stopEscape = onEscape(cancel);
  tools.running.cancel = cancel;

  const follow = (event: MouseEvent) => {
    // released where the window couldn't hear it
    if (event.buttons === 0) return finish();
    latest = event;
    keys = keysOf(event);
    const way = Math.hypot(event.clientX - press.clientX, event.clientY - press.clientY);
    if (!gesture && way < DRAG_THRESHOLD) return;
    gesture ??= begin();
    schedule();
  };
  const followKeys = (event: KeyboardEvent) => {
    keys = keysOf(event);
    if (gesture) schedule();
  };
  window.addEventListener("mousemove", follow, { signal });
  window.addEventListener("mouseup", finish, { signal, capture: true });
  window.addEventListener("keydown", followKeys, { signal });
  window.addEventListener("keyup", followKeys, { signal });
}

const keysOf = ({ shiftKey, altKey, ctrlKey, metaKey }: MouseEvent | KeyboardEvent) => ({
  shift: shiftKey,
  alt: altKey,
  mod: ctrlKey || metaKey,
});

/** The person adds to what is selected, or takes something out. */
export const isAppending = ({
  shiftKey,
  ctrlKey,
  metaKey,
}: Pick<MouseEvent, "shiftKey" | "ctrlKey" | "metaKey">): boolean => shiftKey || ctrlKey || metaKey;

const EDGE = 16;
const SPEED = 0.3;

/** Moves the page at an edge; true while there is more of the page in that direction. */
function panAtEdge(tools: CanvasTools, { clientX, clientY }: MouseEvent, room: DOMRect): boolean {
  const beyond = (at: number, from: number, to: number) =>
    Math.max(0, from + EDGE - at) - Math.max(0, at - to + EDGE);
  const x = beyond(clientX, room.left, room.right) * SPEED;
  const y = beyond(clientY, room.top, room.bottom) * SPEED;
  if (x === 0 && y === 0) return false;
  const place = pagePlace(tools);
  const before = withinReach(place, room);
  const after = withinReach({ ...place, panX: before.x + x, panY: before.y + y }, room);
  if (after.x === before.x && after.y === before.y) return false;
  tools.deck.store.getState().setPan(after.x, after.y);
  return true;
}
