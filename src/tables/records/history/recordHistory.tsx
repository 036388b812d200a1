/*
 * Shows the history of one record in a sheet and lets a permitted person restore an earlier state.
 * Operations are read page by page, joined into groups and laid out under day headings; choosing a
 * group opens its snapshot inside the entry and brings up the restore button. The chosen group
 * lives in the outer component, which the timeline, the snapshot and the restore request all
 * depend on. A restore runs only after confirmation, then clears the choice and reads both the
 * session and the history again.
 */
import { keepPreviousData, useInfiniteQuery, useQuery } from "@tanstack/react-query";
import { Bot } from "lucide-react";
import { useEffect, useEffectEvent, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { UNDO_REDO } from "#protocol/api/table.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import { CellValueContent } from "#src/tables/data/cellValueContent.tsx";
import { groupOperations, type OperationGroup } from "#src/tables/data/changeLog.ts";
import { useTable, useTableSurface } from "#src/tables/data/scope.tsx";
import { Badge } from "#src/ui/badge.tsx";
import { Button } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { DialogHeader, DialogScrollBody, DialogTitle } from "#src/ui/dialog.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { FieldTypeIcon } from "#src/ui/fieldIcons.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { Sheet, SheetContent } from "#src/ui/sheet.tsx";
import { ListRowsSkeleton } from "#src/ui/skeleton.tsx";
import { TimelineEntry } from "#src/ui/timeline.tsx";
import { formatMoment } from "#src/ui/times.ts";
import { toast } from "#src/ui/toast.tsx";
import { navigateToConversationFromVersionPanel } from "#src/versions/navigateToConversation.ts";
import { useVersionPanelLabels } from "#src/versions/versionLabels.ts";
import { formatVersionRelativeTime, formatVersionSectionLabel } from "#src/versions/versionTimes.ts";
import { useRecordWords } from "#src/tables/data/useRecordWords.ts";
import { ChangeLines } from "./changeLines.tsx";

interface RecordHistoryProps {
  recordId: string;
  /** The box of the record, over which it lies. */
  container: HTMLElement | null;
  /**
   * The sheet is drawn as open for as long as it is mounted, so the parent has to unmount it in
   * answer to this call.
   */
  onClose: () => void;
}

/**
 * Counts operations per request, not entries on the screen: grouping can turn one page into fewer
 * entries.
 */
const PAGE = 30;

/** What has been changed in a record, by whom, and the way back. */
export function RecordHistory({ recordId, container, onClose }: RecordHistoryProps) {
  const { t } = useTranslation("record");
  const { session } = useTableSurface();
  // Holds the whole group rather than its place in the list, so the choice survives a new reading
  // of the history. Choosing the same group again clears it.
  const [selected, setSelected] = useState<OperationGroup>();
  const [isAsking, setIsAsking] = useState(false);
  const sheet = useRef<HTMLDivElement>(null);
  // Governs only the footer with the restore button; the timeline and the snapshots are drawn
  // without this right.
  const mayChange = useTable(({ rights }) => rights.records);
  const history = useInfiniteQuery({
    queryKey: ["record-history", recordId],
    // The cursor goes into the query only when it is truthy; spreading a falsy one adds no key at
    // all.
    queryFn: ({ pageParam: cursor }) =>
      apiService.call(UNDO_REDO.RECORD_HISTORY(recordId), {
        query: { limit: PAGE, ...(cursor && { cursor }) },
      }),
    initialPageParam: "",
    // A null or undefined cursor tells the query that there are no further pages, which makes
    // hasNextPage false and takes the load button away.
    getNextPageParam: ({ next_cursor }) => next_cursor,
    // the record may have changed since somebody looked last
    staleTime: 0,
  });
  // As an effect event it sees the latest query without being a dependency, so a new render
  // doesn't end and renew the subscription below.
  const readAgain = useEffectEvent(() => void history.refetch());
  // Reads again only when the reported ids include this record. What subscribe returns is handed
  // to React as the effect's cleanup, so it has to remain the arrow's result.
  useEffect(() => session.records.subscribe((ids) => ids.has(recordId) && readAgain()), [session, recordId]);
  // All loaded pages are flattened before grouping, so operations on both sides of a page boundary
  // reach the grouping together. Before the first page arrives the list is empty, and the pending
  // or error state shows instead.
  const groups = groupOperations(history.data?.pages.flatMap(({ operations }) => operations) ?? []);

  // Passed to the dialog as its confirm action. It resolves once the server has restored the
  // record, without waiting for the two readings it starts at the end.
  const restore = async () => {
    let isChanged = false;
    try {
      // The assertion relies on the footer: the button that opens the dialog is drawn only while a
      // group is selected.
      const body = { history_id: selected!.id };
      const { changed_fields: count } = await apiService.call(UNDO_REDO.RESTORE_RECORD(recordId), { body });
      // A restore can matter without any changed field. With a count of 0 and the record present
      // in the session nothing counts as changed; with a count of 0 and the record absent from it,
      // the step is still noted below.
      isChanged = count > 0 || !session.records.get(recordId);
      toast.success(t("table:toolbar.restoreSuccess", "记录已还原"), {
        description: t("table:toolbar.restoreChangedFields", "变更了 {{count}} 个字段", { count }),
      });
    } catch (error) {
      toast.error(failureText(error, t("table:toolbar.restoreFailed", "还原记录失败")));
      // Thrown on so that the caller's promise rejects too. Everything after the catch is skipped,
      // which keeps the selection in place for another attempt.
      throw error;
    }
    // Closes the opened snapshot and removes the footer along with its button, which is why focus
    // later goes to the sheet itself.
    setSelected(undefined);
    if (isChanged) session.noteStep();
    // a reading that fails says nothing about what was restored
    void session.rebuild().catch(() => undefined);
    // Brings in what the server has recorded since, whether or not any field was changed.
    void history.refetch();
  };

  return (
    <Sheet open onOpenChange={(isOpen) => !isOpen && onClose()}>
      <SheetContent ref={sheet} container={container} aria-describedby={undefined} className="gap-0 p-0">
        <DialogHeader className="px-4 pt-3 pb-2">
          <DialogTitle className="text-base">{t("history.title", "修改记录")}</DialogTitle>
        </DialogHeader>
        <DialogScrollBody className="mx-0">
          {groups.length > 0 ? (
            <HistoryTimeline
              groups={groups}
              selectedId={selected?.id}
              onSelect={(group) => setSelected(group.id === selected?.id ? undefined : group)}
              renderDetail={(group) => <RecordSnapshot recordId={recordId} historyId={group.id} />}
            />
          ) : history.isPending ? (
            <ListRowsSkeleton count={4} />
          ) : history.isError ? (
            <EmptyState
              className="mt-12"
              title={failureText(history.error, t("errors.loadHistoryFailed", "加载历史记录失败"))}
              action={<Button onClick={() => void history.refetch()}>{t("common:retry", "重试")}</Button>}
            />
          ) : (
            <EmptyState className="mt-12" icon="clock" title={t("table:history.noChanges", "暂无变更记录")} />
          )}
          {history.hasNextPage && (
            <Button
              variant="quiet"
              size="small"
              loading={history.isFetchingNextPage}
              onClick={() => void history.fetchNextPage()}
              className="mb-3 ml-5"
            >
              {t("table:history.loadMore", "加载更多")}
            </Button>
          )}
        </DialogScrollBody>
        {selected && mayChange && (
          <footer className="flex justify-end border-t border-line px-4 py-3">
            <Button variant="primary" onClick={() => setIsAsking(true)}>
              {t("history.restore", "还原到此状态")}
            </Button>
          </footer>
        )}
        <ConfirmDialog
          open={isAsking}
          onOpenChange={setIsAsking}
          title={t("history.restoreTitle", "还原此记录？")}
          description={t("history.restoreHint", "记录的字段将恢复为当时的内容。可以用撤销恢复。")}
          confirmText={t("history.restore", "还原到此状态")}
          onConfirm={restore}
          restoreFocusOnClose
          // the button that asked has gone with what was chosen
          onRestoreFocus={() => sheet.current?.focus()}
        />
      </SheetContent>
    </Sheet>
  );
}

interface HistoryTimelineProps {
  groups: readonly OperationGroup[];
  selectedId: string | undefined;
  /**
   * Also called with the group that is already selected; the parent decides that this closes it.
   */
  onSelect: (group: OperationGroup) => void;
  /**
   * Called for the selected group alone, so a snapshot is requested only once its entry is opened.
   */
  renderDetail: (group: OperationGroup) => React.ReactNode;
}

/** The latest first, by days. */
function HistoryTimeline({ groups, selectedId, onSelect, renderDetail }: HistoryTimelineProps) {
  const { t, i18n } = useTranslation("table");
  const fields = useTable((state) => state.fields);
  const words = useRecordWords();
  const labels = useVersionPanelLabels();
  // The label is the grouping key, so groups whose times give the same label share a section. A
  // Map keeps insertion order: sections and their entries follow the order of the groups, and
  // nothing is sorted here.
  const sections = Map.groupBy(groups, ({ endTime }) =>
    formatVersionSectionLabel(endTime, i18n.language, labels),
  );
  return [...sections].map(([label, own]) => (
    <section key={label}>
      <h3 className="px-4 pt-3 pb-1 text-xs font-semibold text-muted">{label}</h3>
      <ol className="px-4">
        {own.map((group) => {
          const isSelected = group.id === selectedId;
          const { editorType, agentRunId, user, endTime } = group;
          // Taken from the first operation to stand for the whole group; a group without
          // operations gives undefined.
          const agent = group.operations[0]?.agent_name;
          // Empty names fall through as well as missing ones. An agent entry without an agent name
          // reads as the unknown user even if user.name is set, while a system entry shows
          // user.name when there is one and the system label otherwise.
          const name =
            (editorType === "agent" ? agent : user.name) ||
            (editorType === "system"
              ? t("history.systemUser", "系统")
              : t("history.unknownUser", "未知用户"));
          return (
            <TimelineEntry
              key={group.id}
              title={
                <button
                  type="button"
                  aria-expanded={isSelected}
                  onClick={() => onSelect(group)}
                  className="flex items-center gap-1.5 text-left hover:underline"
                >
                  {editorType === "agent" && <Bot size={14} aria-hidden className="shrink-0 text-muted" />}
                  {name}
                </button>
              }
              badge={group.hasUndone && <Badge>{t("history.undone", "已撤销")}</Badge>}
              time={endTime}
              words={(isoTime) => formatVersionRelativeTime(isoTime, i18n.language, labels)}
            >
              {group.changes.length > 0 && group.action === "update" ? (
                <ChangeLines changes={group.changes} fields={fields} words={words} />
              ) : (
                group.action_display
              )}
              {isSelected && (
                <div className="mt-1 rounded-card border border-line p-3 text-foreground">
                  <p className="pb-2 text-sm text-muted">{formatMoment(endTime, i18n.language)}</p>
                  {renderDetail(group)}
                  {agentRunId && <AgentRunConversationLink agentRunId={agentRunId} />}
                </div>
              )}
            </TimelineEntry>
          );
        })}
      </ol>
    </section>
  ));
}

/** The record as it was once this had been done. */
function RecordSnapshot({ recordId, historyId }: { recordId: string; historyId: string }) {
  const { t } = useTranslation("table");
  const fields = useTable((state) => state.fields);
  const words = useRecordWords();
  // Keyed by record and history entry, and never stale by age, because the state after a past
  // operation stays what it was. Opening an entry again can therefore use the cached answer.
  const { data, error, isFetching } = useQuery({
    queryKey: ["record-snapshot", recordId, historyId],
    queryFn: () => apiService.call(UNDO_REDO.RECORD_SNAPSHOT(recordId, historyId)),
    staleTime: Infinity,
    placeholderData: keepPreviousData,
  });
  // Checked before the data, so an error takes the place of any snapshot that is still held.
  if (error)
    return (
      <p className="text-danger">{failureText(error, t("toolbar.snapshotFailed", "获取记录快照失败"))}</p>
    );
  if (!data) return <Spinner size={16} late className="text-muted" />;
  // Starts from the table's present fields, so a value whose field is no longer among them isn't
  // listed. Only undefined is left out: a field stored as null still gets its row.
  const filled = fields.filter(({ id }) => data.snapshot.fields[id] !== undefined);
  return (
    <dl className={cx("flex flex-col gap-2", isFetching && "opacity-50")}>
      {filled.map((field) => (
        <div key={field.id}>
          <dt className="flex items-center gap-1.5 text-sm text-muted">
            <FieldTypeIcon type={field.field_type} />
            <span className="truncate">{field.name}</span>
          </dt>
          <dd className="pl-5 select-text">
            <CellValueContent field={field} value={data.snapshot.fields[field.id]} words={words} />
          </dd>
        </div>
      ))}
    </dl>
  );
}

/**
 * Drawn only for groups that carry an agent run id, which is all the navigation is given.
 */
function AgentRunConversationLink({ agentRunId }: { agentRunId: string }) {
  const { t } = useTranslation("chat");
  return (
    <Button
      variant="link"
      size="small"
      className="mt-2 px-0"
      onClick={() => void navigateToConversationFromVersionPanel(agentRunId)}
    >
      {t("checkpoint.viewConversation", "查看对话")}
    </Button>
  );
}
