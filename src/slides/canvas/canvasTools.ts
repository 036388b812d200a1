import { createContext, use } from "react";
import { createStore, type StoreApi, useStore } from "zustand";
import type { Box, Point, TurnedBox } from "#protocol/slides/boxes.ts";
import { changedFields } from "#protocol/slides/diff.ts";
import type { SlideElement } from "#protocol/slides/model.ts";
import type { Deck } from "../store/deck.ts";
import type { Drafts } from "./geometry/drafts.ts";
import type { SlidePeer } from "./peers.ts";
import type { Guide } from "./geometry/snap.ts";

/** What shows only while the person moves something, and to them alone. */
export interface CanvasLive {
  drafts: Drafts | null;
  /** The frame around the elements that are being turned, which turns with them. */
  held: TurnedBox | null;
  guides: readonly Guide[];
  /** Where the pointer can take hold of the page. */
  isPanning: boolean;
  /** The element to which the end of a line would be connected. */
  targetId: string | null;
  peers: readonly SlidePeer[];
  /**
   * The element in which the person wanted to write while somebody else does; `count` tells one attempt from the next.
   */
  refused: { id: string; count: number } | null;
  /** Pictures that are being uploaded. */
  arriving: readonly ArrivingImage[];
}

const RESTING = { drafts: null, held: null, guides: [], targetId: null };

/** A picture on its way to the server, which already has its place. */
export interface ArrivingImage extends Box {
  id: string;
  address: string;
}

/** What gestures and keys work with. */
export interface CanvasTools {
  deck: Deck;
  live: StoreApi<CanvasLive>;
  /** The canvas itself. */
  viewport: () => HTMLElement;
  /** Tells the tools in which element the page shows. */
  attach: (viewport: HTMLElement | null) => void;
  /** What the mouse is doing; whoever may no longer edit has it given up. */
  running: { cancel?: (() => void) | undefined };
  /** The part of the page that an element has. */
  frame: (id: string) => HTMLElement | null;
}

const toolsOf = new WeakMap<Deck, CanvasTools>();

/** A deck has one canvas, whose tools others may need: what is inserted from beside it, for example. */
export function canvasToolsOf(deck: Deck): CanvasTools {
  const tools = toolsOf.get(deck) ?? createCanvasTools(deck);
  toolsOf.set(deck, tools);
  return tools;
}

function createCanvasTools(deck: Deck): CanvasTools {
  let viewport: HTMLElement | null = null;
  return {
    deck,
    live: createStore<CanvasLive>(() => ({
      ...RESTING,
      isPanning: false,
      peers: [],
      refused: null,
      arriving: [],
    })),
    viewport: () => viewport!,
    running: {},
    attach: (element) => void (viewport = element ?? viewport),
    frame: (id) => viewport!.querySelector(`[data-canvas-page] [data-element-id="${CSS.escape(id)}"]`),
  };
}

export const CanvasContext = createContext<CanvasTools | null>(null);
export const useCanvas = (): CanvasTools => use(CanvasContext)!;
export const useCanvasLive = <Selected>(select: (live: CanvasLive) => Selected): Selected =>
  useStore(useCanvas().live, select);

/** A gesture is over. */
export const endLive = ({ live }: CanvasTools): void => live.setState(RESTING);

// ---- The page on the screen

type Room = Pick<Box, "width" | "height">;

interface PagePlace {
  canvasWidth: number;
  canvasHeight: number;
  zoom: number;
  panX: number;
  panY: number;
}

/** Kept free around a page, also when it is larger than the canvas. */
const MARGIN = 60;

/** The page's upper left corner, from that of the canvas. On whole pixels, so that text stays sharp. */
export function originOf(place: PagePlace, room: Room): Point {
  const { x, y } = exactOrigin(place, room);
  return { x: Math.round(x), y: Math.round(y) };
}

function exactOrigin(place: PagePlace, room: Room): Point {
  const { canvasWidth, canvasHeight, zoom } = place;
  const { x, y } = withinReach(place, room);
  return { x: (room.width - canvasWidth * zoom) / 2 + x, y: (room.height - canvasHeight * zoom) / 2 + y };
}

/** A page that has room can't be moved, and none can be lost. */
export function withinReach(
  { canvasWidth, canvasHeight, zoom, panX, panY }: PagePlace,
  { width, height }: Room,
): Point {
  const reach = (page: number, room: number) => Math.max(0, (page * zoom + 2 * MARGIN - room) / 2);
  const [reachX, reachY] = [reach(canvasWidth, width), reach(canvasHeight, height)];
  return {
    x: Math.min(reachX, Math.max(-reachX, panX)),
    y: Math.min(reachY, Math.max(-reachY, panY)),
  };
}

