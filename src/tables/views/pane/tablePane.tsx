import { useCallback, useEffect, useSyncExternalStore } from "react";
import { useTranslation } from "react-i18next";
import { RemovedFromResourceOverlay } from "#src/sharing/removedFromResourceOverlay.tsx";
import { onResourceEvent } from "#src/spaces/resourceEvents.ts";
import { openTable, peekSurface } from "#src/tables/data/session.ts";
import { TableScope, useShownView, useTable, useTableSurface } from "#src/tables/data/scope.tsx";
import { showView } from "#src/tables/data/views.ts";
import { GridView } from "#src/tables/grid/gridView.tsx";
import { Button } from "#src/ui/button.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { ErrorBoundary } from "#src/ui/errorBoundary.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { TableBar } from "./tableBar.tsx";
import { tablePatchFromResourceEvent } from "./tableInfo.ts";

export interface TablePaneProps {
  tableId: string;
  /** To which a link led. */
  viewId?: string | undefined;
  recordId?: string | undefined;
  isPaneActive: boolean;
}

/** A table in a tab. */
export function TablePane({ tableId, ...rest }: TablePaneProps) {
  const hold = useCallback(() => {
    const { session, release } = openTable(tableId);
    // makes it, with the view that was shown last
    session.surface("pane");
    return release;
  }, [tableId]);
  const surface = useSyncExternalStore(hold, () => peekSurface(tableId));
  return (
    surface && (
      <TableScope surface={surface}>
        <OpenTable {...rest} />
      </TableScope>
    )
  );
}

function OpenTable({ viewId, recordId, isPaneActive }: Omit<TablePaneProps, "tableId">) {
  const { t } = useTranslation("table");
  const surface = useTableSurface();
  const { session } = surface;
  const status = useTable((state) => state.status);
  const isThere = useTable((state) => state.table !== null && state.views.length > 0);
  const name = useTable((state) => state.table?.name ?? "");
  const hasView = useTable(({ views }) => views.some(({ id }) => id === viewId));
  const view = useShownView();
  useEffect(() => {
    if (viewId && hasView) showView(surface, viewId);
  }, [surface, viewId, hasView]);

  useEffect(
    () =>
      onResourceEvent("kivdata", (event) => {
        if (event.resource_id !== session.tableId) return;
        const patch = tablePatchFromResourceEvent(event, session.store.getState().table);
        if (patch) session.store.setState(({ table }) => ({ table: table && { ...table, ...patch } }));
        // rights and fields may be others now
        if (patch?.is_archived !== undefined || event.type.startsWith("resource_access"))
          void session.rebuild().catch(() => undefined);
      }),
    [session],
  );

  if (status === "refused")
    return (
      <div className="relative flex-1">
        <RemovedFromResourceOverlay type="kivdata" id={session.tableId} resourceTitle={name} />
      </div>
    );
  if (status === "gone" || (status === "failed" && !isThere))
    return (
      <EmptyState
        className="m-auto"
        icon="file"
        title={status === "gone" ? t("pane.gone", "此表格已不存在") : t("pane.failed", "无法打开表格")}
        action={
          <Button onClick={() => void session.rebuild().catch(() => undefined)}>
            {t("common:retry", "重试")}
          </Button>
        }
      />
    );
  if (!isThere) return <Spinner size={20} late className="m-auto text-muted" />;
  return (
    <div className="flex min-h-0 flex-1 flex-col bg-surface">
      <TableBar />
      <ErrorBoundary variant="region" resetKeys={[view?.id]}>
        {view?.view_type === "grid" ? (
          <GridView key={view.id} recordId={recordId} isPaneActive={isPaneActive} />
        ) : (
          <EmptyState className="m-auto" icon="list" title={t("pane.otherView", "此处只能显示表格视图")} />
        )}
      </ErrorBoundary>
    </div>
  );
}
