import { useTranslation } from "react-i18next";
import type { TableField, TableRecord } from "#protocol/tables/model.ts";
import { choiceOf, formatCellDisplayText } from "#src/tables/data/cellDisplay.ts";
import { CellValueContent } from "#src/tables/data/cellValueContent.tsx";
import { fieldsOnCards } from "#src/tables/data/fieldLayout.ts";
import { listOf } from "#src/tables/data/listValues.ts";
import { cx } from "#src/ui/className.ts";
import { HistoryRowChangeTag } from "./changeMarks.tsx";
import { cardTitle, fieldNamed, isChanged, type PreviewProps } from "./previewRows.ts";

const isPrimary = ({ is_primary }: TableField) => is_primary;

/** The columns of a board, each with its cards. */
export function HistoryKanbanPreview(props: PreviewProps) {
  const { t } = useTranslation("view");
  const { fields, rows, view, words } = props;
  const { group_by_field, card_title_field } = view.config;
  const grouping = fieldNamed(fields, group_by_field, ({ field_type }) =>
    /^(single_)?select$/.test(field_type),
  );
  const title = fieldNamed(fields, card_title_field, isPrimary);
  const details = fieldsOnCards(fields, view).filter((field) => field !== title && field !== grouping);
  const columns = Map.groupBy(rows, (record) =>
    grouping ? String(listOf(record.fields[grouping.id])[0] ?? "") : "",
  );
  const choices = grouping?.options.choices?.map(({ value }) => value) ?? [];
  const places = [...choices, "", ...columns.keys()];
  const ordered = [...columns].toSorted(([one], [other]) => places.indexOf(one) - places.indexOf(other));
  return (
    <div className="flex min-h-0 flex-1 gap-3 overflow-auto pb-2">
      {ordered.map(([value, own]) => (
        <section key={value} className="flex w-60 shrink-0 flex-col gap-2">
          <h4 className="flex gap-2 font-semibold">
            <span className="truncate">
              {value && grouping
                ? formatCellDisplayText(value, grouping, words) || choiceOf(grouping, value).label
                : t("labels.ungrouped", "未分组")}
            </span>
            <span className="text-muted tabular-nums">{own.length}</span>
          </h4>
          {own.map((record, index) => (
            <Card
              key={record.id}
              {...props}
              record={record}
              title={cardTitle(record, title, index, words)}
              details={details.slice(0, 4)}
            />
          ))}
        </section>
      ))}
    </div>
  );
}

/** Cards beside each other. */
export function HistoryGalleryPreview(props: PreviewProps) {
  const { fields, rows, view, words } = props;
  const title = fieldNamed(fields, view.config["title_field"], isPrimary);
  const description = fields.find(({ id }) => id === view.config["description_field"]);
  const details = fieldsOnCards(fields, view).filter((field) => field !== title && field !== description);
  return (
    <div className="grid min-h-0 flex-1 grid-cols-[repeat(auto-fill,minmax(180px,1fr))] content-start gap-3 overflow-auto pb-2">
      {rows.map((record, index) => (
        <Card
          key={record.id}
          {...props}
          record={record}
          title={cardTitle(record, title, index, words)}
          description={
            description && formatCellDisplayText(record.fields[description.id], description, words)
          }
          details={details.slice(0, 3)}
        />
      ))}
    </div>
  );
}

/** The records by their days. */
export function HistoryCalendarPreview(props: PreviewProps) {
  const { t } = useTranslation("view");
  const { fields, rows, view, group, deletedIds, words } = props;
  const date = fieldNamed(fields, view.config.date_field, ({ field_type }) =>
    ["date", "created_time", "last_modified_time"].includes(field_type),
  );
  const title = fieldNamed(fields, view.config["title_field"], isPrimary);
  const dayOf = (record: TableRecord) => date && formatCellDisplayText(record.fields[date.id], date, words);
  const days = Map.groupBy(rows, (record) => dayOf(record) || t("calendar.unsetDate", "未设置日期"));
  return (
    <div className="min-h-0 flex-1 overflow-auto pb-2">
      {[...days].map(([day, own]) => (
        <section key={day} className="pb-3">
          <h4 className="pb-1 text-sm font-semibold text-muted tabular-nums">{day}</h4>
          {own.map((record) => (
            <div
              key={record.id}
              className={cx(
                "flex min-h-8 items-center gap-2 rounded-control px-2",
                isChanged(record, group) && "bg-warning/8",
              )}
            >
              <span className={cx("truncate", deletedIds.has(record.id) && DELETED)}>
                {cardTitle(record, title, rows.indexOf(record), words)}
              </span>
              <HistoryRowChangeTag {...props} record={record} />
            </div>
          ))}
        </section>
      ))}
    </div>
  );
}

const DELETED = "text-danger line-through";

interface CardProps extends PreviewProps {
  record: TableRecord;
  title: string;
  description?: string | undefined;
  details: readonly TableField[];
}

function Card({ record, title, description, details, ...props }: CardProps) {
  const { deletedIds, group, words } = props;
  return (
    <article
      className={cx(
        "flex min-w-0 flex-col gap-1.5 rounded-card border border-line bg-raised p-3",
        isChanged(record, group) && "border-warning-mark ring-1 ring-warning-mark",
      )}
    >
      <h5 className={cx("truncate font-semibold", deletedIds.has(record.id) && DELETED)} title={title}>
        {title}
      </h5>
      {description && description !== "-" && <p className="line-clamp-2 text-muted">{description}</p>}
      <HistoryRowChangeTag {...props} record={record} />
      {details.map((field) => (
        <div key={field.id} className="flex min-w-0 items-center gap-2 text-sm">
          <span className="w-16 shrink-0 truncate text-muted">{field.name}</span>
          <span className="min-w-0 flex-1">
            <CellValueContent isSingleLine field={field} value={record.fields[field.id]} words={words} />
          </span>
        </div>
      ))}
    </article>
  );
}
