/*
 * Shows a day on a button, which opens a popover with a text box and a calendar. Typing is a
 * preview: the calendar turns to the typed day and marks it, but the caller hears of it only on
 * Enter or on an interaction outside, and only if it can be read and isn't before `earliest`. A
 * day chosen in the calendar is sent at once. The value itself stays with the caller; the state
 * here is whether the popover is open, the month it shows and the typed text.
 */
import { labelled } from "#src/services/phrases.ts";
import { Calendar } from "lucide-react";
import { useState } from "react";
import { Button } from "../button.tsx";
import { cx } from "../className.ts";
import {
  getDatePickerLocale,
  getDatePlaceholder,
  getTodayInTimeZone,
  normalizeDateFieldFormatting,
  parseDateStoredValue,
  toDateStoredValue,
} from "../dateFormats.ts";
import { parseDateInput } from "../dateInput.ts";
import { Input } from "../input.tsx";
import { getSmartsheetUiLocale } from "../kitTexts.ts";
import { Popover, PopoverContent, PopoverTrigger } from "../popover.tsx";
import { formatDay } from "../times.ts";
import { CalendarMonth } from "./calendarMonth.tsx";

export interface DayFieldProps {
  label: string;
  /** The day as "YYYY-MM-DD", or nothing yet. */
  value: string | undefined;
  onChange: (day: string) => void;
  /** The first of the days to choose from. */
  earliest?: string | undefined;
  /** The days of a range are shown as one. */
  range?: { from: string | undefined; to: string | undefined };
  /**
   * Decides only which day is today; the value and the range have no zone.
   */
  timeZone: string;
  disabled: boolean;
}

/** A day, written as the person's language does; typed or chosen from a calendar. */
export function DayField({ label, value, onChange, earliest, range, timeZone, disabled }: DayFieldProps) {
  const [isOpen, setIsOpen] = useState(false);
  const day = dayOf(value);
  const [from, to] = [dayOf(range?.from), dayOf(range?.to)];
  // This runs for the first render only; later openings go through `changeOpen`, which turns to
  // the chosen day again.
  const [month, setMonth] = useState(() => day ?? dayOf(earliest) ?? getTodayInTimeZone(timeZone));
  const locale = getDatePickerLocale(getSmartsheetUiLocale());
  // A value that `dayOf` can't read counts as none, and the button then shows its label.
  const text = value && day ? formatDay(`${value}T12:00`, locale.code) : "";
  const [typed, setTyped] = useState("");
  const typedDay = parseDateInput(typed, days());
  // Days written as "YYYY-MM-DD" sort as text in the order of time: "2024-03-09" comes before
  // "2024-03-10".
  const isPossible = typedDay !== undefined && (!earliest || typedDay >= earliest);
  const changeOpen = (open: boolean) => {
    // The person may have paged away last time, or the value may have changed since.
    if (open && day) setMonth(day);
    // Leftover text would otherwise still count as the typed day, hide the chosen one in the
    // calendar and be sent on the next press outside.
    setTyped("");
    setIsOpen(open);
  };
  // Ends the editing for both Enter and a press on a day. The typed text is left alone here, as
  // `changeOpen` clears it at the next opening.
  const choose = (next: string) => {
    onChange(next);
    setIsOpen(false);
  };
  return (
    <Popover open={isOpen} onOpenChange={changeOpen}>
      <PopoverTrigger>
        <Button
          disabled={disabled}
          aria-label={text ? labelled(label, text) : label}
          className={cx("min-w-36 justify-between px-2", !text && "text-faint")}
        >
          {text || label}
          <Calendar size={14} aria-hidden className="text-muted" />
        </Button>
      </PopoverTrigger>
      <PopoverContent
        aria-label={label}
        className="flex w-fit flex-col gap-2 p-2"
        onInteractOutside={() => isPossible && onChange(typedDay)}
      >
        <Input
          aria-label={label}
          placeholder={getDatePlaceholder(days())}
          value={typed}
          onChange={({ target }) => {
            setTyped(target.value);
            // Reads the event's text, since `typed` still holds the previous one until the next
            // render. The month follows even a day before `earliest`, which then can't be
            // confirmed.
            const shown = dayOf(parseDateInput(target.value, days()));
            if (shown) setMonth(shown);
          }}
          onEnter={() => isPossible && choose(typedDay)}
        />
        <CalendarMonth
          month={month}
          onMonthChange={setMonth}
          selected={isPossible ? dayOf(typedDay) : day}
          onSelect={(next) => choose(toDateStoredValue(next, days()))}
          locale={locale}
          earliest={dayOf(earliest)}
          rangeModifiers={from && to ? { range_start: from, range_middle: { from, to }, range_end: to } : {}}
          today={getTodayInTimeZone(timeZone)}
        />
      </PopoverContent>
    </Popover>
  );
}

/** A day without a time belongs to no zone. */
const days = () => normalizeDateFieldFormatting(null, true);

/**
 * Undefined and empty text both mean that there is no day.
 */
const dayOf = (text: string | undefined) => (text ? parseDateStoredValue(text, days()) : undefined);
