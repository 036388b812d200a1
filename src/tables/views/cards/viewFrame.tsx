/*
 * Puts the toolbar above a view's content, or only the undo keys when the view is embedded, and
 * swaps the content for a spinner or a failure notice until isRead is true. It also opens the
 * record that the pane was asked to show.
 */
import { type ReactNode, useEffect } from "react";
import { useTranslation } from "react-i18next";
import { useSurface, useTableSurface } from "#src/tables/data/scope.tsx";
import { UndoKeys, TableToolbar } from "#src/tables/grid/tableToolbar.tsx";
import { isFirstLed, openNewRecord, openRecord } from "#src/tables/records/openRecord.ts";
import { Button } from "#src/ui/button.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import type { ViewBodyProps } from "../pane/viewBody.tsx";

interface ViewFrameProps extends ViewBodyProps {
  /** Whether there is something to draw. */
  isRead: boolean;
  children: ReactNode;
}

/** Around every view whose records aren't rows: its bar, and what shows until the records are there. */
export function ViewFrame({
  isPaneActive,
  recordId,
  openedAt,
  isEmbedded,
  isRead,
  children,
}: ViewFrameProps) {
  const surface = useTableSurface();
  // Runs again when the surface, the record or openedAt changes, so isFirstLed has to agree before
  // the record is opened.
  useEffect(() => {
    if (recordId && isFirstLed(surface, recordId, openedAt)) openRecord(surface, recordId);
  }, [surface, recordId, openedAt]);
  return (
    <div className="flex min-h-0 flex-1 flex-col">
      {isEmbedded ? (
        <UndoKeys isPaneActive={isPaneActive} />
      ) : (
        <TableToolbar isPaneActive={isPaneActive} onAdd={() => openNewRecord(surface)} />
      )}
      <div data-work="" className="contents">
        {isRead ? children : <NotThere />}
      </div>
    </div>
  );
}

function NotThere() {
  const { t } = useTranslation("table");
  const { session } = useTableSurface();
  // Any status other than "failed" counts as still loading and shows the spinner.
  const hasFailed = useSurface(({ status }) => status === "failed");
  if (!hasFailed) return <Spinner size={20} late className="m-auto text-muted" />;
  // The retry's rejection is swallowed, as what shows here follows the surface's status and not
  // the promise.
  return (
    <EmptyState
      className="m-auto"
      icon="file"
      title={t("pane.recordsFailed", "无法加载记录")}
      action={
        <Button onClick={() => void session.rebuild().catch(() => undefined)}>
          {t("common:retry", "重试")}
        </Button>
      }
    />
  );
}
