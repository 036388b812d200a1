import { type ReactNode, useEffect } from "react";
import { useTranslation } from "react-i18next";
import { RemovedFromResourceOverlay } from "#src/sharing/removedFromResourceOverlay.tsx";
import { onResourceEvent } from "#src/spaces/resourceEvents.ts";
import { useTable, useTableSurface } from "#src/tables/data/scope.tsx";
import type { TableSession } from "#src/tables/data/types.ts";
import { RecordPanel } from "#src/tables/records/recordPanel.tsx";
import { Button } from "#src/ui/button.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { tablePatchFromResourceEvent } from "./tableInfo.ts";

/** Shows its children once the table is there, and until then, or where nobody may read it, why not. */
export function OpenedTable({ children }: { children: ReactNode }) {
  const { t } = useTranslation("table");
  const { session } = useTableSurface();
  const status = useTable((state) => state.status);
  const isThere = useTable((state) => state.table !== null && state.views.length > 0);
  const name = useTable((state) => state.table?.name ?? "");
  const isOnline = useTable((state) => state.isOnline);
  useResourceEvents(session);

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
        description={
          status === "failed" && !isOnline
            ? t("pane.opensLater", "当前离线，恢复连接后会自动打开")
            : undefined
        }
        action={
          <Button onClick={() => void session.rebuild().catch(() => undefined)}>
            {t("common:retry", "重试")}
          </Button>
        }
      />
    );
  if (!isThere) return <Spinner size={20} late className="m-auto text-muted" />;
  return (
    <>
      {status === "kept" && (
        <p role="status" className="border-b border-line px-3 py-1.5 text-muted">
          {t("pane.kept", "当前离线，显示的是此电脑上保存的内容，只能查看")}
        </p>
      )}
      {children}
      <RecordPanel />
    </>
  );
}

/** Name, sign and archive as somebody changes them elsewhere. */
function useResourceEvents(session: TableSession): void {
  useEffect(
    () =>
      onResourceEvent("kivdata", (event) => {
        if (event.resource_id !== session.tableId) return;
        // whoever owns it could still read it, and would write into nothing
        if (event.type === "resource_trashed") return session.store.setState({ status: "gone" });
        const patch = tablePatchFromResourceEvent(event, session.store.getState().table);
        if (patch) session.store.setState(({ table }) => ({ table: table && { ...table, ...patch } }));
        // rights and fields may be others now
        if (patch?.is_archived !== undefined || event.type !== "resource_updated")
          void session.rebuild().catch(() => undefined);
      }),
    [session],
  );
}
