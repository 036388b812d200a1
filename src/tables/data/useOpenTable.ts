import { useCallback, useSyncExternalStore } from "react";
import { onTablesEnded, openTable, peekSurface } from "./session.ts";
import type { TableSurface } from "./types.ts";

interface Place {
  /** Keeps this place apart from others that show the same table. */
  surfaceId?: string;
  /** The document in which the table stands. */
  parentDocumentId?: string | null;
}

/** Holds the table open as long as the component shows; undefined before it does. */
export function useOpenTable(
  tableId: string,
  { surfaceId = "pane", parentDocumentId = null }: Place = {},
): TableSurface | undefined {
  const hold = useCallback(
    (tell: () => void) => {
      const open = () => {
        const { session, release } = openTable(tableId, { parentDocumentId });
        // makes it, with the view that was shown last
        session.surface(surfaceId);
        return release;
      };
      let release = open();
      const stopFollowing = onTablesEnded(() => {
        if (peekSurface(tableId, surfaceId)) return;
        release = open();
        tell();
      });
      return () => {
        stopFollowing();
        release();
      };
    },
    [tableId, parentDocumentId, surfaceId],
  );
  return useSyncExternalStore(hold, () => peekSurface(tableId, surfaceId));
}
