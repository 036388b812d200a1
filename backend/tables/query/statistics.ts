import type { StatisticValue, ViewStatistics, ViewStatisticsRequest } from "#protocol/api/table.ts";
import { classOfField } from "#protocol/tables/fieldTypes.ts";
import { type StatisticFunction, wholeMonthsBetween } from "#protocol/tables/statistics.ts";
import type { StoredField } from "../fields.ts";
import { recordsTable } from "../physical.ts";
import type { Source } from "../schema.ts";
import { type Asked, readQuestion, type ViewQuestion } from "./asked.ts";
import { everyGroup, groupsOf } from "./groups.ts";
import type { Lists } from "./lists.ts";
import { cellOf } from "./where.ts";
import { endsOf } from "../recordRows.ts";

export type StatisticsQuestion = ViewQuestion & Pick<ViewStatisticsRequest, "columns" | "by_group">;

type Cell = string | number | null;

const MS_PER_DAY = 86_400_000;

/** What stands below the columns of a view, counted over all its records, and for each of its groups. */
export function viewStatistics(
  source: Source,
  lists: Lists,
  { columns, by_group, ...question }: StatisticsQuestion,
): ViewStatistics {
  const asked = readQuestion(source, lists, question);
  const list = lists.of(asked.table, [...asked.groups, ...asked.sorts], asked.where);
  const groups = by_group && asked.groups.length > 0 ? everyGroup(groupsOf(asked, list)) : undefined;
  const answer: ViewStatistics = { values: {}, ...(groups && { groups: {} }) };
  for (const group of groups ?? []) answer.groups![group.path] = {};

  for (const { field_id, func } of columns) {
    const field = asked.fields.find(({ id }) => id === field_id);
    if (!field) continue;
    const cells = readCells(asked, field);
    answer.values[field_id] = statisticOf(field, func, cells, list, 0, list.length);
    for (const { path, from, to } of groups ?? [])
      answer.groups![path]![field_id] = statisticOf(field, func, cells, list, from, to);
  }
  return answer;
}

/** By the number of the record. */
function readCells({ source, table }: Asked, field: StoredField): Cell[] {
  const cells: Cell[] = [];
  const [here, there] = endsOf(field);
  const text =
    field.link === null
      ? `SELECT n, ${cellOf(field)} AS cell FROM ${recordsTable(table.no)}`
      : `SELECT ${here} AS n, group_concat(${there}) AS cell FROM record_links WHERE link = ? GROUP BY ${here}`;
  const values = field.link === null ? [] : [field.link];
  for (const { n, cell } of source.query<{ n: number; cell: Cell }>({ text, values })) cells[n] = cell;
  return cells;
}

/** Of a stretch of the list. Empty cells count only where they are counted; shares are percents of all records. */
export function statisticOf(
  field: Pick<StoredField, "field_type">,
  func: StatisticFunction,
  cells: readonly Cell[],
  list: readonly number[],
  from: number,
  to: number,
): StatisticValue {
  const total = to - from;
  const share = (count: number) => (count * 100) / Math.max(total, 1);
  const each = (work: (cell: string | number) => void) => {
    for (let at = from; at < to; at++) {
      const cell = cells[list[at]!] ?? null;
      if (cell !== null) work(cell);
    }
  };
  const countOf = (counts: (cell: string | number) => boolean) => {
    let count = 0;
    each((cell) => void (counts(cell) && count++));
    return count;
  };
  const filled = () => countOf(() => true);
  const checked = () => countOf((cell) => cell === 1);
  const unique = () => {
    const values = new Set<string | number>();
    each((cell) => values.add(cell));
    return values.size;
  };
  const numbers = () => {
    let [count, sum, min, max] = [0, 0, Infinity, -Infinity];
    if (classOfField(field.field_type) === "number")
      each((cell) => {
        if (typeof cell !== "number") return;
        count++;
        sum += cell;
        if (cell < min) min = cell;
        if (cell > max) max = cell;
      });
    return { count, sum, min, max };
  };
  const dates = () => {
    let [first, last] = [undefined, undefined] as [string?, string?];
    if (classOfField(field.field_type) === "date")
      each((cell) => {
        const text = String(cell);
        if (first === undefined || text < first) first = text;
        if (last === undefined || text > last) last = text;
      });
    return { first, last };
  };

  switch (func) {
    case "Count":
      return total;
    case "Empty":
      return total - filled();
    case "Filled":
      return filled();
    case "Unique":
      return unique();
    case "Checked":
      return checked();
    case "Unchecked":
      return total - checked();
    case "PercentEmpty":
      return share(total - filled());
    case "PercentFilled":
      return share(filled());
    case "PercentUnique":
      return share(unique());
    case "PercentChecked":
      return share(checked());
    case "PercentUnchecked":
      return share(total - checked());
    case "Sum":
      return numbers().sum;
    case "Average": {
      const { count, sum } = numbers();
      return count > 0 ? sum / count : null;
    }
    case "Min": {
      const { count, min } = numbers();
      return count > 0 ? min : null;
    }
    case "Max": {
      const { count, max } = numbers();
      return count > 0 ? max : null;
    }
    case "EarliestDate":
      return dates().first ?? null;
    case "LatestDate":
      return dates().last ?? null;
    case "DateRangeOfDays":
    case "DateRangeOfMonths": {
      const { first, last } = dates();
      if (first === undefined || last === undefined) return 0;
      const [start, end] = [Date.parse(first), Date.parse(last)];
      return func === "DateRangeOfDays"
        ? Math.floor((end - start) / MS_PER_DAY)
        : wholeMonthsBetween(end, start);
    }
  }
}
