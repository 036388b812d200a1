import { type RefObject, useEffect, useEffectEvent } from "react";
import { isOnMac } from "#src/ui/keys.tsx";
import { isPrimaryButtonPress } from "#src/ui/pointer.ts";
import { markDeckUsed } from "../../store/deckScope.tsx";
import { type CanvasTools, pagePlace, panTo, startWriting, withinReach, zoomAt } from "../canvasTools.ts";
import { isWriting } from "../keys/isCanvasUsed.ts";
import { drag, isAppending } from "./drag.ts";
import { elementUnder, panPage, pressElement } from "./press.ts";
import type { MarqueeSelection } from "./useMarqueeSelection.ts";

interface CanvasMouseOptions {
  isReadOnly: boolean;
  marquee: MarqueeSelection;
  openMenu: (at: { visible: true; x: number; y: number }) => void;
}

/** The elements in which a double press opens what is in them. */
const OPENED = ["text", "shape", "table", "image"];

/** Everything that the mouse and the touchpad do on the canvas begins here. */
export function useCanvasMouse(
  tools: CanvasTools,
  viewport: RefObject<HTMLElement | null>,
  options: CanvasMouseOptions,
): void {
  const { store } = tools.deck;

  /** Whether what lies there hears the press itself: a control, or the text in which the person writes. */
  const isItsOwn = ({ target }: Event): boolean => {
    const { editingElementId } = store.getState();
    const place = target as Element;
    const frame = editingElementId && `[data-element-id="${CSS.escape(editingElementId)}"]`;
    return place.closest("[data-canvas-ui]") !== null || Boolean(frame && place.closest(frame));
  };

  const press = useEffectEvent((event: MouseEvent) => {
    markDeckUsed(tools.deck);
    if (isItsOwn(event)) return;
    event.stopPropagation();
    // no text gets marked by a movement
    event.preventDefault();
    const { selectedElementIds, selectElement, clearSelection, setEditing, editingElementId } =
      store.getState();
    if (editingElementId !== null) setEditing(null);
    const canvas = tools.viewport();
    // it says where the keyboard is to those who came by it
    canvas.toggleAttribute("data-pressed", true);
    canvas.focus({ preventScroll: true });

    const isPrimary = isPrimaryButtonPress(event);
    if (event.button === 1 || (isPrimary && (options.isReadOnly || tools.live.getState().isPanning)))
      return panPage(tools, event);
    if (options.isReadOnly) return;
    const element = elementUnder(tools, event);
    if (!isPrimary || (isOnMac() && event.ctrlKey)) {
      // the menu is about what lies there
      if (!element) clearSelection();
      else if (!selectedElementIds.includes(element.id)) selectElement(element.id);
      return;
    }
    if (element && !element.locked) return pressElement(tools, event, element);
    options.marquee.startSelection(event, canvas.querySelector("[data-canvas-page]")!);
    drag(
      tools,
      event,
      () => ({
        move: ({ event: moved }) => options.marquee.updateSelection(moved),
        end: options.marquee.endSelection,
        cancel: options.marquee.cancelSelection,
      }),
      {
        click() {
          if (element) selectElement(element.id, isAppending(event));
          else if (!isAppending(event)) clearSelection();
        },
      },
    );
  });

  const open = useEffectEvent((event: MouseEvent) => {
    if (isItsOwn(event)) return;
    event.stopPropagation();
    const element = options.isReadOnly ? undefined : elementUnder(tools, event);
    if (element && OPENED.includes(element.type)) startWriting(tools, element.id);
  });

  const openMenu = useEffectEvent((event: MouseEvent) => {
    if (isItsOwn(event)) return;
    event.preventDefault();
    if (!options.isReadOnly) options.openMenu({ visible: true, x: event.clientX, y: event.clientY });
  });

  /** Links on a page are followed in the show. Who takes hold of a film doesn't want to hear it: its buttons play it. */
  const stayQuiet = useEffectEvent((event: MouseEvent) => {
    const heard = options.isReadOnly ? "a[href]" : "a[href], video";
    if ((event.target as Element).closest(heard)) event.preventDefault();
  });

  const { isReadOnly } = options;
  useEffect(() => {
    if (isReadOnly) tools.running.cancel?.();
    return () => tools.running.cancel?.();
  }, [tools, isReadOnly]);
  useEffect(() => {
    const canvas = viewport.current!;
    const listening = new AbortController();
    const { signal } = listening;
    canvas.addEventListener("mousedown", (event) => press(event), { signal, capture: true });
    canvas.addEventListener("dblclick", (event) => open(event), { signal, capture: true });
    canvas.addEventListener("contextmenu", (event) => openMenu(event), { signal });
    canvas.addEventListener("wheel", (event) => turnWheel(tools, event), { signal, passive: false });
    canvas.addEventListener("click", (event) => stayQuiet(event), { signal });
    canvas.addEventListener("blur", () => canvas.toggleAttribute("data-pressed", false), { signal });
    listenForSpace(tools, canvas, signal);
    return () => listening.abort();
  }, [tools, viewport]);
}

const LINE_PX = 16;
/** How far one event of a wheel zooms at most: one notch says as much as a long way of two fingers. */
const MOST_ZOOM = 25;

/** Two fingers move the page, or zoom it; so does a wheel, with Ctrl. */
function turnWheel(tools: CanvasTools, event: WheelEvent): void {
  event.preventDefault();
  const scale = event.deltaMode === WheelEvent.DOM_DELTA_LINE ? LINE_PX : 1;
  const [dx, dy] = [event.deltaX * scale, event.deltaY * scale];
  if (event.ctrlKey || event.metaKey) {
    const way = Math.min(MOST_ZOOM, Math.max(-MOST_ZOOM, dy));
    return zoomAt(tools, tools.deck.store.getState().zoom * Math.exp(-way / 100), event);
  }
  const { x, y } = withinReach(pagePlace(tools), tools.viewport().getBoundingClientRect());
  panTo(tools, x - dx, y - dy);
}

/** Has the mouse move the page while the space bar is held. */
function listenForSpace({ live }: CanvasTools, canvas: HTMLElement, signal: AbortSignal): void {
  const setPanning = (isPanning: boolean) => {
    if (live.getState().isPanning !== isPanning) live.setState({ isPanning });
    canvas.toggleAttribute("data-panning", isPanning);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.code !== "Space" || event.repeat || live.getState().isPanning || isWriting()) return;
    // a button in the canvas is pressed by it
    if (event.target !== canvas) return;
    event.preventDefault();
    event.stopPropagation();
    setPanning(true);
  };
  const onKeyUp = (event: KeyboardEvent) => event.code === "Space" && setPanning(false);
  canvas.addEventListener("keydown", onKeyDown, { signal });
  window.addEventListener("keyup", onKeyUp, { signal });
  window.addEventListener("blur", () => setPanning(false), { signal });
}
