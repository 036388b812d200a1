import { useVirtualizer } from "@tanstack/react-virtual";
import {
  type ComponentProps,
  type ReactNode,
  type Ref,
  useCallback,
  useEffect,
  useEffectEvent,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { cx } from "./className.ts";

/** Up to how many rows all are drawn: so few cost nothing, and the browser's own search and the tests find them all. */
const DRAWN_WHOLE = 60;

export interface VirtualListHandle {
  /** Scrolls no further than needed; "start" and "center" say where the row shall stand. */
  scrollTo: (index: number, align?: "auto" | "start" | "center" | "end") => void;
}

export interface VirtualListProps<Item> extends Omit<ComponentProps<"div">, "children" | "ref"> {
  items: readonly Item[];
  /**
   * The same for the same thing, wherever it stands. Without it rows are known by their places, which costs long lists
   * far less.
   */
  keyOf?: (item: Item, index: number) => string;
  /** Pixels. Rows are measured when drawn; this is for those that haven't been. */
  rowHeight: number | ((item: Item) => number);
  /** Draws one row. */
  children: (item: Item, index: number) => ReactNode;
  /** What stands inside the scrolled box, above and below the rows. */
  before?: ReactNode;
  after?: ReactNode;
  /** Up to how many rows the list is drawn as a whole. */
  wholeUpTo?: number;
  /** Pixels at the upper edge that something covers: no row that is scrolled to stands there. */
  coveredAbove?: number;
  /** How many rows are drawn beyond either edge. */
  overscan?: number;
  /** Whether the list measures its rows; false in a pane that nobody sees. */
  enabled?: boolean;
  listRef?: Ref<VirtualListHandle>;
  /** Told which rows are drawn now, for whoever fetches them only then. */
  onSight?: (first: number, last: number) => void;
  /** The box that scrolls. */
  scrollerRef?: Ref<HTMLDivElement> | undefined;
  /** Whether nothing in the list takes the focus: then the box itself does, for the keys that scroll. */
  isText?: boolean;
  /** Whether the list scrolls with the page around it, and needs no height of its own. */
  inPage?: boolean;
  /** The class of the box that scrolls; it needs a height. All other attributes belong to the list in it. */
  className?: string;
  listClassName?: string;
}

/** A list of any length that draws only the rows in sight. */
export function VirtualList<Item>({
  items,
  keyOf,
  rowHeight,
  children: drawRow,
  before,
  after,
  wholeUpTo = DRAWN_WHOLE,
  coveredAbove = 0,
  overscan = 8,
  enabled = true,
  listRef,
  onSight,
  scrollerRef,
  isText = false,
  inPage = false,
  className,
  listClassName,
  ...rest
}: VirtualListProps<Item>) {
  const box = useRef<HTMLDivElement>(null);
  const list = useRef<HTMLDivElement>(null);
  // what stays in sight above the rows mostly stands there alone: a wrong guess has all rows measured twice
  const [above, setAbove] = useState(before ? coveredAbove : 0);
  const isWhole = items.length <= wholeUpTo;
  const latestKeyOf = useRef(keyOf);
  useLayoutEffect(() => {
    latestKeyOf.current = keyOf;
  });
  // another function would have every row measured anew, at each step of the scrolling
  const getItemKey = useCallback(
    (index: number) => latestKeyOf.current?.(items[index]!, index) ?? index,
    [items],
  );
  // oxlint-disable-next-line react/incompatible-library -- the compiler leaves this component as it is
  const rows = useVirtualizer({
    count: isWhole ? 0 : items.length,
    getScrollElement: () => (inPage ? scrollerAround(box.current) : box.current),
    estimateSize: (index) => (typeof rowHeight === "number" ? rowHeight : rowHeight(items[index]!)),
    getItemKey,
    overscan,
    enabled,
    scrollMargin: above,
    scrollPaddingStart: coveredAbove,
    useFlushSync: false,
  });

  // only what stands above the rows can move with them, and looking costs a layout
  const moving = before || inPage ? items : null;
  useLayoutEffect(() => {
    const place = inPage ? scrollerAround(box.current) : box.current;
    if (list.current && place && !isWhole) setAbove(Math.round(topWithin(place, list.current)));
  }, [before, moving, inPage, isWhole]);

  useImperativeHandle(scrollerRef, () => box.current!, []);
  useImperativeHandle(
    listRef,
    () => ({
      scrollTo: (index, align = "auto") => {
        if (!isWhole) return rows.scrollToIndex(index, { align });
        const row = list.current?.children[index];
        const place = inPage ? scrollerAround(box.current) : box.current;
        if (row instanceof HTMLElement && place) scrollWithin(place, row, align, coveredAbove);
      },
    }),
    [isWhole, inPage, rows, coveredAbove],
  );

  const drawn = isWhole ? items.map((_, index) => ({ index })) : rows.getVirtualItems();
  const [first, last] = [rows.getVirtualItems()[0], rows.getVirtualItems().at(-1)];
  const [firstDrawn = 0, lastDrawn = 0] = [drawn[0]?.index, drawn.at(-1)?.index];
  const tellSight = useEffectEvent(() => onSight?.(firstDrawn, lastDrawn));
  // whatever a listener answers is no way to end the effect
  useEffect(() => void tellSight(), [firstDrawn, lastDrawn]);
  return (
    <div
      ref={box}
      // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- without a stop the keyboard can't scroll it
      tabIndex={isText ? 0 : undefined}
      className={cx(
        isText && "focus-visible:-outline-offset-2",
        !inPage && "relative min-h-0 overflow-y-auto [overflow-anchor:none]",
        className,
      )}
    >
      {before}
      <div
        {...rest}
        ref={list}
        className={listClassName}
        style={
          isWhole
            ? rest.style
            : {
                ...rest.style,
                paddingTop: first ? first.start - above : 0,
                paddingBottom: last ? above + rows.getTotalSize() - last.end : rows.getTotalSize(),
              }
        }
      >
        {drawn.map(({ index }) => (
          <div
            key={keyOf?.(items[index]!, index) ?? index}
            ref={isWhole ? undefined : rows.measureElement}
            data-index={index}
            {...roleOfRow(rest.role, index, items.length)}
          >
            {drawRow(items[index]!, index)}
          </div>
        ))}
      </div>
      {after}
    </div>
  );
}

/** Rows that aren't drawn count, too: "3 of 200". Those of trees, grids and choices say themselves what they are. */
function roleOfRow(role: string | undefined, index: number, count: number) {
  if (role === "list") return { role: "listitem", "aria-posinset": index + 1, "aria-setsize": count };
  return role ? { role: "presentation" } : {};
}

function scrollerAround(element: Element | null): HTMLElement | null {
  for (let at = element?.parentElement; at; at = at.parentElement)
    if (/auto|scroll/.test(getComputedStyle(at).overflowY)) return at;
  return null;
}

/** How far down an element stands in what the scroller scrolls. */
function topWithin(scroller: HTMLElement, element: HTMLElement): number {
  return element.getBoundingClientRect().top - scroller.getBoundingClientRect().top + scroller.scrollTop;
}

/** The browser's own `scrollIntoView` would move everything around the list as well. */
function scrollWithin(
  scroller: HTMLElement,
  row: HTMLElement,
  align: "auto" | "start" | "center" | "end",
  coveredAbove: number,
) {
  const rowTop = topWithin(scroller, row);
  const top = rowTop - coveredAbove;
  const bottom = rowTop + row.offsetHeight - scroller.clientHeight;
  const places = { start: top, center: (top + bottom) / 2, end: bottom };
  scroller.scrollTop = align === "auto" ? Math.min(top, Math.max(bottom, scroller.scrollTop)) : places[align];
}
