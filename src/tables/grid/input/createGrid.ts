/*
 * Builds the grid's elements, joins the shared core with editing, keyboard, pointer and screen
 * reader, and returns the handle by which a host drives it. Browser events go to these helpers,
 * which change the core; the core's callbacks then ask for a paint and tell the overlays.
 * Scrolling is native: an empty spacer gives the scroller its range, and the position read back
 * from it is painted at once on the canvas below. Painting waits for the fonts and for a size. New
 * props must pass through the core before the editor follows them and the layout is done again.
 */
import { CellImageCache } from "../cells/images.ts";
import { IconSpriteCache } from "../cells/icons.ts";
import { rendererForKind } from "../cells/renderers.ts";
import { CELL_DIGITS, forgetTextWidths, loadCanvasFonts } from "../cells/text.ts";
import { drawGrid } from "../engine/drawGrid.ts";
import type { GridTexts } from "../engine/frame.ts";
import { regionInSight } from "../engine/geometry.ts";
import { isNameCut } from "../engine/paintHeader.ts";
import { activeCellBox } from "../engine/places.ts";
import { APPEND_COLUMN_WIDTH, MAX_SCROLL_HEIGHT } from "../engine/sizes.ts";
import type { CellAddress, GridGeometry, GridHandle, GridProps, ScrollState } from "../engine/types.ts";
import { createLogger } from "#src/services/log.ts";
import { reportRendererError } from "#src/tables/data/diagnostics.ts";
import { isWithinBox } from "./boxes.ts";
import { GridCore } from "./core.ts";
import { CellEditing, type EditSession } from "./editing.ts";
import { GridKeyboard, isMod } from "./keyboard.ts";
import { GridPointer, type GridPress } from "./pointer.ts";
import { createScreenReaderGrid, type ScreenReaderTexts } from "./screenReader.ts";
import type { GridSelection } from "./selection.ts";
import { isInsideGridOverlay } from "./steps.ts";
import { placeTextarea } from "./textareaPlace.ts";
import { ContainerSizeTracker } from "./viewport.ts";

export type { EditSession } from "./editing.ts";

/** What floats over the grid reads here where it belongs. */
export interface GridOverlaySource {
  /**
   * Listeners get no data: they are told that something has changed and call read for the new
   * state. The returned function removes the listener.
   */
  subscribe(listener: () => void): () => void;
  /** Another object after each change. */
  read(): GridOverlayState;
  readonly editing: Pick<CellEditing, "finish" | "propose" | "writeOn" | "takeKeys">;
  readonly pointer: Pick<GridPointer, "isInsidePrefillingRow">;
  readonly textarea: HTMLTextAreaElement;
  readonly element: HTMLElement;
}

export interface GridOverlayState {
  session: EditSession | null;
  props: GridProps;
  coordInstance: GridGeometry;
  scrollState: ScrollState;
  real2RowIndex(realIndex: number): number | undefined;
}

/** Where the person was, for a grid that is built anew when its pane shows again. */
export interface GridMemory {
  scrollLeft: number;
  scrollTop: number;
  activeCell: CellAddress | null;
  selection: GridSelection;
}

export interface OpenGrid extends GridHandle {
  /** What the grid remembers of where the person was, also after its end. */
  remember(): GridMemory;
  /** Sets the grid's words in another language. */
  setWords(words: GridWords): void;
  readonly overlays: GridOverlaySource;
}

export interface GridWords extends GridTexts, ScreenReaderTexts {
  /** The text for the keys that begin a line in an editor of several ones. */
  newLine: string;
}

const log = createLogger("Grid");
/** How long after the last movement scrolling has ended. */
const SCROLL_END_MS = 120;

