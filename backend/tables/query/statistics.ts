/*
 * Turns each wanted figure into an SQL aggregate, with a finishing step in JavaScript where SQL
 * alone doesn't give it. A question is first read into an `Asked`, and its table, versions,
 * condition, columns and groups form the name under which the answer is kept. When there is no
 * kept answer, `countAll` counts the whole view in one statement and then goes down the groups
 * level by level, one statement for each level. For these it tells the source which group each
 * record is in, so that SQL can group by `group_of(n)`.
 */
import type { StatisticValue, ViewStatistics, ViewStatisticsRequest } from "#protocol/api/table.ts";
import { classOfField } from "#protocol/tables/fieldTypes.ts";
import { type StatisticFunction, wholeMonthsBetween } from "#protocol/tables/statistics.ts";
import type { StoredField } from "../fields.ts";
import { recordsTable } from "../physical.ts";
import { endsOf } from "../recordRows.ts";
import { type Asked, readQuestion, type ViewQuestion } from "./asked.ts";
import { groupsOf } from "./groups.ts";
import { kept } from "./kept.ts";
import type { Lists } from "./lists.ts";
import type { ReadingSource } from "./source.ts";
import { cellOf } from "./where.ts";

export type StatisticsQuestion = ViewQuestion & Pick<ViewStatisticsRequest, "columns" | "by_group">;

interface Column {
  field: StoredField;
  func: StatisticFunction;
}

const MS_PER_DAY = 86_400_000;

/** How many figures are remembered. */
const FIGURES_KEPT = 200_000;

/**
 * What stands below the columns of a view, counted over all its records, and for each of its groups. All windows that
 * show it ask after each change: it is counted once.
 */
export function createStatistics(source: ReadingSource, lists: Lists) {
  // An answer weighs about as much as it has figures. The ones added keep an empty answer from
  // weighing nothing: 3 groups and 2 columns weigh (3 + 1) * (2 + 1) = 12.
  const answers = kept<ViewStatistics>(
    FIGURES_KEPT,
    ({ values, groups = {} }) => (Object.keys(groups).length + 1) * (Object.keys(values).length + 1),
  );
  return ({ columns: wanted, by_group = false, ...question }: StatisticsQuestion): ViewStatistics => {
    const asked = readQuestion(source, lists, question);
    // A column whose field isn't among `asked.fields` is left out without an error, so the answer
    // can hold fewer fields than were wanted.
    const columns = wanted.flatMap(({ field_id, func }): Column[] => {
      const field = asked.fields.find(({ id }) => id === field_id);
      return field ? [{ field, func }] : [];
    });
    const { table, where } = asked;
    const groups = by_group ? asked.groups.map(({ field }) => field.id) : [];
    const counted = columns.map(({ field, func }) => [field.id, func]);
    // The name has to hold whatever the figures depend on. The records themselves stand in it only
    // through the versions of the table: while these stay the same, the kept answer is given out.
    const name = [
      table.id,
      table.version,
      table.schema_version,
      where.text,
      where.values,
      counted,
      by_group,
      groups,
    ];
    return answers.get(JSON.stringify(name), () => countAll(asked, columns, by_group));
  };
}

function countAll(asked: Asked, columns: readonly Column[], byGroup: boolean): ViewStatistics {
  // Without columns the SELECT in `count` would end its list with a comma, which SQL refuses.
  if (columns.length === 0) return { values: {}, ...(byGroup && { groups: {} }) };
  const { source, lists } = asked;
  // Without a group there is no GROUP BY, so one row comes back even when no record matches, and
  // it stands under null.
  const values = count(asked, columns).get(null) ?? {};
  if (!byGroup) return { values };

  // This needs the same condition as `count`, or records would be counted that have no group. The
  // fields of the groups come first in the order, so that each group is one unbroken stretch of
  // the list.
  const list = lists.of(asked.table, [...asked.groups, ...asked.sorts], asked.where);
  const groups: NonNullable<ViewStatistics["groups"]> = {};
  let level = asked.groups.length > 0 ? groupsOf(asked, list) : [];
  // Each round counts all groups of one depth together, then goes on with their children. It ends
  // at the depth where no group has any.
  while (level.length > 0) {
    // Holds the group's index within this level at the place of each record's number. With the
    // list [7, 4, 9] and the stretches 0 to 2 and 2 to 3, places 7 and 4 hold 0, and place 9 holds
    // 1.
    const groupOf: number[] = [];
    for (const [index, { from, to }] of level.entries())
      for (let at = from; at < to; at++) groupOf[list[at]!] = index;
    // The source forgets the groups as soon as the work returns. That is early enough, because
    // `count` has read all its rows by then.
    const counted = source.grouped(groupOf, () => count(asked, columns, "group_of(n)"));
    // GROUP BY gives no row for a group without records, so this rests on every stretch holding at
    // least one.
    for (const [index, { path }] of level.entries()) groups[path] = counted.get(index)!;
    level = level.flatMap(({ children }) => children);
  }
  return { values, groups };
}

