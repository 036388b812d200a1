/*
 * Opens a table by its id and puts its surface into scope for everything below. `OpenedTable`
 * holds the content back until the table can be shown; then come the bar and the body of the
 * current view. Nothing is drawn while there is no surface.
 */
import { useEffect } from "react";
import { TableScope, useSurface, useTable, useTableSurface } from "#src/tables/data/scope.tsx";
import { useOpenTable } from "#src/tables/data/useOpenTable.ts";
import { showView } from "#src/tables/data/views.ts";
import { ErrorBoundary } from "#src/ui/errorBoundary.tsx";
import { OpenedTable } from "./openedTable.tsx";
import { TableBar } from "./tableBar.tsx";
import { ViewBody } from "./viewBody.tsx";

export interface TablePaneProps {
  tableId: string;
  /** To which a link led. */
  viewId?: string | undefined;
  recordId?: string | undefined;
  isPaneActive: boolean;
}

/** A table in a tab. */
export function TablePane({ tableId, ...rest }: TablePaneProps) {
  const surface = useOpenTable(tableId);
  return (
    surface && (
      <TableScope surface={surface}>
        <OpenedTable>
          <OpenTable {...rest} />
        </OpenedTable>
      </TableScope>
    )
  );
}

function OpenTable({ viewId, recordId, isPaneActive }: Omit<TablePaneProps, "tableId">) {
  const surface = useTableSurface();
  // Needed only to reset the error boundary: changing to another view gives the body a new try.
  const shownId = useSurface((state) => state.viewId);
  const hasView = useTable(({ views }) => views.some(({ id }) => id === viewId));
  // Waits until the linked view is among the loaded ones. `shownId` is no dependency, so choosing
  // another view later is not undone.
  useEffect(() => {
    if (viewId && hasView) showView(surface, viewId);
  }, [surface, viewId, hasView]);
  return (
    <div className="flex min-h-0 flex-1 flex-col bg-surface">
      <TableBar />
      <ErrorBoundary variant="region" resetKeys={[shownId]}>
        <ViewBody recordId={recordId} isPaneActive={isPaneActive} />
      </ErrorBoundary>
    </div>
  );
}