/** The grid in this element: canvas below, native scrolling above it, and a text area that has the focus. */
export function createGrid(
  element: HTMLElement,
  props: GridProps,
  words: GridWords,
  memory?: GridMemory,
): OpenGrid {
  const dom = buildDom(element);
  const { canvas, scroller, spacer, textarea } = dom;
  const images = new CellImageCache(() => paintSoon());
  const icons = new IconSpriteCache();
  const listeners = new Set<() => void>();
  // One signal removes the listeners that are added here to elements, window, fonts and density
  // queries. It also serves as the mark that the grid has ended.
  const endings = new AbortController();
  // Painting and the screen reader look this up at each use, so setWords has to replace only this
  // variable.
  let texts = words;
  let overlayState: GridOverlayState | null = null;
  let frame = 0;
  let hasFonts = false;
  let scrollEnd: ReturnType<typeof setTimeout> | undefined;
  let lastPointer = "mouse";
  // A place that is still to be scrolled to. It stays set until there are rows and a width, and
  // remember hands it out meanwhile, because the scroll state doesn't show it yet. What was
  // remembered goes before the host's initial place.
  let leftAt: Pick<ScrollState, "scrollLeft" | "scrollTop"> | undefined = memory ?? props.initialPlace;

  const core: GridCore = new GridCore(props, {
    kinds: {
      pointerHandling: rendererForKind,
      measure(cell, room) {
        const { theme } = core.props;
        const size = rendererForKind(cell.type).measure?.(cell, { theme, ...room });
        return size ?? { ...room, totalHeight: room.height };
      },
    },
    paint: () => paintSoon(),
    place: () => element.getBoundingClientRect(),
    scrollTo: (place) => scrollTo(place),
    // By now the core has moved on to the new cell. What was being written is saved first, so that
    // the announcement and the overlays come after the end of that editing.
    onActiveCellChanged: () => {
      editing.finish("save");
      reader.announce();
      tellOverlays();
    },
    onSelected: () => reader.announce(),
  });
  const editing: CellEditing = new CellEditing(core, {
    textarea,
    onChanged() {
      // by the next frame the next press may have come, which is meant for the cells below
      textarea.style.pointerEvents = editing.session ? "auto" : "none";
      reader.label(editing.session?.columnId);
      // the cell now holds what was written or chosen
      if (!editing.session) reader.announce();
      tellOverlays();
      paintSoon();
    },
  });
  const keyboard = new GridKeyboard(core, editing);
  const pointer = new GridPointer(core, {
    scrollBy: (x, y) =>
      scrollTo({
        scrollLeft: core.scrollState.scrollLeft + x,
        scrollTop: core.scrollState.scrollTop + y,
      }),
    paint: () => paintSoon(),
    setCursor(cursor) {
      scroller.style.cursor = cursor;
    },
    startEditing: () => editing.open(),
    endEditing: () => editing.finish("save"),
  });
  const reader = createScreenReaderGrid(core, dom, () => texts);
  const size = new ContainerSizeTracker(element, () => measure());

  // ---- Painting

  /** Paints the grid with the next frame, where something is marked as changed. */
  function paintSoon() {
    // However many changes come before the next frame, one request is enough: a frame that is
    // already asked for is kept. After the end nothing is asked for any more.
    if (!endings.signal.aborted) frame ||= requestAnimationFrame(paint);
  }

  function paint() {
    // Scrolling and measuring call this directly. A frame that was already asked for would paint
    // the same state again, so it is dropped, and the zero lets paintSoon ask for the next one.
    cancelAnimationFrame(frame);
    frame = 0;
    // Nothing is lost by leaving here: onFonts asks for a paint once the letters are there, and
    // measure paints when the grid has got a size.
    if (!hasFonts || core.width === 0 || core.height === 0) return;
    placeTextarea(core, editing, dom, texts.newLine);
    try {
      drawGrid(canvas, {
        ...core.props,
        coordInstance: core.coordInstance,
        height: core.height,
        scrollState: core.scrollState,
        mouseState: core.mouseState,
        hoverCellPosition: core.hoverCellPosition,
        activeCell: core.activeCell,
        activeCellBound: core.activeCellBound,
        isEditing: core.isEditing,
        selection: core.selection,
        isSelecting: core.isSelecting,
        isFilling: core.isFilling,
        isInteracting: core.isInteracting,
        isFillEnabled: core.isFillEnabled,
        dragState: core.dragState,
        columnResizeState: core.columnResizeState,
        hoveredColumnResizeIndex: core.hoveredColumnResizeIndex,
        columnFreezeState: core.columnFreezeState,
        getLinearRow: core.getLinearRow,
        real2RowIndex: core.real2RowIndex,
        imageManager: images,
        spriteManager: icons,
        texts,
      });
    } catch (error) {
      // A failure in drawing stays within this frame. The screen reader's copy is still written
      // below, and the next change tries to paint again.
      log.error("[RenderLayer] drawGrid failed", error);
      reportRendererError();
    }
    reader.writeSoon(core.scrollState.isScrolling);
  }

  function tellOverlays() {
    // The old object goes before anybody is told. The first read afterwards builds a new one, and
    // further reads return that same object until the next change, so listeners can compare by
    // identity.
    overlayState = null;
    for (const listener of listeners) listener();
  }

  // ---- Size and scrolling

  function measure() {
    // A hidden pane has no size and keeps everything as it was.
    if (size.width === 0 || size.height === 0) return;
    // The client size leaves out the scroll bars, so cells aren't laid out underneath them.
    core.resize(scroller.clientWidth, scroller.clientHeight);
    layOut();
    // The spacer has its new size by now. Written earlier, these positions could be cut off by the
    // browser at the end of the old, shorter range.
    scroller.scrollLeft = core.scrollState.scrollLeft;
    scroller.scrollTop = toNative(core.scrollState.scrollTop);
    returnToPlace();
    readScroll();
    paint();
    tellOverlays();
    askForRows();
  }

  // The spacer's size decides whether scroll bars show, and the bars take room from the cells. So
  // the room is made, the client size is compared with the one used for the layout, and on a
  // difference both steps are done once more.
  function layOut() {
    makeRoom();
    // a bar that came or went has changed what is in sight
    if (scroller.clientWidth === core.width && scroller.clientHeight === core.height) return;
    if (scroller.clientWidth === 0 || !size.isUpToDate()) return;
    core.resize(scroller.clientWidth, scroller.clientHeight);
    makeRoom();
  }

  function makeRoom() {
    const { totalWidth, totalHeight, containerHeight } = core.coordInstance;
    const addColumn = core.props.isColumnAppendEnable ? APPEND_COLUMN_WIDTH : 0;
    spacer.style.width = `${totalWidth + addColumn}px`;
    // Adding what the summary takes makes the native range equal to that of the rows. With 2000 of
    // rows, a grid height of 600 and 560 left for rows, the spacer gets 2040, and 2040 - 600 is
    // the same 1440 as 2000 - 560.
    const height = totalHeight + core.height - containerHeight;
    spacer.style.height = `${Math.min(height, MAX_SCROLL_HEIGHT)}px`;
  }

  /** Beyond what a browser scrolls, one of its pixels stands for several. */
  function scale(): number {
    const { totalHeight, containerHeight } = core.coordInstance;
    const range = totalHeight - containerHeight;
    const nativeRange = MAX_SCROLL_HEIGHT - core.height;
    // If the rows need a range of 30 million and the browser offers 10 million, the factor is 3: a
    // native position of 1000 stands for 3000 in the grid. Shorter grids keep a factor of 1.
    return range > nativeRange ? range / nativeRange : 1;
  }
  const toNative = (scrollTop: number) => scrollTop / scale();

  function scrollTo(place: { scrollLeft?: number; scrollTop?: number }) {
    if (place.scrollLeft !== undefined) scroller.scrollLeft = place.scrollLeft;
    if (place.scrollTop !== undefined) scroller.scrollTop = toNative(place.scrollTop);
    // The browser limits what was set to its range, so the real position is read back. This
    // doesn't wait for the scroll event, which then finds nothing new and returns early.
    readScroll();
  }

  /** Reads how far the grid has scrolled, and paints at once, so that editors and cells move together. */
  function readScroll() {
    // A hidden scroller reports 0 for its position. Taking that over would lose the place where
    // the person was.
    if (scroller.clientHeight === 0) return;
    const scrollTop = scroller.scrollTop * scale();
    const { scrollLeft } = scroller;
    if (scrollTop === core.scrollState.scrollTop && scrollLeft === core.scrollState.scrollLeft) return;
    core.scrollState = { scrollLeft, scrollTop, isScrolling: true };
    core.props.onScrolled?.({ scrollLeft, scrollTop });
    // Each movement starts the wait anew, so isScrolling falls back to false 120 ms after the last
    // one, and one more paint follows.
    clearTimeout(scrollEnd);
    scrollEnd = setTimeout(() => {
      core.scrollState = { ...core.scrollState, isScrolling: false };
      paintSoon();
    }, SCROLL_END_MS);
    pointer.stay();
    paint();
    const { cellErrors, cellLoadings, columnLoadings, prefilling } = core.props;
    // Telling the overlays on each step of scrolling is work for their listeners, so it is done
    // when there is something that may float over cells: an editor, errors, loading marks or a row
    // being prefilled.
    if (editing.session || cellErrors.length > 0 || cellLoadings || columnLoadings || prefilling)
      tellOverlays();
    askForRows();
  }

  /** Returns to where the person was, as soon as there are rows. */
  function returnToPlace() {
    const place = leftAt;
    if (!place || core.props.rows.count === 0 || core.width === 0) return;
    // Cleared before scrolling, so that later calls from measure and set don't pull the person
    // back again.
    leftAt = undefined;
    scroller.scrollLeft = place.scrollLeft;
    scroller.scrollTop = toNative(place.scrollTop);
    const { rows, columns, initialPlace } = core.props;
    // A remembered grid brings its own active cell, which is restored further below. The host's
    // cell counts for a grid without memory, and is selected only if its record and field are
    // found and no other cell is active yet.
    const cell = memory ? null : initialPlace?.activeCell;
    const row = cell ? rows.indexOf(cell.recordId) : undefined;
    const column = columns.findIndex(({ id }) => id === cell?.fieldId);
    if (row !== undefined && column >= 0 && !core.activeCell) core.select([column, row]);
  }

  function askForRows() {
    const { coordInstance, rows, scrollState, props: now } = core;
    if (coordInstance.pureRowCount === 0) return;
    const { startRowIndex, stopRowIndex } = regionInSight(coordInstance, scrollState);
    const first = rows.getLinearRow(startRowIndex)?.realIndex ?? 0;
    const last = rows.getLinearRow(stopRowIndex)?.realIndex ?? first;
    // Rows in sight are counted with headings and the row for appending, while the host is asked
    // by places of records. The limits keep the request between the first and the last record.
    now.rows.want(Math.max(0, first), Math.min(Math.max(last, first), coordInstance.pureRowCount - 1));
  }

  // ---- What the browser tells

  const on = <Type extends keyof HTMLElementEventMap>(
    target: HTMLElement,
    type: Type,
    listener: (event: HTMLElementEventMap[Type]) => void,
    options: AddEventListenerOptions = {},
  ) => target.addEventListener(type, listener, { ...options, signal: endings.signal });

  const pressAt = (event: MouseEvent): GridPress => {
    const { left, top } = element.getBoundingClientRect();
    const { clientX, clientY, shiftKey, detail } = event;
    // Places are kept twice: from the grid's corner to find cells, and in the window's own
    // measure. A press counts as repeated from the second click of a series on, when detail is 2
    // or more.
    const at = { x: clientX - left, y: clientY - top, clientX, clientY };
    return { ...at, shiftKey, metaKey: isMod(event), isRepeated: detail > 1 };
  };
  // Bars lie within the scroller but outside its client size. Presses there are left to the
  // browser.
  const isOnScrollBar = ({ x, y }: GridPress) => x >= scroller.clientWidth || y >= scroller.clientHeight;

  on(scroller, "scroll", readScroll, { passive: true });
  on(scroller, "pointerdown", (event) => {
    // Kept for the click that follows, whose handler has to know whether a finger made it.
    lastPointer = event.pointerType;
    const press = pressAt(event);
    if (event.button !== 0 || isOnScrollBar(press) || isInsideGridOverlay(event.target)) return;
    // A finger scrolls; its tap comes as a click.
    if (event.pointerType === "touch") return;
    // With the pointer captured, moves and the release still arrive here when a drag leaves the
    // grid.
    scroller.setPointerCapture(event.pointerId);
    pointer.press(press);
    focus();
  });
  // Else the press would take the focus from the text area.
  on(scroller, "mousedown", (event) => {
    if (!isOnScrollBar(pressAt(event))) event.preventDefault();
  });
  on(scroller, "pointermove", (event) => {
    if (event.pointerType === "touch") return;
    pointer.move(pressAt(event));
    const { mouseState, props: now } = core;
    const column = mouseState.type === "ColumnHeader" ? now.columns[mouseState.columnIndex] : undefined;
    scroller.title = column && isNameCut(column, now) ? column.name : "";
  });
  on(scroller, "pointerup", (event) => pointer.release(pressAt(event)));
  on(scroller, "pointercancel", (event) => pointer.release(pressAt(event), true));
  on(scroller, "pointerleave", () => pointer.leave());
  on(scroller, "click", (event) => {
    const press = pressAt(event);
    if (isOnScrollBar(press)) return;
    // The press of a finger was passed over above, since it might have begun a scroll. A tap
    // therefore gets its press and release here, before the click that a mouse would give as well.
    if (lastPointer === "touch") {
      pointer.press(press);
      pointer.release(press);
      focus();
    }
    pointer.click(press);
  });
  on(scroller, "dblclick", (event) => pointer.doubleClick(pressAt(event)));
  on(scroller, "contextmenu", (event) => {
    event.preventDefault();
    // The menu gives the focus back to whoever had it.
    focus();
    pointer.contextMenu(pressAt(event));
  });
  for (const type of ["dragover", "drop"] as const)
    on(scroller, type, (event) => {
      const { dataTransfer: carried } = event;
      const cell = pointer.cellAt(pressAt(event));
      // Without preventDefault the browser refuses the drop, so leaving here is how a cell
      // declines what is carried.
      if (!carried || !cell || !core.props.mayDrop?.(cell, carried)) return;
      event.preventDefault();
      event.stopPropagation();
      carried.dropEffect = "copy";
      // it shows where it would go
      editing.finish("save");
      // This runs on each dragover, too. Selecting first makes the cell under the pointer active,
      // and the drop then goes to that same cell.
      core.select(cell);
      paintSoon();
      if (type === "drop") core.props.onDrop?.(cell, carried);
    });
  on(
    scroller,
    "wheel",
    (event) => {
      // The wheel is taken from the grid only while the cell itself has moved. At the ends of its
      // text the event goes on and scrolls the grid. Such a listener must not be passive, else
      // preventDefault would have no effect.
      if (scrollActiveCell(event)) event.preventDefault();
    },
    { passive: false },
  );

  /** Scrolls within a cell that shows only a part of its text, up to its ends. */
  function scrollActiveCell(event: WheelEvent): boolean {
    const { activeCellBound: bound } = core;
    const box = activeCellBox(core);
    if (!bound?.scrollEnable || !box || isMod(event) || !isWithinBox(pressAt(event), box)) return false;
    // Some devices count in lines, not pixels: three lines become 60 pixels here.
    const distance = event.deltaY * (event.deltaMode === WheelEvent.DOM_DELTA_LINE ? 20 : 1);
    // With 200 of text in a height of 80 the position runs from 0 to 120, so 60 more from 110
    // stops at 120.
    const scrollTop = Math.max(0, Math.min(bound.scrollTop + distance, bound.totalHeight - bound.height));
    if (scrollTop === bound.scrollTop) return false;
    core.activeCellBound = { ...bound, scrollTop };
    paintSoon();
    return true;
  }

  on(textarea, "keydown", (event) => keyboard.press(event));
  on(textarea, "compositionstart", () => editing.onTyped(true));
  on(textarea, "input", (event) => editing.onTyped((event as InputEvent).isComposing));
  // The last input event of a composition can still say that it is composing, so its end is
  // reported on its own.
  on(textarea, "compositionend", () => editing.onTyped(false));
  on(textarea, "beforeinput", (event) => {
    // The browser's own undo would bring back what was typed into another cell.
    if (!editing.session && event.inputType.startsWith("history")) event.preventDefault();
  });
  on(textarea, "contextmenu", (event) => {
    if (!editing.session) event.preventDefault();
  });
  on(textarea, "focus", () => reader.announce());
  // While blur is being handled, the element that gets the focus next isn't the active one yet. A
  // frame later it is known whether the keyboard has really left the editor.
  const saveWhenLeft = () =>
    requestAnimationFrame(() => {
      const { activeElement } = document;
      // Another window has the keyboard, or a list that belongs to the editor.
      if (activeElement === textarea || !document.hasFocus() || isInsideGridOverlay(activeElement)) return;
      editing.finish("save");
    });
  on(textarea, "blur", saveWhenLeft);
  // From a list of the editor the focus can go elsewhere without touching the text area, which
  // then gets no blur.
  on(document.body, "focusout", ({ target }) => isInsideGridOverlay(target) && saveWhenLeft());
  // before anybody asks whether something would be lost with the window
  window.addEventListener("beforeunload", () => editing.finish("save"), {
    capture: true,
    signal: endings.signal,
  });
  for (const type of ["copy", "cut", "paste"] as const)
    on(textarea, type, (event) => {
      const chosen = core.chosen();
      // While a cell is being edited, the browser copies and pastes within its text by itself.
      if (editing.session) return;
      if (type === "paste") event.preventDefault();
      const isIntoEmpty = type === "paste" && core.coordInstance.pureRowCount === 0;
      // With nothing chosen there is nothing to act on, except that a table without rows can be
      // pasted into. While the active record is missing, another one may stand in its row: copying
      // is still allowed, cutting and pasting are not.
      if ((chosen.isNoneSelection && !isIntoEmpty) || (core.isAdrift && type !== "copy")) return;
      const act = { copy: core.props.onCopy, cut: core.props.onCut, paste: core.props.onPaste }[type];
      act?.(chosen, event);
    });

  /** Follows the screen's density: on another one the same size has other pixels. */
  function followDensity() {
    paintSoon();
    // The query names the present density, so it reports a change when that no longer holds. It is
    // good for one change; the next call asks about the new density.
    matchMedia(`(resolution: ${devicePixelRatio}dppx)`).addEventListener("change", followDensity, {
      once: true,
      signal: endings.signal,
    });
  }
  followDensity();

  const onFonts = () => {
    if (endings.signal.aborted) return;
    hasFonts = true;
    // Widths measured before these fonts came belong to other letters. They must be forgotten
    // before the active cell is measured, or it would grow by the old ones.
    forgetTextWidths();
    core.measureActiveCell();
    paintSoon();
  };
  void loadCanvasFonts(props.theme).then(onFonts);
  // the letters of other scripts come when the first of them is painted
  document.fonts?.addEventListener("loadingdone", onFonts, { signal: endings.signal });

  // Without preventScroll the browser could scroll to show the text area and move the grid under
  // the person's pointer.
  const focus = () => textarea.focus({ preventScroll: true });
  // This has to come after the editor and the reader are made, because the core's callbacks use
  // both. The scroll position follows once there is a size.
  if (memory) {
    core.setActiveCell(memory.activeCell);
    core.setSelection(memory.selection);
  }
  size.start();

  return {
    set(next) {
      // The core first moves the active cell and the selection along with their columns and
      // records. The editor follows afterwards, so that it meets the new places and not the old
      // ones.
      core.set(next);
      editing.follow();
      // Without a width there is nothing to lay out yet; measure does these steps when the grid
      // gets its size.
      if (core.width > 0) {
        layOut();
        returnToPlace();
        readScroll();
        askForRows();
      }
      paintSoon();
      tellOverlays();
    },
    remember() {
      const { scrollState, activeCell, selection } = core;
      return { ...(leftAt ?? scrollState), activeCell, selection };
    },
    setWords(next) {
      texts = next;
      paintSoon();
    },
    changed(recordIds) {
      const { activeCell, props: now } = core;
      // The active cell may have grown to its content, so it is measured again when its record is
      // among the changed ones. Other cells need no more than the paint.
      if (activeCell && recordIds.has(now.rows.idAt(activeCell[1]) ?? "")) core.measureActiveCell();
      paintSoon();
    },
    reveal(recordId, fieldId) {
      const row = core.props.rows.indexOf(recordId);
      // A record that the host can't place leaves everything as it is. An unknown field gives -1,
      // which becomes the first column.
      if (row === undefined) return;
      const column = core.props.columns.findIndex(({ id }) => id === fieldId);
      core.revealCell([Math.max(0, column), row]);
      core.select([Math.max(0, column), row]);
    },
    leave() {
      editing.finish("save");
      core.clearSelection();
    },
    edit() {
      focus();
      editing.open();
    },
    focus,
    end() {
      // What is being written is saved while the core, the listeners and the elements still exist.
      // That may ask for a frame, which is why the frame is cancelled further down; after the
      // abort no new one can be asked for.
      editing.finish("save");
      core.endMissing();
      endings.abort();
      size.end();
      images.end();
      reader.end();
      cancelAnimationFrame(frame);
      clearTimeout(scrollEnd);
      listeners.clear();
      element.replaceChildren();
    },
    overlays: {
      subscribe(listener) {
        listeners.add(listener);
        return () => listeners.delete(listener);
      },
      read: () =>
        (overlayState ??= {
          session: editing.session,
          props: core.props,
          coordInstance: core.coordInstance,
          scrollState: core.scrollState,
          real2RowIndex: core.real2RowIndex,
        }),
      editing,
      pointer,
      textarea,
      element,
    },
  };
}

