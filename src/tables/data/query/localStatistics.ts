/*
 * Works out the figures below a table's columns from the records in memory. `readQuestion` gives
 * the ids that pass the view's rules, in view order, together with the group columns. One count
 * over those ids makes the overall values; when groups are wanted, the same count runs again over
 * the slice of ids that each stretch covers. Cells are read anew for each count, and a figure
 * depends just on the ids it is given.
 */
import type { StatisticValue, ViewStatistics, ViewStatisticsRequest } from "#protocol/api/table.ts";
import { classOfField } from "#protocol/tables/fieldTypes.ts";
import { everyGroup } from "#protocol/tables/groupStretches.ts";
import type { CellValue, TableField, TableView } from "#protocol/tables/model.ts";
import { isEmptyValue } from "#protocol/tables/rules.ts";
import { type StatisticFunction, wholeMonthsBetween } from "#protocol/tables/statistics.ts";
import { itemsOf } from "./filterRules.ts";
import { type LocalTable, readQuestion } from "./localTable.ts";
import { buildGroups } from "./order.ts";

const MS_PER_DAY = 86_400_000;

/** What stands below the columns, as the server counts it, for a table whose records are all in this window. */
export function buildLocalStatistics(
  table: LocalTable,
  view: TableView,
  { columns: wanted, query = {}, by_group = false }: ViewStatisticsRequest,
): ViewStatistics {
  const { ids, groups } = readQuestion(table, view, query);
  // A wanted column whose field is not in the table is dropped, so its id is absent from the
  // answer instead of standing there with null.
  const columns = wanted.flatMap(({ field_id, func }) => {
    const field = table.fields.find(({ id }) => id === field_id);
    return field ? [{ field, func }] : [];
  });
  const count = (own: readonly string[]) =>
    Object.fromEntries(
      columns.map(({ field, func }) => [
        field.id,
        computeColumnStatistic(
          own.map((id) => table.cell(id, field.id)),
          field,
          func,
        ),
      ]),
    );
  const values = count(ids);
  if (!by_group || groups.length === 0) return { values };
  // `from` and `to` are places in `ids`, with `to` left out, so the slices must be cut from the
  // very list that `buildGroups` walked.
  const found = everyGroup(buildGroups(ids, groups));
  return {
    values,
    groups: Object.fromEntries(found.map(({ path, from, to }) => [path, count(ids.slice(from, to))])),
  };
}

/** A column's figure. Empty cells count only where they are counted; shares are percents of all records. */
function computeColumnStatistic(
  cells: readonly (CellValue | null | undefined)[],
  { field_type }: Pick<TableField, "field_type">,
  func: StatisticFunction,
): StatisticValue {
  const total = cells.length;
  // Without records the divisor is 1, which gives 0 instead of NaN. 3 of 8 records give 37.5;
  // nothing is rounded here.
  const share = (count: number) => (count * 100) / Math.max(total, 1);
  const filled = cells.filter((cell) => !isEmptyValue(cell)) as CellValue[];
  const checked = () => filled.filter((cell) => cell === true).length;
  const unique = () => new Set(filled.map(keyOf)).size;
  const ofClass = classOfField(field_type);
  // A field of another class leaves this list empty: its sum is 0, while average, least and most
  // are null.
  const numbers = ofClass === "number" ? filled.filter((cell) => typeof cell === "number") : [];
  const sum = () => numbers.reduce((all, number) => all + number, 0);
  // Folded instead of spread into `Math.min`, since very many arguments can overflow the stack.
  // Without numbers this is Infinity, so callers look at the length first.
  const least = () => numbers.reduce((least, number) => Math.min(least, number), Infinity);
  const most = () => numbers.reduce((most, number) => Math.max(most, number), -Infinity);
  // days and instants in UTC stand in order as texts, too
  const dates = ofClass === "date" ? (filled as string[]).toSorted() : [];
  const between = (measure: (last: number, first: number) => number) =>
    dates.length > 0 ? measure(Date.parse(dates.at(-1)!), Date.parse(dates[0]!)) : 0;

  switch (func) {
    case "Count":
      return total;
    case "Empty":
      return total - filled.length;
    case "Filled":
      return filled.length;
    case "Unique":
      return unique();
    case "Sum":
      return sum();
    case "Average":
      return numbers.length > 0 ? sum() / numbers.length : null;
    case "Min":
      return numbers.length > 0 ? least() : null;
    case "Max":
      return numbers.length > 0 ? most() : null;
    case "Checked":
      return checked();
    case "Unchecked":
      // Taken from the total, so empty cells are unchecked, too: 10 records with 3 checked give 7.
      return total - checked();
    case "PercentEmpty":
      return share(total - filled.length);
    case "PercentFilled":
      return share(filled.length);
    case "PercentUnique":
      return share(unique());
    case "PercentChecked":
      return share(checked());
    case "PercentUnchecked":
      return share(total - checked());
    case "EarliestDate":
      return dates[0] ?? null;
    case "LatestDate":
      return dates.at(-1) ?? null;
    case "DateRangeOfDays":
      // Only full days count: instants 42 hours apart make 1.75 days and give 1. A single date
      // gives 0.
      return between((last, first) => Math.floor((last - first) / MS_PER_DAY));
    case "DateRangeOfMonths":
      return between(wholeMonthsBetween);
  }
}

/**
 * The type in front keeps the number 1 and the text "1" apart, as "number 1" and "string 1".
 */
const keyOf = (cell: CellValue) =>
  Array.isArray(cell) ? itemsOf(cell).join("\0") : `${typeof cell} ${String(cell as string)}`;
