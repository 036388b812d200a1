/*
 * Puts the changes of one operation group into words, as a bar above the preview and as a tag on
 * each record. The bar separates changes to cells from changes to whole columns and counts the
 * records; the tag looks only at its own record. Both show old and new values as chips, and both
 * draw nothing when there is nothing to tell.
 */
import { useTranslation } from "react-i18next";
import type { TableRecord } from "#protocol/tables/model.ts";
import { labelled } from "#src/services/phrases.ts";
import {
  buildRecordChangeSummaries,
  type ChangeSummary,
  fieldOfChange,
  type OperationGroup,
} from "#src/tables/data/changeLog.ts";
import { compactCellValue } from "#src/tables/data/cellDisplay.ts";
import { ChangeSummaryChip } from "#src/tables/data/changeSummaryChip.tsx";
import { Badge } from "#src/ui/badge.tsx";
import { isChanged, type PreviewProps } from "./previewRows.ts";

/**
 * Holds for column badges and cell chips separately. Eight chips show as six and "+2"; badges past
 * the sixth are left out without a count.
 */
const MOST_CHIPS = 6;

/** Says in short, above the preview, what was done to the table then. */
export function HistoryChangeSummaryBar({ group, deletedIds, fields, words }: PreviewProps) {
  const { t } = useTranslation("table");
  if (!group) return null;
  // A change with a changeKind concerns the field itself, one without it the value of a cell.
  const cells = group.changes.filter(({ changeKind }) => !changeKind);
  const columns = group.changes.filter(({ changeKind }) => changeKind);
  const isOneRecord = group.recordIds.length === 1;
  // Needs a group with at least one operation. The number shown is the group's own count, not the
  // length of recordIds.
  const count = group.operations[0]!.group_count;
  // A chip names the field but not the record, so chips make sense here only when a single record
  // was touched.
  const chips = isOneRecord ? summaries(cells, fields, words) : [];
  const kinds = {
    field_create: t("history.createdColumn", "新增列"),
    field_update: t("history.updatedColumn", "修改列"),
    field_delete: t("history.deletedColumn", "删除列"),
  };
  if (chips.length + columns.length + deletedIds.size + group.recordIds.length === 0) return null;
  // Deleted records take the place of the count of changed ones, so the two never stand together.
  return (
    <div className="flex flex-wrap items-center gap-1.5 text-sm">
      <span className="text-muted">{t("history.previewChangeSummary", "本版本变更")}</span>
      {deletedIds.size > 0 ? (
        <span className="text-danger">
          {t("history.recordDeletedCount", "删除了 {{count}} 条记录", { count: deletedIds.size })}
        </span>
      ) : (
        group.recordIds.length > 0 && (
          <span>{t("history.restoreChangedRecords", "已变更 {{count}} 条记录", { count })}</span>
        )
      )}
      {columns.slice(0, MOST_CHIPS).map((change) => (
        <Badge key={change.fieldId} tone={change.changeKind === "field_delete" ? "danger" : "muted"}>
          {labelled(kinds[change.changeKind!], fieldOfChange(change, fields).name)}
        </Badge>
      ))}
      {chips.slice(0, MOST_CHIPS).map((summary) => (
        <ChangeSummaryChip key={summary.fieldId} summary={summary} />
      ))}
      {chips.length > MOST_CHIPS && (
        <span className="text-muted">
          {t("history.moreChanges", "+{{count}} 项更多", { count: chips.length - MOST_CHIPS })}
        </span>
      )}
    </div>
  );
}

const summaries = (
  changes: OperationGroup["changes"],
  fields: PreviewProps["fields"],
  words: PreviewProps["words"],
): ChangeSummary[] =>
  changes.map((change) => {
    const field = fieldOfChange(change, fields);
    // Old and new go through the same field and the same words, so that the two texts can be
    // compared; an empty value reads "-".
    const textOf = (value: unknown) => compactCellValue(value as never, field, { emptyLabel: "-", ...words });
    return {
      fieldId: change.fieldId,
      fieldName: field.name,
      oldText: textOf(change.old),
      newText: textOf(change.new),
    };
  });

/** Says on a card or row what has become of it. */
export function HistoryRowChangeTag({
  record,
  group,
  fields,
  deletedIds,
  words,
}: Omit<PreviewProps, "rows" | "view"> & { record: TableRecord }) {
  const { t } = useTranslation("table");
  // Tested first, so a deleted record gets this badge alone, even if the group also names it as
  // changed.
  if (deletedIds.has(record.id))
    return <Badge tone="danger">{t("history.recordDeletedTag", "已删除")}</Badge>;
  if (!isChanged(record, group)) return null;
  const own = buildRecordChangeSummaries(record.id, group, fields, words);
  // The record belongs to the group but no single cell change can be shown for it, so it gets a
  // plain mark.
  if (own.length === 0) return <Badge tone="warning">{t("history.recordChangedTag", "已变更")}</Badge>;
  return (
    <span className="flex min-w-0 flex-wrap gap-1">
      {own.map((summary) => (
        <ChangeSummaryChip key={summary.fieldId} summary={summary} isCompact />
      ))}
    </span>
  );
}
