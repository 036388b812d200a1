import { useEffect, useReducer } from "react";
import { useTableSurface } from "#src/tables/data/scope.tsx";

/** Where a record stands among those that show, and the way to those beside it. */
export function useNeighbours(recordId: string, onGo: (recordId: string) => void) {
  const { rows, board, calendar } = useTableSurface();
  const [, redraw] = useReducer((count: number) => count + 1, 0);
  useEffect(() => {
    const stops = [rows, board, calendar].map((part) => part.subscribe(redraw));
    return () => stops.forEach((stop) => stop());
  }, [rows, board, calendar]);
  // boards go from column to column
  const cards = board.columns?.flatMap(({ ids }) => ids) ?? calendar.content?.ids;
  const found = cards ? cards.indexOf(recordId) : rows.indexOf(recordId);
  const place = found === -1 ? undefined : found;
  return {
    /** The record's place, from 0; undefined for one that the view doesn't show. */
    place,
    count: cards?.length ?? rows.count,
    async goBy(step: 1 | -1) {
      if (place === undefined) return;
      const next = place + step;
      // its page may not have been read
      const id = cards ? cards[next] : (rows.idAt(next) ?? (await rows.idsBetween(next, next))[0]);
      if (id) onGo(id);
    },
  };
}