export function pagePlace({ deck }: CanvasTools): PagePlace {
  const { presentation, zoom, panX, panY } = deck.store.getState();
  const { canvasWidth = 1280, canvasHeight = 720 } = presentation ?? {};
  return { canvasWidth, canvasHeight, zoom, panX, panY };
}

/** The place on the page of something that is known by its place in the window. */
export function toPage(
  tools: CanvasTools,
  { clientX, clientY }: Pick<MouseEvent, "clientX" | "clientY">,
  /** The canvas in the window: asking for it at each movement costs a layout. */
  room: DOMRect = tools.viewport().getBoundingClientRect(),
): Point {
  const place = pagePlace(tools);
  const origin = originOf(place, room);
  return {
    x: (clientX - room.left - origin.x) / place.zoom,
    y: (clientY - room.top - origin.y) / place.zoom,
  };
}

/** Moves the page, as far as there is anything to see. */
export function panTo(tools: CanvasTools, panX: number, panY: number): void {
  const place = pagePlace(tools);
  const room = tools.viewport().getBoundingClientRect();
  const [before, after] = [withinReach(place, room), withinReach({ ...place, panX, panY }, room)];
  if (before.x !== after.x || before.y !== after.y) tools.deck.store.getState().setPan(after.x, after.y);
}

/** Browsers scroll to where somebody writes, also in what can't be scrolled by hand: the page moves there instead. */
export function panAsScrolled(tools: CanvasTools): void {
  const viewport = tools.viewport();
  const { scrollLeft, scrollTop } = viewport;
  if (scrollLeft === 0 && scrollTop === 0) return;
  viewport.scrollTo(0, 0);
  const { panX, panY } = pagePlace(tools);
  panTo(tools, panX - scrollLeft, panY - scrollTop);
}

/** Zooms the canvas. What lies under the pointer stays there. */
export function zoomAt(
  tools: CanvasTools,
  wanted: number,
  { clientX, clientY }: Pick<MouseEvent, "clientX" | "clientY">,
): void {
  const { setZoom, setPan } = tools.deck.store.getState();
  const room = tools.viewport().getBoundingClientRect();
  const before = pagePlace(tools);
  const origin = exactOrigin(before, room);
  const [x, y] = [clientX - room.left, clientY - room.top];
  setZoom(wanted);
  const after = pagePlace(tools);
  const ratio = after.zoom / before.zoom;
  const pan = {
    panX: x - (x - origin.x) * ratio - (room.width - after.canvasWidth * after.zoom) / 2,
    panY: y - (y - origin.y) * ratio - (room.height - after.canvasHeight * after.zoom) / 2,
  };
  const reached = withinReach({ ...after, ...pan }, room);
  setPan(reached.x, reached.y);
}

// ---- Writing

export function startWriting(tools: CanvasTools, id: string): void {
  if (mayWrite(tools, id)) tools.deck.store.getState().setEditing(id);
}

/**
 * Whether this person may write in an element, or a table's cell. One does at a time: its text goes as a whole, and two would
 * only be put together at each pause. Whoever may not is shown who is there.
 */
export function mayWrite({ live }: CanvasTools, id: string, cellId?: string): boolean {
  const { peers, refused } = live.getState();
  const isTaken = peers.some(({ editing, cell }) => editing === id && cell === cellId);
  if (isTaken) live.setState({ refused: { id, count: (refused?.count ?? 0) + 1 } });
  return !isTaken;
}

/**
 * Writes moved elements into the deck, as one step to undo; nothing when nothing has changed. Whatever somebody else
 * has deleted meanwhile stays deleted, and what they have changed otherwise stays as it is.
 */
export function writeDrafts(
  { deck }: CanvasTools,
  before: readonly SlideElement[],
  drafts: Drafts,
  /** Whether the change is one of several that follow each other quickly: all of them are one step. */
  { isSeries = false } = {},
): void {
  const changes = before.flatMap((element) => {
    const updates = changedFields(element, drafts.get(element.id) ?? element);
    return updates ? [{ id: element.id, updates }] : [];
  });
  const { presentation, updateElements } = deck.store.getState();
  if (!presentation || changes.length === 0) return;
  const { pushSnapshot, pushSnapshotDebounced } = deck.history.getState();
  (isSeries ? pushSnapshotDebounced : pushSnapshot)(presentation.pages);
  updateElements(changes);
}
