import { Calendar } from "lucide-react";
import { type KeyboardEvent, useId, useRef, useState } from "react";
import { Button } from "./button.tsx";
import { cx } from "./className.ts";
import { CalendarMonth } from "./date/calendarMonth.tsx";
import { useDateEditorCore } from "./date/dateEditorCore.ts";
import {
  formatDateStoredValue,
  getDatePlaceholder,
  getTodayInTimeZone,
  hasSecondsInTimeFormat,
  type StoredDateFormatting,
} from "./dateFormats.ts";
import { useFieldControl, useFieldLabelId } from "./field.tsx";
import { tabStopsIn } from "./focus.ts";
import { Input } from "./input.tsx";
import { useKitTexts } from "./kitTexts.ts";
import { Popover, PopoverContent, type PopoverContentProps, PopoverTrigger } from "./popover.tsx";
import { TimeSelect } from "./timeSelect.tsx";

export { CalendarMonth } from "./date/calendarMonth.tsx";
export { useDateEditorCore } from "./date/dateEditorCore.ts";

export interface DatePickerProps {
  /** The stored value: a day, or a moment in ISO 8601. */
  value?: string | null;
  onChange: (value: string | null) => void;
  /** The date field's settings. */
  options?: { formatting?: StoredDateFormatting } | null;
  className?: string;
  disabled?: boolean;
  error?: boolean;
  disableTimePicker?: boolean;
  placeholder?: string;
  popoverAlign?: PopoverContentProps["align"];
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
}: DatePickerProps) {
  const t = useKitTexts();
  const [isOpen, setIsOpen] = useState(false);
  const popoverRef = useRef<HTMLDivElement>(null);
  const core = useDateEditorCore({
    value,
    formatting: options?.formatting,
    disableTimePicker,
    onChange,
    onComplete: () => setIsOpen(false),
  });
  const { formatting } = core;

  const changeOpen = (open: boolean) => {
    // a draft that was left behind is not shown again
    if (open) core.resetFromValue(value);
    setIsOpen(open);
  };

  return (
    <Popover open={isOpen} onOpenChange={changeOpen}>
      <DateField
        text={formatDateStoredValue(value, formatting)}
        placeholder={placeholder ?? getDatePlaceholder(formatting)}
        disabled={disabled}
        error={error}
        className={className}
        onKeyDown={(event) => isOpen && enterPopover(event, popoverRef.current)}
      />
      <PopoverContent
        ref={popoverRef}
        align={popoverAlign}
        aria-label={t("dateStringCellEditor.toggleCalendar")}
        onOpenAutoFocus={(event) => event.preventDefault()}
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
  /** Where its own lists open. */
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

interface DateFieldProps {
  text: string;
  placeholder: string;
  disabled: boolean;
  error: boolean;
  className: string | undefined;
  onKeyDown: (event: KeyboardEvent<HTMLElement>) => void;
}

/** The text cannot be typed into: a button lies over it, which is what the keyboard and screen readers use. */
function DateField({ text, placeholder, disabled, error, className, onKeyDown }: DateFieldProps) {
  const t = useKitTexts();
  const ownId = useId();
  const labelId = useFieldLabelId();
  const { id = ownId, "aria-describedby": note } = useFieldControl({}, error);
  const textId = `${id}-text`;
  return (
    <div className={cx("relative w-full", className)}>
      <Input
        id={textId}
        aria-label={placeholder}
        aria-labelledby={labelId}
        value={text}
        placeholder={placeholder}
        readOnly
        tabIndex={-1}
        disabled={disabled}
        invalid={error || undefined}
        trailing={<Calendar size={14} aria-hidden />}
        className="truncate"
      />
      <PopoverTrigger>
        <button
          type="button"
          id={id}
          aria-label={t("dateStringCellEditor.toggleCalendar")}
          aria-labelledby={labelId && `${labelId} ${id}`}
          aria-describedby={note ? `${textId} ${note}` : textId}
          disabled={disabled}
          onKeyDown={onKeyDown}
          className="absolute inset-0 rounded-control"
        />
      </PopoverTrigger>
    </div>
  );
}

/** The focus stays on the field when the calendar opens; these keys lead into it. */
function enterPopover(event: KeyboardEvent<HTMLElement>, popover: HTMLElement | null): void {
  if (!popover) return;
  const target = {
    ArrowDown: popover.querySelector<HTMLElement>("[role=grid] [tabindex='0']"),
    Tab: event.shiftKey ? undefined : tabStopsIn(popover)[0],
  }[event.key];
  if (!target) return;
  event.preventDefault();
  target.focus();
}
