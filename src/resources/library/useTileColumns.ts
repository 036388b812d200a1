import { type RefObject, useLayoutEffect, useRef, useState } from "react";
import { LEAST_TILE_WIDTH } from "./libraryTile.tsx";

/** How many tiles stand side by side in this box; a list has one thing a line. */
export function useTileColumns(isTiles: boolean): [RefObject<HTMLDivElement | null>, number] {
  const box = useRef<HTMLDivElement>(null);
  const [columns, setColumns] = useState(4);
  useLayoutEffect(() => {
    const element = box.current;
    if (!element || !isTiles) return undefined;
    const measure = () => {
      // hidden, it has no width, and must not be laid out anew for that
      if (element.clientWidth > 0)
        setColumns(Math.max(2, Math.floor((element.clientWidth - 24) / LEAST_TILE_WIDTH)));
    };
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    return () => observer.disconnect();
  }, [isTiles]);
  return [box, isTiles ? columns : 1];
}
