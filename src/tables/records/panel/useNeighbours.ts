import { useEffect, useReducer } from "react";
import { useTableSurface } from "#src/tables/data/scope.tsx";

/** Where a record stands among the rows that show, and the way to those beside it. */
export function useNeighbours(recordId: string, onGo: (recordId: string) => void) {
  const { rows } = useTableSurface();
  const [, redraw] = useReducer((count: number) => count + 1, 0);
  useEffect(() => rows.subscribe(redraw), [rows]);
  const place = rows.indexOf(recordId);
  return {
    /** From 0; undefined for a record that the view doesn't show. */
    place,
    count: rows.count,
    async goBy(step: 1 | -1) {
      if (place === undefined) return;
      const next = place + step;
      // its page may not have been read
      const id = rows.idAt(next) ?? (await rows.idsBetween(next, next))[0];
      if (id) onGo(id);
    },
  };
}
