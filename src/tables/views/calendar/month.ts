import { dayInField, expandCalendarOccurrences } from "#protocol/tables/calendarDays.ts";
import { addDays, dayOf } from "#protocol/tables/dates.ts";
import type { ViewRecordsMetadata } from "#protocol/api/table.ts";
import type { TableField, TableRecord } from "#protocol/tables/model.ts";
import { isEmptyValue } from "#protocol/tables/rules.ts";

export interface Month {
  year: number;
  /** The month's number, from 1 to 12. */
  month: number;
}

export const monthOf = (day: string): Month => ({
  year: Number(day.slice(0, 4)),
  month: Number(day.slice(5, 7)),
});

export function monthAfter({ year, month }: Month, months: number): Month {
  const count = year * 12 + month - 1 + months;
  return { year: Math.floor(count / 12), month: (count % 12) + 1 };
}

/** All weeks that have a day of the month. */
export function weeksOf(shown: Month, weekStartsOn: number): string[][] {
  const first = dayOf({ ...shown, day: 1 });
  const next = dayOf({ ...monthAfter(shown, 1), day: 1 });
  const weekday = new Date(`${first}T00:00:00Z`).getUTCDay();
  const weeks: string[][] = [];
  for (let day = addDays(first, -((weekday - weekStartsOn + 7) % 7)); day < next; day = addDays(day, 7))
    weeks.push(Array.from({ length: 7 }, (_, index) => addDays(day, index)));
  return weeks;
}

/**
 * The month with which a calendar opens: that of the last day on which anything begins. Null while the answer is on its
 * way that tells it.
 */
export function initialCalendarMonth(today: string, metadata: ViewRecordsMetadata | undefined): Month | null {
  if (!metadata) return null;
  const last = metadata.date_bounds?.max;
  const month = last ? monthOf(last) : null;
  return month && month.year > 0 && month.month >= 1 && month.month <= 12 ? month : monthOf(today);
}

/** A record on the days that it lasts. */
export interface CalendarEvent {
  record: TableRecord;
  first: string;
  last: string;
}

/** The records of a calendar. Those that begin first stand first, and of these the longest. */
export function calendarEvents(
  records: readonly TableRecord[],
  start: TableField,
  end: TableField | undefined,
): CalendarEvent[] {
  const dayIn = (record: TableRecord, field: TableField | undefined) => {
    const cell = field && record.fields[field.id];
    return isEmptyValue(cell) ? null : dayInField(field!, String(cell as string));
  };
  const events = records.flatMap((record): CalendarEvent[] => {
    const first = dayIn(record, start);
    const days = first ? expandCalendarOccurrences({ first, last: dayIn(record, end) }, {}) : [];
    return days.length > 0 ? [{ record, first: days[0]!.date, last: days.at(-1)!.date }] : [];
  });
  return events.sort((one, other) =>
    one.first === other.first ? compare(other.last, one.last) : compare(one.first, other.first),
  );
}

const compare = (one: string, other: string) => (one < other ? -1 : one > other ? 1 : 0);

/** What lasts several days, as a bar in one week. */
export interface WeekBar {
  event: CalendarEvent;
  /** The column of the week, from 0. */
  column: number;
  days: number;
  /** The row of the bar among those below each other, from 0. */
  lane: number;
  /** Whether the bar comes from the week before, or goes on in the next. */
  isBefore: boolean;
  isAfter: boolean;
}

export interface WeekLayout {
  bars: WeekBar[];
  /** What has a single day, for each day. */
  singles: CalendarEvent[][];
}

/** Places a week's bars, each in the first row that is free on all its days. */
export function layWeek(days: readonly string[], events: readonly CalendarEvent[]): WeekLayout {
  const [monday, sunday] = [days[0]!, days.at(-1)!];
  const lanes: string[] = [];
  const bars: WeekBar[] = [];
  const singles = days.map((): CalendarEvent[] => []);
  for (const event of events) {
    const { first, last } = event;
    if (last < monday || first > sunday) continue;
    if (first === last) {
      singles[days.indexOf(first)]!.push(event);
      continue;
    }
    const [from, to] = [first < monday ? monday : first, last > sunday ? sunday : last];
    const free = lanes.findIndex((taken) => taken < from);
    const lane = free < 0 ? lanes.length : free;
    lanes[lane] = to;
    const column = days.indexOf(from);
    bars.push({
      event,
      column,
      days: days.indexOf(to) - column + 1,
      lane,
      isBefore: first < monday,
      isAfter: last > sunday,
    });
  }
  return { bars, singles };
}

export interface ShownDay {
  /** How many rows the bars take above the others. */
  lanes: number;
  shown: CalendarEvent[];
  hidden: number;
  all: CalendarEvent[];
}

/** What a week has room for, in rows. The rest of a day is behind a button, which takes a row itself. */
export function fitWeek({ bars, singles }: WeekLayout, room: number): { bars: WeekBar[]; days: ShownDay[] } {
  const days = singles.map((own, column) => {
    const over = bars.filter((bar) => bar.column <= column && column < bar.column + bar.days);
    return { own, over, lanes: Math.max(0, ...over.map(({ lane }) => lane + 1)) };
  });
  // a bar shows on all its days or on none
  const isFull = days.some(({ lanes, own }) => lanes + own.length > room);
  const barRows = isFull ? Math.max(0, room - 1) : room;
  return {
    bars: bars.filter(({ lane }) => lane < barRows),
    days: days.map(({ own, over, lanes }) => {
      const hiddenBars = over.filter(({ lane }) => lane >= barRows).length;
      const isOver = hiddenBars > 0 || lanes + own.length > room;
      const taken = Math.min(lanes, barRows);
      const shown = own.slice(0, Math.max(0, (isOver ? room - 1 : room) - taken));
      return {
        lanes: taken,
        shown,
        hidden: hiddenBars + own.length - shown.length,
        all: [...over.map(({ event }) => event), ...own],
      };
    }),
  };
}
