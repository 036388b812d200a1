import { useEffect, useRef } from "react";
import { useTableSurface } from "#src/tables/data/scope.tsx";
import { fieldsThatPlace } from "#src/tables/data/viewQuery.ts";

/** How long a row is held in its place: whoever has gone meanwhile doesn't keep the others from moving. */
const LONGEST_MS = 30_000;

/**
 * A change may take a record out of the view, or elsewhere in it. Its row stays until the person leaves it: what they write
 * next is meant for the same record, and would land in the one that comes to stand there.
 */
export function useHeldRow() {
  const surface = useTableSurface();
  const held = useRef<{ recordId: string; end: () => void } | null>(null);

  function leave(recordId?: string) {
    if (!held.current || held.current.recordId === recordId) return;
    held.current.end();
    held.current = null;
  }
  useEffect(() => () => leave(), [surface]);

  return {
    /** Tells that these fields of the record in which the keyboard is are about to change. */
    hold(fieldIds: readonly string[]) {
      const recordId = surface.memory.activeCell?.recordId;
      const placing = fieldsThatPlace(surface);
      if (!recordId || (placing && !fieldIds.some((id) => placing.has(id)))) return;
      leave();
      const release = surface.rows.hold();
      const timer = setTimeout(() => leave(), LONGEST_MS);
      held.current = {
        recordId,
        end() {
          clearTimeout(timer);
          release();
        },
      };
    },
    /** The keyboard is at this record now, or at none. */
    leave,
  };
}
