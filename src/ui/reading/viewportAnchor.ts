/** Something on the screen by which a reader's place is held while the text around it changes. */
export interface ViewportAnchor {
  element: Element;
  /** How far the row is below the scroller's upper edge, in pixels. */
  offsetTop: number;
  /** The message around the element, should that be drawn anew. */
  fallbackRow: Element | null;
  fallbackRowOffsetTop: number;
}

const ROWS = "[data-message-enter-key]";
const CANDIDATES = '[data-viewport-anchor], .markdown-body > * > *, [data-testid^="block-"]';

/** Whatever lies across the upper edge, the innermost of it; else the first thing below. */
export function pickViewportAnchor(scroller: Element, content: Element): ViewportAnchor | null {
  const { top, bottom } = scroller.getBoundingClientRect();
  // only what stands in a visible row can be visible
  const rows = visible([...content.querySelectorAll(ROWS)], top, bottom);
  const parts = visible(
    rows.flatMap(({ element }) => [...element.querySelectorAll(CANDIDATES)]),
    top,
    bottom,
  );
  const found = parts.length > 0 ? parts : rows;
  const anchor =
    found.findLast((part) => part.top <= top) ??
    found.reduce<Placed | undefined>(
      (first, part) => (first && first.top <= part.top ? first : part),
      undefined,
    );
  if (!anchor) return null;
  const row = anchor.element.closest(ROWS);
  return {
    element: anchor.element,
    offsetTop: anchor.top - top,
    fallbackRow: row,
    fallbackRowOffsetTop: row ? row.getBoundingClientRect().top - top : 0,
  };
}

/** How far down the reader's place has moved; nothing when it is gone. */
export function measureAnchorShift(scroller: Element, anchor: ViewportAnchor): number | null {
  const { top } = scroller.getBoundingClientRect();
  const shiftOf = (element: Element, offset: number) => {
    const shift = element.getBoundingClientRect().top - top - offset;
    return Math.abs(shift) <= ROUNDING_PX ? 0 : shift;
  };
  if (scroller.contains(anchor.element)) return shiftOf(anchor.element, anchor.offsetTop);
  if (anchor.fallbackRow && scroller.contains(anchor.fallbackRow))
    return shiftOf(anchor.fallbackRow, anchor.fallbackRowOffsetTop);
  return null;
}

/** The place by which the same words are found in the row when it is drawn anew. */
export function placeOfPart(anchor: ViewportAnchor | null, row: Element) {
  const index = anchor ? [...row.querySelectorAll(CANDIDATES)].indexOf(anchor.element) : -1;
  return index < 0 ? undefined : { index, offset: anchor!.offsetTop };
}

export const findPart = (row: Element, index: number): Element | undefined =>
  row.querySelectorAll(CANDIDATES)[index];

/** How far off still counts as in place: less than a pixel is the browser's rounding. */
const ROUNDING_PX = 0.5;

interface Placed {
  element: Element;
  top: number;
}

function visible(elements: readonly Element[], top: number, bottom: number): Placed[] {
  return elements.flatMap((element) => {
    const box = element.getBoundingClientRect();
    const isVisible = box.height > 0 && box.bottom > top && box.top < bottom;
    return isVisible ? [{ element, top: box.top }] : [];
  });
}
