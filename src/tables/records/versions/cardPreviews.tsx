/*
 * Draws the records of a past version as a board, a gallery or a list by days. Each preview picks
 * its fields from the view's settings, with a fallback where the named field isn't there, then
 * groups or lists the rows and titles them through cardTitle. Board and gallery share Card, while
 * the calendar draws plain lines. In all three a deleted record has its title struck through, a
 * changed one is highlighted, and HistoryRowChangeTag tells the rest.
 */
import { useTranslation } from "react-i18next";
import { canHaveDays, dayInField } from "#protocol/tables/calendarDays.ts";
import type { CellValue, TableField, TableRecord } from "#protocol/tables/model.ts";
import { groupPath } from "#protocol/tables/groupPath.ts";
import { isEmptyValue } from "#protocol/tables/rules.ts";
import { formattingOf } from "#protocol/tables/shownText.ts";
import { formatCellDisplayText } from "#src/tables/data/cellDisplay.ts";
import { CellValueContent } from "#src/tables/data/cellValueContent.tsx";
import { fieldsOnCards } from "#src/tables/data/fieldLayout.ts";
import { cx } from "#src/ui/className.ts";
import { formatDateStoredValue } from "#src/ui/dateFormats.ts";
import { HistoryRowChangeTag } from "./changeMarks.tsx";
import { cardTitle, fieldNamed, isChanged, type PreviewProps } from "./previewRows.ts";

const isPrimary = ({ is_primary }: TableField) => is_primary;

/**
 * The key of the column for records without a value; it is compared with the keys made below, so
 * both must come from groupPath.
 */
const UNFILLED = groupPath([null]);

/** The columns of a board, each with its cards. */
export function HistoryKanbanPreview(props: PreviewProps) {
  const { t } = useTranslation("view");
  const { fields, rows, view, words } = props;
  const { group_by_field, card_title_field } = view.config;
  // A field named by the view may be of any type; only the fallback looks for a single select.
  // With neither, valueIn gives undefined for each row and all cards stand in one ungrouped
  // column.
  const grouping = fieldNamed(fields, group_by_field, ({ field_type }) =>
    /^(single_)?select$/.test(field_type),
  );
  const title = fieldNamed(fields, card_title_field, isPrimary);
  // Title and grouping value already stand on the card and above the column, so they aren't
  // repeated. A card takes the first four of what is left.
  const details = fieldsOnCards(fields, view).filter((field) => field !== title && field !== grouping);
  const valueIn = ({ fields: values }: TableRecord) => {
    const value = grouping && values[grouping.id];
    // what was never filled counts as unchecked
    return grouping?.field_type === "checkbox" ? value === true : value;
  };
  // Grouped by key and not by value, since values such as lists of people are not equal by
  // identity.
  const columns = Map.groupBy(rows, (record) => groupPath([valueIn(record)]));
  const choices = grouping?.options.choices?.map(({ value }) => groupPath([value])) ?? [];
  // Choices come first in their own order, then other values as they were met, then the unfilled.
  // With choices A and B and columns met as X, B, unfilled, the places are A, B, X, B, unfilled;
  // indexOf takes the first B, so the board reads B, X, unfilled. A, which has no cards, gets no
  // column.
  const places = [...choices, ...[...columns.keys()].filter((key) => key !== UNFILLED), UNFILLED];
  const ordered = [...columns].toSorted(([one], [other]) => places.indexOf(one) - places.indexOf(other));
  // Gets the value of a column's first card, which exists because groupBy makes no empty groups.
  // An empty display text falls back to the ungrouped label.
  const nameOf = (value: CellValue | null | undefined) =>
    grouping?.field_type === "checkbox"
      ? `${grouping.name} ${value ? "✓" : "✗"}`
      : (grouping && formatCellDisplayText(value, grouping, words)) || t("labels.ungrouped", "未分组");
  return (
    <div className="flex min-h-0 flex-1 gap-3 overflow-auto pb-2">
      {ordered.map(([key, own]) => (
        <section key={key} className="flex w-60 shrink-0 flex-col gap-2">
          <h4 className="flex gap-2 font-semibold">
            <span className="truncate">{nameOf(valueIn(own[0]!))}</span>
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
  // Unlike the title this has no fallback: without a named field the cards have no description.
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
  // Filtered before the search, so a named field that can no longer hold days gives way to the
  // first one that can.
  const date = fieldNamed(fields.filter(canHaveDays), view.config.date_field, () => true);
  const title = fieldNamed(fields, view.config["title_field"], isPrimary);
  // Without a date field the value is undefined, which counts as empty; the date! further down
  // rests on that.
  const dayOf = (record: TableRecord) => {
    const value = date && record.fields[date.id];
    return isEmptyValue(value)
      ? ""
      : formatDateStoredValue(dayInField(date!, String(value)), {
          ...formattingOf(date!, words.language),
          time: "None",
        });
  };
  // The key is the shown text. As the time is left out of it, 08:00 and 17:30 of one day fall
  // together. Days stand in the order in which the rows first reach them.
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
  /**
   * Already cut to length by the caller; Card draws all it gets.
   */
  details: readonly TableField[];
}

/**
 * Takes its own props out and hands the rest to the change tag. A description of "-" is the mark
 * for an empty value and isn't drawn.
 */
function Card({ record, title, description, details, ...props }: CardProps) {
  const { deletedIds, group, words } = props;
  return (
    <article
      className={cx(
        "flex min-w-0 flex-col gap-1.5 rounded-card border border-line bg-raised p-3",
        isChanged(record, group) && "border-warning-mark ring-1 ring-warning-mark ring-inset",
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
