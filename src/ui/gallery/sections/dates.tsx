/*
 * Shows the date and time controls together with the functions that write times as text. Controls
 * in one example mostly share a state, so a change in one is seen in its neighbours, including the
 * disabled ones. The locale is asked for while drawing, and the examples follow another language
 * because the gallery mounts them again.
 */
import { useState } from "react";
import { DateFilterPicker, type DateFilterValue } from "../../dateFilterPicker.tsx";
import { CalendarMonth, DatePicker } from "../../datePicker.tsx";
import { getDatePickerLocale, getTodayInTimeZone, toWallClock } from "../../dateFormats.ts";
import { Field } from "../../input.tsx";
import { getSmartsheetUiLocale } from "../../kitTexts.ts";
import { formatDay, formatMoment, formatSmartTime } from "../../times.ts";
import { TimeSelect } from "../../timeSelect.tsx";
import { Example } from "../example.tsx";

export const title = "Dates and times";

/**
 * A day without a time, against MOMENT below, which has seconds, a 12-hour clock and another time
 * zone.
 */
const DAY = { formatting: { date: "D/M/YYYY", time: "None", timeZone: "Europe/Berlin" } };
const MOMENT = { formatting: { date: "YYYY-MM-DD", time: "hh:mm:ss A", timeZone: "Asia/Tokyo" } };

/**
 * Now and 86,400,000 ms (24 × 60 × 60 × 1000) earlier, which is one day. Taken once when the
 * module loads: the values are React keys too, and would change with every drawing if they were
 * read inside the component.
 */
const TIMES = [Date.now(), Date.now() - 86_400_000];

export default function Dates() {
  // Shared by three pickers: the plain, the disabled and the wrong one. A day chosen in the first
  // shows up in the others.
  const [day, setDay] = useState<string | null>("2024-03-15");
  // Starts as null, which is the picker's state without a value.
  const [moment, setMoment] = useState<string | null>(null);
  const [time, setTime] = useState("09:05:10");
  // Both calendars turn their pages together through this month. The marked days are computed from
  // it, so they move along: the range starts on the 8th, has the 9th to the 16th as its middle and
  // ends on the 17th, while the second calendar selects the 20th.
  const [month, setMonth] = useState(getTodayInTimeZone("UTC"));
  // Undefined until a filter is chosen. The two lower pickers have fixed values but the same
  // setter, so a choice made there appears in the first picker and not in their own.
  const [filter, setFilter] = useState<DateFilterValue>();
  return (
    <>
      <Example name="Date picker">
        <Field label="Fälligkeitsdatum" className="w-44">
          <DatePicker value={day} onChange={setDay} options={DAY} />
        </Field>
        <Field label="开始时间" hint="Asia/Tokyo" className="w-56">
          <DatePicker value={moment} onChange={setMoment} options={MOMENT} />
        </Field>
        <Field label="Disabled" className="w-40">
          <DatePicker value={day} onChange={setDay} options={DAY} disabled />
        </Field>
        <Field label="Wrong" error="Choose a later day" className="w-40">
          <DatePicker value={day} onChange={setDay} options={DAY} error />
        </Field>
      </Example>
      <Example name="Month">
        <CalendarMonth
          month={month}
          onMonthChange={setMonth}
          onSelect={() => {}}
          locale={getDatePickerLocale(getSmartsheetUiLocale())}
          rangeModifiers={{
            range_start: new Date(month.getFullYear(), month.getMonth(), 8),
            range_middle: {
              from: new Date(month.getFullYear(), month.getMonth(), 9),
              to: new Date(month.getFullYear(), month.getMonth(), 16),
            },
            range_end: new Date(month.getFullYear(), month.getMonth(), 17),
          }}
        />
        <CalendarMonth
          month={month}
          onMonthChange={setMonth}
          selected={toWallClock(new Date(month.getFullYear(), month.getMonth(), 20))}
          onSelect={() => {}}
          locale={getDatePickerLocale("zh-CN")}
          disabled
        />
      </Example>
      <Example name="Time">
        <TimeSelect value={time} onChange={setTime} showSeconds />
        <TimeSelect value={time} onChange={setTime} disabled />
      </Example>
      <Example name="Date filter">
        <DateFilterPicker value={filter} onChange={setFilter} />
        <DateFilterPicker
          value={{ mode: "pastDays", timeZone: "UTC", numberOfDays: 30 }}
          onChange={setFilter}
        />
        <DateFilterPicker
          value={{ mode: "dateRange", timeZone: "UTC", exactDate: "2024-03-01" }}
          onChange={setFilter}
        />
      </Example>
      <Example name="Times as text">
        {TIMES.map((timestamp) => (
          <span key={timestamp}>{formatSmartTime(timestamp, getSmartsheetUiLocale())}</span>
        ))}
        {[formatDay, formatMoment].map((format) => (
          <span key={format.name}>{format("2027-01-02T15:04:00Z", getSmartsheetUiLocale())}</span>
        ))}
      </Example>
    </>
  );
}
