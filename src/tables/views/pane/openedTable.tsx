import { type ReactNode, useEffect } from "react";
import { useTranslation } from "react-i18next";
import { RemovedFromResourceOverlay } from "#src/sharing/removedFromResourceOverlay.tsx";
import { UnopenedResource } from "#src/sharing/unopenedResource.tsx";
import { onResourceEvent } from "#src/spaces/resourceEvents.ts";
import { useTable, useTableSurface } from "#src/tables/data/scope.tsx";
import type { TableRights, TableSession } from "#src/tables/data/types.ts";
import { RecordFormDialogHost } from "#src/tables/records/recordFormDialogHost.tsx";
import { TrashedNotice } from "#src/tables/records/trashedNotice.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { tablePatchFromResourceEvent } from "./tableInfo.ts";

/** Shows its children once the table is there, and until then, or where nobody may read it, why not. */
export function OpenedTable({ children }: { children: ReactNode }) {
  const { t } = useTranslation("table");
  const { session } = useTableSurface();
  const status = useTable((state) => state.status);
  // they are asked for side by side, and columns that come later would move what somebody is pressing
  const isThere = useTable(
    ({ table, fields, views }) => table !== null && fields.length > 0 && views.length > 0,
  );
  const name = useTable((state) => state.table?.name ?? "");
  const isOnline = useTable((state) => state.isOnline);
  const isTrashed = useTable(({ trashed }) => trashed !== null);
  useResourceEvents(session);

  if (status === "refused")
    return (
      <div className="relative flex-1">
        <RemovedFromResourceOverlay type="kivdata" id={session.tableId} resourceTitle={name} />
      </div>
    );
  // what somebody was writing as it went stays in sight
  if ((status === "gone" && !(isTrashed && isThere)) || (status === "failed" && !isThere))
    return (
      <UnopenedResource
        type="kivdata"
        id={session.tableId}
        title={status === "gone" ? t("pane.gone", "此表格已不存在") : t("pane.failed", "无法打开表格")}
        description={
          status === "failed" && !isOnline
            ? t("pane.opensLater", "当前离线，恢复连接后会自动打开")
            : undefined
        }
        onRetry={() => void session.rebuild().catch(() => undefined)}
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
      {status === "gone" && (
        <p role="status" className="border-b border-line px-3 py-1.5 text-muted">
          <TrashedNotice />
        </p>
      )}
      {children}
      <RecordFormDialogHost />
    </>
  );
}

/** Name, sign and archive as somebody changes them elsewhere. */
function useResourceEvents(session: TableSession): void {
  useEffect(() => {
    // it may have come back while no tab showed it
    if (session.store.getState().status !== "gone") return;
    session.store.setState({ status: "loading" });
    void session.rebuild().catch(() => undefined);
  }, [session]);
  useEffect(
    () =>
      onResourceEvent("kivdata", (event) => {
        if (event.resource_id !== session.tableId) return;
        const { table } = session.store.getState();
        if (event.type === "resource_trashed") {
          const trashed = { mayRestore: table?.current_user_role === "manager" };
          // a document edited together would go on taking words, for nobody
          session.store.setState({ status: "gone", trashed, rights: NO_RIGHTS });
          return;
        }
        const patch = tablePatchFromResourceEvent(event, table);
        if (patch)
          session.store.setState((state) => ({ table: state.table && { ...state.table, ...patch } }));
        // rights and fields may be others now
        if (patch?.is_archived !== undefined || event.type !== "resource_updated")
          void session.rebuild().catch(() => undefined);
      }),
    [session],
  );
}

const NO_RIGHTS: TableRights = { records: false, fields: false, views: false, reason: null };
