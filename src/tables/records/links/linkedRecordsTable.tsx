/*
 * Draws linked records as a small table built from flex rows with table roles. The columns given
 * decide its shape: with some, each row shows a cell per column; with none, a single column of
 * titles. It keeps no links itself: adding, unlinking and opening go to the caller through
 * callbacks, and its only state is how many rows are visible.
 */
import { Maximize2, X } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { CellValue, TableField } from "#protocol/tables/model.ts";
import type { CellWords } from "#src/tables/data/cellDisplay.ts";
import { CellValueContent } from "#src/tables/data/cellValueContent.tsx";
import { Button, IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { FieldTypeIcon } from "#src/ui/fieldIcons.tsx";
import { formatLinkRecordLabel, type LinkRecord } from "#src/ui/linkRecords.tsx";

/**
 * Leaving out a callback removes its button, so the same table also serves for mere display.
 */
export interface LinkedRecordsTableProps {
  /**
   * Ids serve as row keys and must be unique. The fields of an item may be absent, in which case
   * its cells get undefined while the title still shows.
   */
  items: readonly LinkRecord[];
  /** The fields of the other table that show; without them, each row shows the record's title. */
  columns: readonly TableField[];
  words: CellWords;
  /**
   * Takes away adding and unlinking but leaves opening a record possible. An empty list then shows
   * a dash instead of a button.
   */
  disabled?: boolean;
  /**
   * Hides the add button as soon as one record is linked, so that link has to be removed before
   * another can be chosen here.
   */
  isSingleSelect?: boolean;
  onAdd?: () => void;
  onUnlink?: (recordId: string) => void;
  onOpenRecord?: (record: LinkRecord) => void;
}

/**
 * Further columns are dropped without a hint: of six given, the first four show. The caller's
 * order therefore decides which ones are seen.
 */
const MOST_COLUMNS = 4;
/** How many linked records show at a time: whoever links a thousand looks at them in their own table. */
const STEP = 20;

/** The records to which a link field leads, as rows of their table. */
export function LinkedRecordsTable({
  items,
  columns,
  words,
  disabled = false,
  isSingleSelect = false,
  onAdd,
  onUnlink,
  onOpenRecord,
}: LinkedRecordsTableProps) {
  const { t } = useTranslation("record");
  // Grows by one step per click. With 45 records, 20 show and the button counts 25 more; after a
  // click 40 show and 5 remain; after the next the limit is 60 and the button is gone. Changing
  // the items doesn't set it back.
  const [limit, setLimit] = useState(STEP);
  // Header and rows both go through this list and size their cells by index, which keeps them
  // aligned. Of four columns the first takes 1.4 of 4.4 parts of the width, about a third.
  const shown = columns.slice(0, MOST_COLUMNS);
  // Also sets the width of the last column, in the header and in the rows alike: wider where an
  // unlink button joins the open button. Changing only one of the two places would shift the
  // columns against each other.
  const mayUnlink = !disabled && onUnlink !== undefined;
  // Used for the primary column too, in place of its cell value, so a record is named by its title
  // even before its fields have been read. The translated text is handed over for records without
  // a title.
  const labelOf = ({ id, title }: LinkRecord) =>
    formatLinkRecordLabel(id, title, t("table:cell.untitledRecord", "未命名记录"));
  return (
    <div className="flex min-w-0 flex-col items-start gap-2">
      {items.length === 0 && disabled && <span className="py-1 text-muted">—</span>}
      {items.length > 0 && (
        <div role="table" className="w-full overflow-hidden rounded-card border border-line">
          <div role="row" className="flex h-9 items-center border-b border-line bg-sunken text-sm">
            {shown.length === 0 ? (
              <span role="columnheader" className="min-w-0 flex-1 truncate px-2">
                {t("links.title", "记录")}
              </span>
            ) : (
              shown.map(({ id, name, field_type }, index) => (
                <span
                  key={id}
                  role="columnheader"
                  className={cx("flex h-full min-w-0 items-center gap-1.5 px-2", cell(index))}
                >
                  <FieldTypeIcon type={field_type} />
                  <span className="truncate">{name}</span>
                </span>
              ))
            )}
            <span className={mayUnlink ? "w-16" : "w-8"} />
          </div>
          {items.slice(0, limit).map((item) => (
            <div
              key={item.id}
              role="row"
              className="group flex min-h-8 items-stretch border-line not-last:border-b hover:bg-hover"
            >
              {shown.length === 0 ? (
                <span role="cell" className="min-w-0 flex-1 self-center truncate px-2">
                  {labelOf(item)}
                </span>
              ) : (
                shown.map((column, index) => (
                  <span
                    key={column.id}
                    role="cell"
                    className={cx("flex min-w-0 items-center px-2", cell(index))}
                  >
                    {column.is_primary ? (
                      <span className="truncate" title={labelOf(item)}>
                        {labelOf(item)}
                      </span>
                    ) : (
                      <CellValueContent
                        isSingleLine
                        field={column}
                        value={item.fields?.[column.id] as CellValue}
                        words={words}
                      />
                    )}
                  </span>
                ))
              )}
              <span role="cell" className={cx("flex items-center justify-end", mayUnlink ? "w-16" : "w-8")}>
                {onOpenRecord && (
                  <IconButton
                    size="small"
                    label={t("links.open", "打开记录")}
                    onClick={() => onOpenRecord(item)}
                    className="opacity-0 group-hover:opacity-100 focus-visible:opacity-100"
                  >
                    <Maximize2 size={14} />
                  </IconButton>
                )}
                {mayUnlink && (
                  <IconButton
                    size="small"
                    label={t("links.unlink", "取消关联")}
                    onClick={() => onUnlink(item.id)}
                  >
                    <X size={14} />
                  </IconButton>
                )}
              </span>
            </div>
          ))}
          {items.length > limit && (
            <div className="border-t border-line p-1">
              <Button size="small" variant="quiet" onClick={() => setLimit(limit + STEP)}>
                {t("links.more", "显示更多（还有 {{count}} 条）", { count: items.length - limit })}
              </Button>
            </div>
          )}
        </div>
      )}
      {onAdd && !disabled && !(isSingleSelect && items.length > 0) && (
        <Button size="small" onClick={onAdd}>
          {t("links.select", "选择记录")}
        </Button>
      )}
    </div>
  );
}

/** The first column names the record and has more room. */
const cell = (index: number) => (index === 0 ? "flex-[1.4_1_0%]" : "flex-[1_1_0%] border-l border-line/70");
