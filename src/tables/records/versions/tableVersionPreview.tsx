/*
 * Fetches the snapshot of a table at one point of its history and shows it in a view that the
 * person can switch. The records and fields come from the snapshot, but the views are those of the
 * table in scope now. One set of props then feeds both the change summary and the preview that
 * fits the type of the view. The heading stands above the error and the spinner as well, so it is
 * clear which version is meant.
 */
import { useQuery } from "@tanstack/react-query";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { UNDO_REDO } from "#protocol/api/table.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import type { OperationGroup } from "#src/tables/data/changeLog.ts";
import { useSurface, useTable } from "#src/tables/data/scope.tsx";
import { Button } from "#src/ui/button.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { Tab, TabList, Tabs } from "#src/ui/tabs.tsx";
import { ViewTypeIcon } from "#src/ui/viewTypeIcon.tsx";
import { VersionHeading } from "#src/versions/versionHeading.tsx";
import type { TitledVersion } from "#src/versions/versionSource.ts";
import { useRecordWords } from "#src/tables/data/useRecordWords.ts";
import { HistoryChangeSummaryBar } from "./changeMarks.tsx";
import { HistoryCalendarPreview, HistoryGalleryPreview, HistoryKanbanPreview } from "./cardPreviews.tsx";
import { HistoryGridPreview } from "./gridPreview.tsx";
import type { PreviewProps } from "./previewRows.ts";

interface TableVersionPreviewProps {
  tableId: string;
  /**
   * Picks the snapshot and is part of the query key. For a named version it can differ from the
   * version's own id.
   */
  historyId: string;
  version: TitledVersion | undefined;
  /** What was done then; missing for a named version whose history hasn't been read. */
  group: OperationGroup | undefined;
}

/** The table as it was, in any of its views, with marks on what was changed then. */
export function TableVersionPreview({ tableId, historyId, version, group }: TableVersionPreviewProps) {
  const { t } = useTranslation("table");
  const views = useTable((state) => state.views);
  const words = useRecordWords();
  const opened = useSurface((state) => state.viewId);
  // Only the starting value: a later change of view in the table itself doesn't move the preview.
  const [viewId, setViewId] = useState(opened);
  // A past state doesn't change, so a snapshot once read never counts as stale and going back to a
  // version can use the cached one.
  const { data, error, refetch } = useQuery({
    queryKey: ["table-snapshot", tableId, historyId],
    queryFn: () => apiService.call(UNDO_REDO.TABLE_SNAPSHOT(tableId, historyId)),
    staleTime: Infinity,
  });
  // a form shows no records
  const shown = views.filter(({ view_type }) => view_type !== "form");
  // The chosen view may be a form or be gone, in which case the first that can be shown takes
  // over.
  const view = shown.find(({ id }) => id === viewId) ?? shown[0];
  // Stands after the hooks, which must run in the same order at each render.
  if (!version) return null;
  const heading = <VersionHeading version={version} />;
  if (error)
    return (
      <>
        {heading}
        <EmptyState
          className="mt-12"
          icon="file"
          title={failureText(error, t("history.loadFailed", "加载失败，请重试"))}
          action={<Button onClick={() => void refetch()}>{t("common:retry", "重试")}</Button>}
        />
      </>
    );
  if (!data || !view)
    return (
      <>
        {heading}
        <Spinner late className="mx-auto mt-12" />
      </>
    );
  // Today's view may name fields that the snapshot doesn't have, or has with another type; the
  // previews therefore look for a substitute.
  const props: PreviewProps = {
    fields: data.fields,
    rows: data.records,
    deletedIds: new Set(data.deleted_record_ids),
    view,
    group,
    words,
  };
  const Preview = PREVIEWS[view.view_type] ?? HistoryGridPreview;
  // The tabs follow view.id and not viewId, so that the marked tab is the one drawn even after the
  // fallback.
  return (
    <div className="flex h-full min-h-0 flex-col gap-2">
      {heading}
      {shown.length > 1 && (
        <Tabs value={view.id} onValueChange={setViewId}>
          <TabList aria-label={t("view:switcher.allViews", "全部视图")}>
            {shown.map(({ id, name, view_type }) => (
              <Tab key={id} value={id} icon={<ViewTypeIcon type={view_type} />}>
                <span className="max-w-[100px] truncate">{name}</span>
              </Tab>
            ))}
          </TabList>
        </Tabs>
      )}
      <HistoryChangeSummaryBar {...props} />
      <Preview {...props} />
      {data.truncated && (
        <p className="text-sm text-muted">
          {t("history.truncatedHint", "仅显示前 {{count}} 行，完整数据请通过还原查看", {
            count: data.records.length,
          })}
        </p>
      )}
    </div>
  );
}

/**
 * Types that aren't listed here get the grid.
 */
const PREVIEWS: Partial<Record<string, (props: PreviewProps) => React.ReactNode>> = {
  kanban: HistoryKanbanPreview,
  gallery: HistoryGalleryPreview,
  flashcard: HistoryGalleryPreview,
  calendar: HistoryCalendarPreview,
};