interface GridDom {
  canvas: HTMLCanvasElement;
  scroller: HTMLElement;
  spacer: HTMLElement;
  /** The part of the body in which the active cell shows. */
  clip: HTMLElement;
  textarea: HTMLTextAreaElement;
  /** How to make a new line. */
  hint: HTMLElement;
  live: HTMLElement;
}

/**
 * The order of appending is the order of stacking: the canvas lies lowest, the scroller above it,
 * the clipped text area on top. Canvas and clip let the pointer through, so presses reach the
 * scroller.
 */
function buildDom(element: HTMLElement): GridDom {
  const make = <Tag extends keyof HTMLElementTagNameMap>(tag: Tag, style: string, parent = element) => {
    const child = document.createElement(tag);
    child.style.cssText = style;
    parent.append(child);
    return child;
  };
  const canvas = make("canvas", "position:absolute;left:0;top:0;pointer-events:none");
  canvas.style.fontVariantNumeric = CELL_DIGITS;
  const scroller = make(
    "div",
    // in a document the wheel goes on to the text at the table's end
    "position:absolute;inset:0;overflow:auto;overscroll-behavior:var(--grid-overscroll,contain);outline:none",
  );
  // Browsers may make a scrolling element a stop for the Tab key. The keyboard belongs to the text
  // area, so this one is taken out of the order.
  scroller.tabIndex = -1;
  scroller.dataset["gridScroller"] = "";
  const spacer = make("div", "", scroller);
  // Clipped, not hidden: a browser scrolls what is hidden to show the caret.
  const clip = make("div", "position:absolute;overflow:clip;pointer-events:none");
  const textarea = make("textarea", "position:absolute;resize:none;margin:0;pointer-events:none", clip);
  textarea.rows = 1;
  textarea.dir = "auto";
  textarea.spellcheck = false;
  textarea.autocomplete = "off";
  const hint = make("div", "position:absolute;white-space:nowrap", clip);
  // Cut down to nothing visible but still rendered: with display none, screen readers would not
  // read out its changes.
  const live = make("div", "position:absolute;width:1px;height:1px;overflow:hidden;clip-path:inset(50%)");
  live.setAttribute("aria-live", "polite");
  return { canvas, scroller, spacer, clip, textarea, hint, live };
}
