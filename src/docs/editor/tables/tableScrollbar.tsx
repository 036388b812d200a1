/*
 * Shows a horizontal scrollbar at the lower edge of the scrolling pane for the first wide table in
 * sight, and keeps the two in step. Observers, listeners and a timer all ask for a measurement,
 * which runs at most once per frame and ends up in `geometry`. From there the table's position
 * goes to the bar, while dragging the bar writes straight to the table, whose scroll event then
 * leads to the next measurement.
 */
import { type RefObject, useEffect, useLayoutEffect, useRef, useState } from "react";
import { createPortal } from "react-dom";

/** The place of the scrollbar in pixels of the window. */
export interface TableScrollbarGeometry {
  left: number;
  width: number;
  top: number;
  /**
   * The full width of the table's content; an inner element of this width gives the bar its range.
   */
  contentWidth: number;
  scrollLeft: number;
}

const BAR_PX = 14;
const HIDES_OWN_BARS = "has-table-scrollbar";
/** A picture in a cell may load, a font change: nothing tells of it. */
const LOOK_AGAIN_MS = 200;

/** Where the bar stands for the wide table in sight, if there is one. */
function measureTableScrollbar(
  editorRoot: HTMLElement | null,
  scroller: HTMLElement | null,
): TableScrollbarGeometry | null {
  if (!editorRoot || !scroller || !isShown(editorRoot)) return null;
  const table = wideTable(editorRoot, scroller);
  if (!table) return null;
  const box = table.getBoundingClientRect();
  const around = scroller.getBoundingClientRect();
  // Only the part of the table inside the pane counts: a table from 100 to 900 in a pane from 200
  // to 800 gets a bar at 200, 600 wide.
  const left = Math.max(box.left, around.left);
  const width = Math.min(box.right, around.right) - left;
  if (width <= 1) return null;
  return {
    left,
    width,
    top: Math.max(around.top, around.bottom - BAR_PX),
    contentWidth: table.scrollWidth,
    scrollLeft: table.scrollLeft,
  };
}

/**
 * Where the browser lacks `checkVisibility`, being in the document has to do.
 */
const isShown = (element: Element): boolean =>
  element.checkVisibility ? element.checkVisibility({ visibilityProperty: true }) : element.isConnected;

/** The first that is wider than the page, of those in sight. */
function wideTable(editorRoot: HTMLElement, scroller: HTMLElement): HTMLElement | undefined {
  const { top, bottom } = scroller.getBoundingClientRect();
  return [...editorRoot.querySelectorAll<HTMLElement>(".tableWrapper")].find((table) => {
    // A difference of one pixel may come from rounding and doesn't make a table wide.
    if (table.scrollWidth - table.clientWidth <= 1) return false;
    const box = table.getBoundingClientRect();
    return Math.min(box.bottom, bottom) > Math.max(box.top, top);
  });
}

export interface TableHorizontalScrollbarProps {
  editorRootRef: RefObject<HTMLElement | null>;
  scrollContainerRef: RefObject<HTMLElement | null>;
}

/** Scrolls a wide table, whose lower end may be far below. */
export function TableHorizontalScrollbar({
  editorRootRef,
  scrollContainerRef,
}: TableHorizontalScrollbarProps) {
  const [geometry, setGeometry] = useState<TableScrollbarGeometry | null>(null);
  const bar = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const [root, scroller] = [editorRootRef.current, scrollContainerRef.current];
    if (!root || !scroller) return undefined;
    let frame = 0;
    const measure = () => {
      frame = 0;
      const next = measureTableScrollbar(root, scroller);
      // Keeping the old object when nothing moved lets React skip the render; otherwise the timer
      // alone would cause one every 200 ms.
      setGeometry((now) => (isSame(now, next) ? now : next));
    };
    const request = () => {
      // 0 means that no frame is waiting, so a burst of events leads to a single measurement.
      frame ||= requestAnimationFrame(measure);
    };
    const mutations = new MutationObserver(request);
    mutations.observe(root, { childList: true, subtree: true, attributes: true });
    const sizes = new ResizeObserver(request);
    sizes.observe(root);
    sizes.observe(scroller);
    scroller.addEventListener("scroll", request, { passive: true });
    // Scroll events of an element don't bubble, so the scrolling of a table inside is heard only
    // in the capture phase.
    root.addEventListener("scroll", request, { capture: true, passive: true });
    window.addEventListener("resize", request);
    const timer = setInterval(request, LOOK_AGAIN_MS);
    // one bar for a table is enough
    root.classList.add(HIDES_OWN_BARS);
    request();
    return () => {
      cancelAnimationFrame(frame);
      mutations.disconnect();
      sizes.disconnect();
      scroller.removeEventListener("scroll", request);
      root.removeEventListener("scroll", request, { capture: true });
      window.removeEventListener("resize", request);
      clearInterval(timer);
      root.classList.remove(HIDES_OWN_BARS);
      setGeometry(null);
    };
  }, [editorRootRef, scrollContainerRef]);

  // Runs before the browser paints, so the bar isn't seen at its old place. The comparison also
  // ends the circle: after a drag the measured value is normally the one the bar already has, and
  // nothing is written back.
  useLayoutEffect(() => {
    if (bar.current && geometry && bar.current.scrollLeft !== geometry.scrollLeft)
      bar.current.scrollLeft = geometry.scrollLeft;
  }, [geometry]);

  if (!geometry) return null;
  const { left, top, width, contentWidth } = geometry;
  // Stands outside the editor's root, so that drawing the bar doesn't set off the observer that
  // asks for measurements.
  return createPortal(
    <div
      ref={bar}
      aria-hidden
      data-testid="kivdoc-table-horizontal-scrollbar"
      style={{ left, top, width, height: BAR_PX }}
      onScroll={({ currentTarget }) => {
        const [root, scroller] = [editorRootRef.current, scrollContainerRef.current];
        // Looked up on every scroll, since another table may have come into sight since the last
        // measurement.
        const table = root && scroller && wideTable(root, scroller);
        if (table) table.scrollLeft = currentTarget.scrollLeft;
      }}
      className="kivdoc-table-horizontal-scrollbar fixed z-40 overflow-x-auto overflow-y-hidden"
    >
      <div style={{ width: contentWidth, height: 1 }} />
    </div>,
    document.body,
  );
}

const isSame = (a: TableScrollbarGeometry | null, b: TableScrollbarGeometry | null) =>
  a === b || (a !== null && b !== null && KEYS.every((key) => a[key] === b[key]));

/**
 * What counts as a change: a field of the geometry that isn't listed here wouldn't update the bar
 * by itself.
 */
const KEYS = ["left", "width", "top", "contentWidth", "scrollLeft"] as const;
