import { useEffect, useRef, useState } from "react";

/**
 * The bar by which people reach the columns at the right lies at a table's lower edge. While that edge is below what
 * shows of the document, this one takes its place at the edge of the text.
 */
export function HorizontalBar() {
  const place = useRef<HTMLDivElement>(null);
  const bar = useRef<HTMLDivElement>(null);
  const [isNeeded, setIsNeeded] = useState(false);
  /** The element of the grid that scrolls; views without columns have none. */
  const [scroller, setScroller] = useState<Element | null>(null);

  useEffect(() => {
    const table = place.current!.parentElement!;
    const find = () => setScroller(table.querySelector("[data-grid-scroller]"));
    const changes = new MutationObserver(find);
    changes.observe(table, { childList: true, subtree: true });
    find();
    return () => changes.disconnect();
  }, []);

  useEffect(() => {
    const edge = new IntersectionObserver(([entry]) => {
      const { boundingClientRect, rootBounds, isIntersecting } = entry!;
      setIsNeeded(!isIntersecting && boundingClientRect.top > (rootBounds?.top ?? 0));
    });
    edge.observe(place.current!.lastElementChild!);
    return () => edge.disconnect();
  }, []);

  useEffect(() => {
    if (!isNeeded || !scroller || !bar.current) return undefined;
    const own = bar.current;
    const listening = new AbortController();
    const options = { passive: true, signal: listening.signal };
    const follow = () => {
      (own.firstElementChild as HTMLElement).style.width = `${scroller.scrollWidth}px`;
      own.scrollLeft = scroller.scrollLeft;
    };
    follow();
    scroller.addEventListener("scroll", follow, options);
    own.addEventListener("pointerenter", follow, options);
    own.addEventListener("scroll", () => (scroller.scrollLeft = own.scrollLeft), options);
    return () => listening.abort();
  }, [isNeeded, scroller]);

  return (
    <div ref={place} aria-hidden className="pointer-events-none absolute inset-0 flex flex-col justify-end">
      {isNeeded && scroller && (
        <div ref={bar} className="pointer-events-auto sticky bottom-0 shrink-0 overflow-x-auto bg-surface">
          <div className="h-px" />
        </div>
      )}
      <div className="h-px shrink-0" />
    </div>
  );
}