/** Counts values by that of `group`; without one, all of them together by null. */
function count(
  { source, table, where }: Asked,
  columns: readonly Column[],
  group = "NULL",
): Map<number | null, Record<string, StatisticValue>> {
  const counted = columns.map(({ field, func }) => FUNCTIONS[func].sql(cellIn(field, func)));
  // Each row is a list: the group, the number of its records, then one value for each of `columns`
  // in the same order. `GROUP BY 1` means the first thing selected.
  const rows = source.lists<[number | null, number, ...(string | number | null)[]]>({
    text: `SELECT ${group}, count(*), ${counted.join(", ")} FROM ${recordsTable(table.no)} WHERE ${where.text}
      ${group === "NULL" ? "" : "GROUP BY 1"}`,
    values: where.values,
  });
  // Figures are stored by field id: if a field is asked for twice with different functions, the
  // later one stays.
  return new Map(
    rows.map(([of, total, ...values]) => [
      of,
      Object.fromEntries(
        columns.map(({ field, func }, index) => {
          const { finish } = FUNCTIONS[func];
          const value = values[index] ?? null;
          return [field.id, finish ? finish(value, total) : value];
        }),
      ),
    ]),
  );
}

/** Nothing but numbers is added up, and nothing but dates has a span. */
function cellIn(field: StoredField, func: StatisticFunction): string {
  const [here, there] = endsOf(field);
  // A linked field is read from `record_links`. For a record without links `group_concat` gives
  // NULL, so it counts as empty like any other cell. The link's number stands in the text itself,
  // because `count` binds only the values of the condition.
  const cell =
    field.link === null
      ? cellOf(field)
      : `(SELECT group_concat(${there}) FROM record_links WHERE link = ${Math.trunc(field.link)} AND ${here} = n)`;
  const { of } = FUNCTIONS[func];
  // With NULL for a cell the statement stays valid for a field of the wrong class: its sum is 0,
  // its average null and its range of days 0.
  if (of && of !== classOfField(field.field_type)) return "NULL";
  // A text left in a number field would be added up as a number by SQLite, and would beat every
  // number in `max`.
  return of === "number" ? `iif(typeof(${cell}) = 'text', NULL, ${cell})` : cell;
}

/**
 * How one function is worked out. Without `finish`, what SQL gives is already the figure; `total`
 * is the number of records in the group, or in the whole view.
 */
interface Counting {
  /** The class of the fields that have the figure; missing: all. */
  of?: "number" | "date";
  /** What is counted in SQL. Empty cells are NULL, which this passes over. */
  sql: (cell: string) => string;
  finish?: (value: string | number | null, total: number) => StatisticValue;
}

const filled = (cell: string) => `count(${cell})`;
const unique = (cell: string) => `count(DISTINCT ${cell})`;
/**
 * `nullif` turns 0 into NULL, which `count` passes over: of the cells 1, 0 and NULL one is
 * checked, and `rest` makes that 3 - 1 = 2 unchecked.
 */
const checked = (cell: string) => `count(nullif(${cell}, 0))`;
const least = (cell: string) => `min(${cell})`;
const most = (cell: string) => `max(${cell})`;
/**
 * A function has a single place in the row, so both ends travel in one text, parted by a space.
 * Without any date the whole text is NULL.
 */
const span = (cell: string) => `min(${cell}) || ' ' || max(${cell})`;
const rest: Counting["finish"] = (value, total) => total - Number(value);
/** A count in percent of all records. */
const share: Counting["finish"] = (value, total) => (Number(value) * 100) / Math.max(total, 1);
const shareOfRest: Counting["finish"] = (value, total) => share(total - Number(value), total);

/**
 * Takes apart what `span` put together. "2027-02-27 2027-03-01" lies two days apart, so
 * `DateRangeOfDays` gives 2; no dates at all give 0.
 */
const between =
  (measure: (last: number, first: number) => number): Counting["finish"] =>
  (value) => {
    const [first, last] = String(value ?? "").split(" ");
    return first && last ? measure(Date.parse(last), Date.parse(first)) : 0;
  };

/**
 * In a group or view without records every percentage is 0, since `share` divides by at least 1.
 */
const FUNCTIONS: Readonly<Record<StatisticFunction, Counting>> = {
  Count: { sql: () => "count(*)" },
  Empty: { sql: filled, finish: rest },
  Filled: { sql: filled },
  Unique: { sql: unique },
  Sum: { of: "number", sql: (cell) => `total(${cell})` },
  Average: { of: "number", sql: (cell) => `avg(${cell})` },
  Min: { of: "number", sql: least },
  Max: { of: "number", sql: most },
  Checked: { sql: checked },
  Unchecked: { sql: checked, finish: rest },
  PercentEmpty: { sql: filled, finish: shareOfRest },
  PercentFilled: { sql: filled, finish: share },
  PercentUnique: { sql: unique, finish: share },
  PercentChecked: { sql: checked, finish: share },
  PercentUnchecked: { sql: checked, finish: shareOfRest },
  EarliestDate: { of: "date", sql: least },
  LatestDate: { of: "date", sql: most },
  DateRangeOfDays: {
    of: "date",
    sql: span,
    finish: between((last, first) => Math.floor((last - first) / MS_PER_DAY)),
  },
  DateRangeOfMonths: { of: "date", sql: span, finish: between(wholeMonthsBetween) },
};
