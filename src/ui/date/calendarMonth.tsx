/*
 * Draws one month as a grid of days, under a row with a button to each side and two lists for the
 * month and the year. It keeps no state: a change of month goes to `onMonthChange`, a chosen day
 * to `onSelect`, and the view moves once the caller passes new props. Dates from the caller become
 * wall-clock times before DayPicker gets them, and what DayPicker hands back is converted again on
 * its way out. Grid, formatters and limits all count in UTC, so a day keeps its number and weekday
 * whatever zone the machine stands in.
 */
import { ChevronLeft, ChevronRight } from "lucide-react";
import { DayPicker } from "react-day-picker";
import { Button } from "../button.tsx";
import { cx } from "../className.ts";
import {
  type DatePickerLocale,
  getMonthNames,
  getTodayInTimeZone,
  systemTimeZone,
  toWallClock,
  type WallClock,
  wallClockAt,
} from "../dateFormats.ts";
import { useKitTexts } from "../kitTexts.ts";
import { Select } from "../select.tsx";

/** The years that a date with a four-digit year can have. */
const FIRST_YEAR = 1000;
const LAST_YEAR = 9999;
/** The list offers this many years before the shown one, and after it. */
const YEARS_AROUND = 50;

/**
 * The shapes of day sets that `inWallClock` can convert; a further shape needs a branch there too.
 */
type DaySet = Date | Date[] | { from: Date; to: Date };

export interface CalendarMonthProps {
  /** Any date of the shown month. */
  month: Date;
  /**
   * The buttons and lists send the first day of the month at midnight, not the day that `month`
   * stood on.
   */
  onMonthChange: (month: WallClock) => void;
  selected?: Date;
  onSelect: (day: WallClock) => void;
  locale: DatePickerLocale;
  /**
   * Locks the days, both buttons and both lists together.
   */
  disabled?: boolean;
  className?: string;
  /** The days of a range to highlight: its two ends, and those between. */
  rangeModifiers?: Partial<Record<"range_start" | "range_end" | "range_middle", DaySet>>;
  /** Where the lists of months and years open. */
  portalContainer?: HTMLElement | null;
  /** The first day that can be chosen. */
  earliest?: Date;
  /** Today's date, where the wall clock hangs in another zone than this machine stands in. */
  today?: Date;
}

/** One month, with the ways to another. All its dates are wall-clock times. */
export function CalendarMonth({
  month: givenMonth,
  onMonthChange,
  selected,
  onSelect,
  locale,
  disabled = false,
  className,
  rangeModifiers = {},
  portalContainer,
  earliest,
  today = getTodayInTimeZone(systemTimeZone()),
}: CalendarMonthProps) {
  const t = useKitTexts();
  // A date that is already a wall clock passes unchanged; any other has its local fields copied.
  // The year and month below are therefore the ones that the caller's date shows.
  const month = toWallClock(givenMonth);
  // Months count from 0 here, as they do in the values of the month list and in `Date.UTC`.
  const [shownYear, shownMonth] = [month.getFullYear(), month.getMonth()];
  // The buttons pass `shownMonth - 1` or `+ 1` without looking at the year: back from January 2024
  // is (2024, -1), which `startOf` turns into December 2023.
  const show = (year: number, monthIndex: number) => onMonthChange(startOf(year, monthIndex));
  // The zone has to be UTC, where wall clocks keep their fields. In New York's zone, midnight of 1
  // March 2024 would be read out as 29 February.
  const dayFormat = new Intl.DateTimeFormat(locale.code, { dateStyle: "full", timeZone: "UTC" });
  const monthFormat = new Intl.DateTimeFormat(locale.code, {
    month: "long",
    year: "numeric",
    timeZone: "UTC",
  });
  // What both lists share. `as const` keeps "small" a literal type instead of widening it to
  // string.
  const list = { disabled, portalContainer, quiet: true, size: "small" } as const;

  return (
    <div className={cx("w-fit", className)}>
      <div className="mb-1 flex items-center justify-between">
        <Button
          variant="ghost"
          className="w-7 px-0 text-muted"
          aria-label={t("datePicker.previousMonth")}
          disabled={disabled || +startOf(shownYear, shownMonth) <= +startOf(FIRST_YEAR, 0)}
          onClick={() => show(shownYear, shownMonth - 1)}
        >
          <ChevronLeft size={16} aria-hidden />
        </Button>
        <div className="flex">
          <Select
            {...list}
            aria-label={t("datePicker.month")}
            value={String(shownMonth)}
            onValueChange={(index) => show(shownYear, Number(index))}
            options={getMonthNames(locale).map((label, index) => ({ value: String(index), label }))}
            className="font-semibold"
          />
          <Select
            {...list}
            aria-label={t("datePicker.year")}
            value={String(shownYear)}
            onValueChange={(year) => show(Number(year), shownMonth)}
            options={yearsAround(shownYear).map((year) => ({ value: year, label: year }))}
            className="font-semibold tabular-nums"
          />
        </div>
        <Button
          variant="ghost"
          className="w-7 px-0 text-muted"
          aria-label={t("datePicker.nextMonth")}
          disabled={disabled || +startOf(shownYear, shownMonth) >= +startOf(LAST_YEAR, 11)}
          onClick={() => show(shownYear, shownMonth + 1)}
        >
          <ChevronRight size={16} aria-hidden />
        </Button>
      </div>
      <DayPicker
        mode="single"
        required
        timeZone="UTC"
        lang={locale.code}
        weekStartsOn={locale.weekStartsOn}
        showOutsideDays
        fixedWeeks
        hideNavigation
        month={month}
        onMonthChange={(next) => onMonthChange(toWallClock(next))}
        selected={selected && toWallClock(selected)}
        onSelect={(day) => onSelect(toWallClock(day))}
        today={toWallClock(today)}
        startMonth={startOf(FIRST_YEAR, 0)}
        endMonth={startOf(LAST_YEAR, 11)}
        disabled={disabled || (earliest && { before: toWallClock(earliest) })}
        modifiers={Object.fromEntries(
          Object.entries(rangeModifiers).map(([name, days]) => [name, inWallClock(days)]),
        )}
        modifiersClassNames={RANGE_CLASSES}
        formatters={{
          // The caption is visible to screen readers only, since `DAY_CLASSES` hides it; the two
          // lists above stand in its place on the screen.
          formatCaption: (day) => monthFormat.format(day),
          // The bare number, without any sign that a language adds to the day of a month.
          formatDay: (day) => String(day.getDate()),
          // The short Chinese names all begin with the same character, as in "周一"; the narrow form
          // leaves "一", which is what tells the columns apart.
          formatWeekdayName: (day) =>
            weekdayName(day, locale, locale.code.startsWith("zh") ? "narrow" : "short"),
        }}
        labels={{
          // `today` is DayPicker's flag for this one day and hides the component's prop of the
          // same name, which is a date.
          labelDayButton: (day, { today }) =>
            today ? `${dayFormat.format(day)} (${t("datePicker.today")})` : dayFormat.format(day),
          // Screen readers get the full name, where the column shows a shortened one.
          labelWeekday: (day) => weekdayName(day, locale, "long"),
          labelGrid: (day) => monthFormat.format(day),
        }}
        classNames={DAY_CLASSES}
      />
    </div>
  );
}

