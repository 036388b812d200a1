import { createContext, use } from "react";
import { createStore, type StoreApi, useStore } from "zustand";
import type { Box, Point } from "#protocol/slides/boxes.ts";
import { changedFields } from "#protocol/slides/diff.ts";
import type { SlideElement } from "#protocol/slides/model.ts";
import type { Deck } from "../store/deck.ts";
import type { Drafts } from "./geometry/drafts.ts";
import type { Guide } from "./geometry/snap.ts";

/** What shows only while the person moves something, and to them alone. */
export interface CanvasLive {
  drafts: Drafts | null;
  guides: readonly Guide[];
  /** Where the pointer can take hold of the page. */
  isPanning: boolean;
  /** To which the end of a line would be connected. */
  targetId: string | null;
  /** Pictures that are being uploaded. */
  arriving: readonly ArrivingImage[];
}

const RESTING = { drafts: null, guides: [], targetId: null };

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
  /** To be told of it. */
  attach: (viewport: HTMLElement | null) => void;
  /** The part of the page that an element has. */
  frame: (id: string) => HTMLElement | null;
}

export function createCanvasTools(deck: Deck): CanvasTools {
  let viewport: HTMLElement | null = null;
  return {
    deck,
    live: createStore<CanvasLive>(() => ({ ...RESTING, isPanning: false, arriving: [] })),
    viewport: () => viewport!,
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
export function originOf(place: PagePlace, room: Pick<Box, "width" | "height">): Point {
  const { canvasWidth, canvasHeight, zoom } = place;
  const { x, y } = withinReach(place, room);
  return {
    x: Math.round((room.width - canvasWidth * zoom) / 2 + x),
    y: Math.round((room.height - canvasHeight * zoom) / 2 + y),
  };
}

/** A page that has room can't be moved, and none can be lost. */
export function withinReach(
  { canvasWidth, canvasHeight, zoom, panX, panY }: PagePlace,
  { width, height }: Pick<Box, "width" | "height">,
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

/** Where on the page something lies that is known by its place in the window. */
export function toPage(
  tools: CanvasTools,
  { clientX, clientY }: Pick<MouseEvent, "clientX" | "clientY">,
): Point {
  const room = tools.viewport().getBoundingClientRect();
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

/** What lies under the pointer stays there. */
export function zoomAt(
  tools: CanvasTools,
  wanted: number,
  pointer: Pick<MouseEvent, "clientX" | "clientY">,
): void {
  const { deck, viewport } = tools;
  const held = toPage(tools, pointer);
  deck.store.getState().setZoom(wanted);
  const place = pagePlace(tools);
  const room = viewport().getBoundingClientRect();
  const middle = { x: held.x - place.canvasWidth / 2, y: held.y - place.canvasHeight / 2 };
  const pan = {
    panX: pointer.clientX - room.left - room.width / 2 - middle.x * place.zoom,
    panY: pointer.clientY - room.top - room.height / 2 - middle.y * place.zoom,
  };
  const { x, y } = withinReach({ ...place, ...pan }, room);
  deck.store.getState().setPan(x, y);
}

// ---- Writing

/**
 * One step to undo; nothing when nothing has changed. Whatever somebody else has deleted meanwhile stays deleted, and what
 * they have changed otherwise stays as it is.
 */
export function writeDrafts(
  { deck: { store, history } }: CanvasTools,
  before: readonly SlideElement[],
  drafts: Drafts,
  /** Of changes that follow each other quickly, all are one step. */
  { isSeries = false } = {},
): void {
  const { presentation, updateElements } = store.getState();
  const changes = before.flatMap((element) => {
    const updates = changedFields(element, drafts.get(element.id) ?? element);
    return updates ? [{ id: element.id, updates }] : [];
  });
  if (!presentation || changes.length === 0) return;
  const { pushSnapshot, pushSnapshotDebounced } = history.getState();
  (isSeries ? pushSnapshotDebounced : pushSnapshot)(presentation.pages);
  updateElements(changes);
}
