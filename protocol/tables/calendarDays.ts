import type { CalendarOccurrence, ViewRecordsResponse } from "../api/table.ts";
import { addDays, dayKeyInZone, isDay, zoneOfField } from "./dates.ts";
import { classOfField } from "./fieldTypes.ts";
import { TABLE_LIMITS } from "./limits.ts";
import type { TableField } from "./model.ts";

/** Days of which a calendar is asked; without an end it goes on. */
export interface DayRange {
  first?: string | undefined;
  last?: string | undefined;
}

/** Such as "2027-01-01,2027-01-31". */
export function readDayRange(text = ""): DayRange {
  const [first, last] = text.split(",").map((part) => part.trim().slice(0, 10));
  return { first: isDay(first ?? "") ? first : undefined, last: isDay(last ?? "") ? last : undefined };
}

/** Whether a calendar can be made of a field, which may have become one of texts since. */
export const canHaveDays = ({ field_type }: Pick<TableField, "field_type">) =>
  classOfField(field_type) === "date";

/** A time belongs to the day that the clocks of the field's zone show. */
export const dayInField = (field: Pick<TableField, "options">, cell: string): string =>
  isDay(cell) ? cell : dayKeyInZone(Date.parse(cell), zoneOfField(field));

/** The days that a record lasts. */
export interface DaySpan {
  first: string;
  last: string | null;
}

/** Whether `expandCalendarOccurrences` finds any day, for those who ask it of 100,000 records. */
export function hasDaysIn({ first, last }: DaySpan, range: DayRange): boolean {
  if (range.last && first > range.last) return false;
  if (!range.first || first >= range.first) return true;
  return last !== null && last >= range.first && daysBetween(first, range.first) < TABLE_LIMITS.calendarDays;
}

/** The days of a record within a range. One that ends before it begins has a single day. */
export function expandCalendarOccurrences(
  { first, last }: DaySpan,
  range: DayRange,
): Omit<CalendarOccurrence, "record">[] {
  const dirty = last !== null && last < first;
  const days = daysBetween(first, last === null || dirty ? first : last) + 1;
  const total = Math.min(days, TABLE_LIMITS.calendarDays);
  const from = Math.max(0, range.first ? daysBetween(first, range.first) : 0);
  const to = Math.min(total - 1, range.last ? daysBetween(first, range.last) : total - 1);
  return Array.from({ length: Math.max(0, to - from + 1) }, (_, place) => {
    const index = from + place;
    return {
      date: addDays(first, index),
      is_start: index === 0,
      is_end: index === total - 1,
      span_total_days: total,
      occurrence_index: index,
      dirty,
      truncated: days > total,
    };
  });
}

type CalendarRecords = Pick<
  ViewRecordsResponse,
  "records" | "total" | "matched_total" | "page" | "page_size" | "metadata"
>;

interface FoundDays {
  date_field: string;
  end_date_field: string | undefined;
  date_range: string | undefined;
  occurrences: CalendarOccurrence[];
  /** Records that have days in the range, on this page or another. */
  total: number;
  /** The first and last day on which anything begins, in the range or not. */
  date_bounds: { min: string; max: string } | null;
}

/** What a calendar's view answers; without any days, because no field says on which they are, it asks for one. */
export function calendarAnswer(page: number, page_size: number, found: FoundDays | null): CalendarRecords {
  const { occurrences = [], total = 0 } = found ?? {};
  return {
    records: occurrences,
    total,
    matched_total: total,
    page,
    page_size,
    metadata: found
      ? {
          view_type: "calendar",
          date_field: found.date_field,
          ...(found.end_date_field && { end_date_field: found.end_date_field }),
          ...(found.date_range && { date_range: found.date_range }),
          pagination_unit: "record",
          occurrence_count: occurrences.length,
          date_bounds: found.date_bounds,
        }
      : { view_type: "calendar", needs_configuration: true, missing_fields: ["date_field"] },
  };
}

const MS_PER_DAY = 86_400_000;
const daysBetween = (from: string, to: string) =>
  Math.round((Date.parse(to) - Date.parse(from)) / MS_PER_DAY);
