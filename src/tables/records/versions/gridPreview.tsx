/*
 * Draws the records of a past version as a table that renders its rows through a virtual list.
 * Columns and their widths come from the view, and the header and the rows measure them in the
 * same way so that they line up. The changes of the group become a set of keys, which the header
 * asks for changed fields and the cells for changed values.
 */
import { useTranslation } from "react-i18next";
import { CellValueContent } from "#src/tables/data/cellValueContent.tsx";
import { resolveColumnWidth, resolveDisplayedFields } from "#src/tables/data/fieldLayout.ts";
import { cx } from "#src/ui/className.ts";
import { FieldTypeIcon } from "#src/ui/fieldIcons.tsx";
import { VirtualList } from "#src/ui/virtualList.tsx";
import type { PreviewProps } from "./previewRows.ts";

/** Rows and columns as they were; cells that were changed then have a colour. */
export function HistoryGridPreview({ fields, rows, deletedIds, view, group, words }: PreviewProps) {
  const { t } = useTranslation("table");
  const columns = resolveDisplayedFields(fields, view);
  // The key is record id, space, field id. A change to the field itself has no record, so its key
  // starts with the word null: "null f1" colours the header of f1, "r1 f1" one cell. Without a
  // group the set is empty.
  const changed = new Set(group?.changes.map(({ recordId, fieldId }) => `${recordId} ${fieldId}`));
  // The sum starts from the column of row numbers: two fields of 100 and 200 give 348. List and
  // header both get this width, so they scroll sideways as one.
  const width = columns.reduce((sum, field) => sum + resolveColumnWidth(view, field), NUMBERS);
  // The rowHeight of 32 must agree with the h-8 class of the rows below, or the list would place
  // them wrongly.
  return (
    <VirtualList
      items={rows}
      keyOf={({ id }) => id}
      rowHeight={32}
      role="table"
      aria-label={view.name}
      aria-rowcount={rows.length}
      className="min-h-0 flex-1 overflow-auto rounded-card border border-line"
      listClassName="min-w-full"
      style={{ width }}
      before={
        <div
          role="row"
          style={{ width }}
          className="sticky top-0 z-1 flex h-9 min-w-full border-b border-line bg-sunken text-sm"
        >
          <span style={{ width: NUMBERS }} className="shrink-0" />
          {columns.map((field) => (
            <span
              key={field.id}
              role="columnheader"
              style={{ width: resolveColumnWidth(view, field) }}
              className={cx(
                "flex shrink-0 items-center gap-1.5 border-l border-line px-2",
                changed.has(`null ${field.id}`) && "text-warning",
              )}
            >
              <FieldTypeIcon type={field.field_type} />
              <span className="truncate">{field.name}</span>
            </span>
          ))}
        </div>
      }
    >
      {(record, index) => {
        // Deletion outranks change: in a deleted row no cell gets the colour of a change.
        const isDeleted = deletedIds.has(record.id);
        // A cell is left blank only when the record has no entry for the field; a stored null
        // still goes to CellValueContent.
        return (
          <div
            role="row"
            className={cx(
              "flex h-8 border-b border-line/70",
              isDeleted && "bg-danger/8 text-danger line-through",
            )}
          >
            <span
              style={{ width: NUMBERS }}
              title={isDeleted ? t("history.recordDeletedTag", "已删除") : undefined}
              className="flex shrink-0 items-center justify-center text-sm text-faint tabular-nums"
            >
              {index + 1}
            </span>
            {columns.map((field) => (
              <span
                key={field.id}
                role="cell"
                style={{ width: resolveColumnWidth(view, field) }}
                className={cx(
                  "flex shrink-0 items-center overflow-hidden border-l border-line/70 px-2 *:min-w-0",
                  !isDeleted && changed.has(`${record.id} ${field.id}`) && "bg-warning/12",
                )}
              >
                {record.fields[field.id] !== undefined && (
                  <CellValueContent
                    isSingleLine
                    field={field}
                    value={record.fields[field.id]}
                    words={words}
                  />
                )}
              </span>
            ))}
          </div>
        );
      }}
    </VirtualList>
  );
}

/** The column of row numbers. */
const NUMBERS = 48;
