import { type ReactNode, useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { RemovedFromResourceOverlay } from "#src/sharing/removedFromResourceOverlay.tsx";
import { restoreFromEditor } from "#src/sharing/trashFromEditor.ts";
import { onResourceEvent } from "#src/spaces/resourceEvents.ts";
import { useTable, useTableSurface } from "#src/tables/data/scope.tsx";
import type { TableRights, TableSession } from "#src/tables/data/types.ts";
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
  const trashed = useResourceEvents(session);

  if (status === "refused")
    return (
      <div className="relative flex-1">
        <RemovedFromResourceOverlay type="kivdata" id={session.tableId} resourceTitle={name} />
      </div>
    );
  // what somebody was writing as it went stays in sight
  if ((status === "gone" && !(trashed && isThere)) || (status === "failed" && !isThere))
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
      {status === "gone" && (
        <p role="status" className="flex items-center gap-2 border-b border-line px-3 py-1.5 text-muted">
          {t("pane.trashed", "此表格已在回收站中")}
          {trashed?.mayRestore && (
            <Button size="small" onClick={() => void restoreFromEditor("kivdata", session.tableId)}>
              {t("context:library.restore", "恢复")}
            </Button>
          )}
        </p>
      )}
      {children}
      <RecordPanel />
    </>
  );
}

/** Name, sign and archive as somebody changes them elsewhere. Answers whether it has gone to the trash meanwhile. */
function useResourceEvents(session: TableSession): { mayRestore: boolean } | null {
  const [trashed, setTrashed] = useState<{ mayRestore: boolean } | null>(null);
  useEffect(
    () =>
      onResourceEvent("kivdata", (event) => {
        if (event.resource_id !== session.tableId) return;
        const { table } = session.store.getState();
        if (event.type === "resource_trashed") {
          setTrashed({ mayRestore: table?.current_user_role === "manager" });
          // a document edited together would go on taking words, for nobody
          session.store.setState({ status: "gone", rights: NO_RIGHTS });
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
  return trashed;
}

const NO_RIGHTS: TableRights = { records: false, fields: false, views: false, reason: null };