/** The first day of a month; months beyond either end of the year belong to the next one. */
function startOf(year: number, month: number): WallClock {
  // `Date.UTC` carries months over: (2024, 12) gives 1 January 2025. The offset of UTC is zero, so
  // `wallClockAt` keeps that midnight.
  return wallClockAt(Date.UTC(year, month), "UTC");
}

/**
 * The choices of the year list, cut off at the limits: 2024 gives 1974 to 2074, which is 101
 * years, and 9990 gives 9940 to 9999, which is 60.
 */
function yearsAround(year: number): string[] {
  const first = Math.max(FIRST_YEAR, year - YEARS_AROUND);
  const last = Math.min(LAST_YEAR, year + YEARS_AROUND);
  // Both ends count, hence the + 1. They are strings because the list compares its values with
  // `String(shownYear)`.
  return Array.from({ length: last - first + 1 }, (_, index) => String(first + index));
}

/**
 * Keeps the shape of the set and converts each date in it, so that highlights fall on the same
 * days as the grid's own dates.
 */
function inWallClock(days: DaySet): DaySet {
  if (Array.isArray(days)) return days.map(toWallClock);
  // A `WallClock` passes this check as well, because TZDate extends Date.
  return days instanceof Date
    ? toWallClock(days)
    : { from: toWallClock(days.from), to: toWallClock(days.to) };
}

/**
 * Any date that falls on the weekday will do; it is read in UTC like the grid's days.
 */
function weekdayName(day: Date, { code }: DatePickerLocale, weekday: "narrow" | "short" | "long"): string {
  return new Intl.DateTimeFormat(code, { weekday, timeZone: "UTC" }).format(day);
}

/**
 * `group` on the cell lets the button inside react to the cell's data attributes; without it,
 * today, the chosen day and days of other months would look like the rest. A chosen day loses the
 * ring of today, as its fill already marks it.
 */
const DAY_CLASSES = {
  month_caption: "sr-only",
  month_grid: "border-collapse",
  weekday: "h-7 w-8 text-xs font-normal text-muted",
  day: "group p-0",
  day_button: cx(
    "flex size-8 items-center justify-center rounded-control tabular-nums transition-colors duration-(--motion-fast)",
    "not-disabled:hover:bg-hover disabled:opacity-50 group-data-outside:text-faint",
    "group-data-today:ring-1 group-data-today:ring-line-strong group-data-today:ring-inset",
    "group-data-selected:bg-primary group-data-selected:text-on-primary group-data-selected:ring-0",
  ),
};

/**
 * The cell gets the pale band and the button in it the full colour, so the band runs on behind the
 * end of a range.
 */
const END = "bg-primary/15 [&>button]:bg-primary [&>button]:text-on-primary";
/**
 * Each end is rounded on its outer side only. In a range of one day both ends meet in one cell,
 * which is then rounded on both sides.
 */
const RANGE_CLASSES = {
  range_start: `${END} rounded-l-control`,
  range_end: `${END} rounded-r-control`,
  range_middle: "bg-primary/15",
};
