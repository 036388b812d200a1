import { useRef, useState } from "react";
import { Button } from "./button.tsx";
import { CalendarMonth } from "./date/calendarMonth.tsx";
import { useDateEditorCore } from "./date/dateEditorCore.ts";
import { ChosenDate, TypedDate } from "./date/dateFields.tsx";
import {
  dayInFigures,
  formatDateStoredValue,
  getDatePlaceholder,
  getTodayInTimeZone,
  hasSecondsInTimeFormat,
  isDateOnlyValue,
  type StoredDateFormatting,
} from "./dateFormats.ts";
import { useKitTexts } from "./kitTexts.ts";
import { Popover, PopoverContent, type PopoverContentProps } from "./popover.tsx";
import { TimeSelect } from "./timeSelect.tsx";

export { CalendarMonth } from "./date/calendarMonth.tsx";
export { useDateEditorCore } from "./date/dateEditorCore.ts";

export interface DatePickerProps {
  /** The stored value: a day, or a moment in ISO 8601. */
  value?: string | null;
  onChange: (value: string | null) => void;
  /** A table's date field says how its dates look; anywhere else a day is written as the person's language does. */
  options?: { formatting?: StoredDateFormatting } | null;
  className?: string;
  disabled?: boolean;
  error?: boolean;
  disableTimePicker?: boolean;
  placeholder?: string;
  popoverAlign?: PopoverContentProps["align"];
  /**
   * Whether the date and time count that stand in the calendar when somebody in a form goes on to another field, or
   * saves. Only Escape drops them then; without this all but the calendar's own buttons does.
   */
  takesDraft?: boolean;
  /**
   * Lets people type the date, too: what that is stored as, or nothing where it is no date. `onChange` then gets the text
   * as it stands there.
   */
  readTyped?: (text: string) => string | undefined;
}

/** A date, or date and time, shown as the field's settings say and chosen from a calendar. */
export function DatePicker({
  value,
  onChange,
  options,
  className,
  disabled = false,
  error = false,
  disableTimePicker = false,
  placeholder,
  popoverAlign = "start",
  takesDraft = false,
  readTyped,
}: DatePickerProps) {
  const t = useKitTexts();
  const [isOpen, setIsOpen] = useState(false);
  const popover = useRef<HTMLDivElement>(null);
  const box = useRef<HTMLDivElement>(null);
  const draft = useRef<string>(undefined);
  const core = useDateEditorCore({
    value,
    formatting: options?.formatting,
    disableTimePicker,
    onChange,
    onComplete: () => {
      draft.current = undefined;
      setIsOpen(false);
    },
    onDraft: (next) => (draft.current = next),
  });
  const { formatting, locale } = core;
  const isPlainDay = !options && isDateOnlyValue(value);

  const changeOpen = (open: boolean) => {
    // a draft that was left behind is not shown again
    if (open) core.resetFromValue(value);
    else if (takesDraft && draft.current !== undefined) onChange(draft.current);
    draft.current = undefined;
    setIsOpen(open);
  };

  const field = {
    text: isPlainDay ? dayInFigures(locale, value) : formatDateStoredValue(value, formatting),
    placeholder: placeholder ?? (options ? getDatePlaceholder(formatting) : dayInFigures(locale)),
    disabled,
    error,
    className,
    isOpen,
  };

  return (
    <Popover open={isOpen} onOpenChange={changeOpen}>
      {readTyped ? (
        <TypedDate
          {...field}
          popover={popover}
          box={box}
          text={field.text || (value ?? "")}
          onOpenChange={changeOpen}
          onType={(text) => {
            const stored = readTyped(text);
            core.resetFromValue(stored);
            draft.current = undefined;
            onChange(text.trim() ? (stored ?? text) : null);
          }}
        />
      ) : (
        <ChosenDate {...field} popover={popover} />
      )}
      <PopoverContent
        ref={popover}
        align={popoverAlign}
        aria-label={t("dateStringCellEditor.toggleCalendar")}
        onOpenAutoFocus={(event) => event.preventDefault()}
        onInteractOutside={(event) => {
          if (box.current?.contains(event.target as Node)) event.preventDefault();
        }}
        onEscapeKeyDown={() => (draft.current = undefined)}
        className="w-fit p-2"
      >
        <DatePanel core={core} value={value} />
      </PopoverContent>
    </Popover>
  );
}

export interface DatePanelProps {
  core: ReturnType<typeof useDateEditorCore>;
  /** The stored value. */
  value?: string | null;
  /** The element in which the panel's own lists open. */
  portalContainer?: HTMLElement | null;
}

/** Calendar, time and buttons, wherever a date is chosen. */
export function DatePanel({ core, value, portalContainer }: DatePanelProps) {
  const t = useKitTexts();
  const { draftDate, formatting, hasTimePicker } = core;
  return (
    <>
      <CalendarMonth
        month={core.displayMonth}
        onMonthChange={core.setDisplayMonth}
        selected={draftDate}
        onSelect={core.handleDaySelect}
        locale={core.locale}
        portalContainer={portalContainer}
        today={getTodayInTimeZone(formatting.timeZone)}
      />
      <div className="mt-2 flex flex-col gap-2 border-t border-line pt-2">
        {hasTimePicker && (
          <TimeSelect
            value={core.timeValue}
            onChange={core.handleTimeChange}
            showSeconds={hasSecondsInTimeFormat(formatting.time)}
            hour12={formatting.time.endsWith("A")}
            disabled={!draftDate}
            portalContainer={portalContainer}
            className="justify-center"
          />
        )}
        <div className="flex items-center gap-1">
          <Button size="small" variant="ghost" disabled={!draftDate && !value} onClick={core.handleClear}>
            {t("datePicker.clear")}
          </Button>
          <span className="flex-1" />
          <Button size="small" variant={hasTimePicker ? "ghost" : "secondary"} onClick={core.handleToday}>
            {t(hasTimePicker ? "datePicker.now" : "datePicker.today")}
          </Button>
          {hasTimePicker && (
            <Button size="small" variant="primary" disabled={!draftDate} onClick={core.handleConfirm}>
              {t("common.confirm")}
            </Button>
          )}
        </div>
      </div>
    </>
  );
}
