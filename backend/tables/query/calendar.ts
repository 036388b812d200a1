/*
 * Answers a calendar's question in two steps: SQL picks records roughly by their stored dates,
 * then the days in each field's own terms decide. What remains is put in the view's order, cut
 * into pages of records, and spread over days. The where condition of the question holds for the
 * records and for the bounds alike, the range for the records only.
 */
import type { CalendarOccurrence, ViewRecordsResponse } from "#protocol/api/table.ts";
import {
  calendarAnswer,
  canHaveDays,
  type DayRange,
  type DaySpan,
  dayInField,
  expandCalendarOccurrences,
  hasDaysIn,
  readDayRange,
} from "#protocol/tables/calendarDays.ts";
import { addDays } from "#protocol/tables/dates.ts";
import { TABLE_LIMITS } from "#protocol/tables/limits.ts";
import type { StoredField } from "../fields.ts";
import { recordsTable } from "../physical.ts";
import { type Asked, clamp } from "./asked.ts";
import { pageRecords } from "./pageRecords.ts";
import { cellOf, type Condition, join } from "./where.ts";

const PAGE_SIZE = 100;

/** Records on the days that they last, each day for itself. */
export function calendarRecords(
  asked: Asked,
): Pick<ViewRecordsResponse, "records" | "total" | "matched_total" | "page" | "page_size" | "metadata"> {
  const { source, lists, table, view, query, fields, where, sorts } = asked;
  const page = clamp(query.page ?? 1);
  const page_size = clamp(query.page_size ?? PAGE_SIZE, TABLE_LIMITS.page);
  const fieldNamed = (id: string | undefined) =>
    fields.find((field) => field.id === id && canHaveDays(field));
  const start = fieldNamed(view.config.date_field);
  const end = fieldNamed(view.config.end_date_field);
  // Without a start field that the asker may see and that can have days, there is nothing to
  // place.
  if (!start) return calendarAnswer(page, page_size, null);

  const range = readDayRange(query.date_range);
  // The literal NULL lets the same query serve without an end field; `last` is then null in each
  // row, so `end` isn't touched below.
  const [first, last] = [cellOf(start), end ? cellOf(end) : "NULL"];
  const inRange = join(
    [where, { text: `${first} IS NOT NULL`, values: [] }, ...around(first, last, range)],
    "and",
  );
  const rows = source.query<DaySpan & { n: number }>({
    text: `SELECT n, ${first} AS first, ${last} AS last FROM ${recordsTable(table.no)} WHERE ${inRange.text}`,
    values: inRange.values,
  });
  const spans = new Map<number, DaySpan>();
  for (const row of rows) {
    const span = {
      first: dayInField(start, row.first),
      last: row.last === null ? null : dayInField(end!, row.last),
    };
    if (hasDaysIn(span, range)) spans.set(row.n, span);
  }

  // Pages and total count records, not days: one that lasts three days within the range counts
  // once, but can give three occurrences.
  const ns = lists.of(table, sorts, where).filter((n) => spans.has(n));
  const shown = ns.slice((page - 1) * page_size, page * page_size);
  // Spans are found by index, so `pageRecords` must answer in the order of `shown` with none left
  // out.
  const occurrences = pageRecords(asked, shown).flatMap((record, index) =>
    expandCalendarOccurrences(spans.get(shown[index]!)!, range).map((day): CalendarOccurrence => ({
      ...day,
      record,
    })),
  );
  return calendarAnswer(page, page_size, {
    date_field: start.id,
    end_date_field: end?.id,
    date_range: query.date_range,
    occurrences,
    total: ns.length,
    date_bounds: boundsOf(asked, start),
  });
}

/** What may touch the range: an instant's day is another one in other zones. The days themselves are compared later. */
function around(first: string, last: string, range: DayRange): Condition[] {
  const conditions: Condition[] = [];
  // For a range of 1 to 31 May this takes starts before 2 June and ends from 30 April on. SQLite's
  // max of two values is NULL if either is, hence the coalesce for records without an end.
  if (range.last) conditions.push({ text: `${first} < ?`, values: [addDays(range.last, 2)] });
  if (range.first)
    conditions.push({
      text: `max(${first}, coalesce(${last}, ${first})) >= ?`,
      values: [addDays(range.first, -1)],
    });
  return conditions;
}

/** The first and last day on which anything begins, in the range or not. */
function boundsOf({ source, table, where }: Asked, start: StoredField): { min: string; max: string } | null {
  const cell = cellOf(start);
  const [row] = source.query<{ min: string | null; max: string | null }>({
    text: `SELECT min(${cell}) AS min, max(${cell}) AS max FROM ${recordsTable(table.no)} WHERE ${where.text}`,
    values: where.values,
  });
  // With no start in any matching record, min and max are both NULL and there are no bounds.
  return row?.min && row.max ? { min: dayInField(start, row.min), max: dayInField(start, row.max) } : null;
}
