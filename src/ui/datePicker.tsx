import { Calendar } from "lucide-react";
import { type KeyboardEvent, type RefObject, useId, useRef, useState } from "react";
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
import {
  Popover,
  PopoverAnchor,
  PopoverContent,
  type PopoverContentProps,
  PopoverTrigger,
} from "./popover.tsx";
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
  readTyped,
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

  const box = useRef<HTMLDivElement>(null);
  const field = {
    text: formatDateStoredValue(value, formatting),
    placeholder: placeholder ?? getDatePlaceholder(formatting),
    disabled,
    error,
    className,
  };

  return (
    <Popover open={isOpen} onOpenChange={changeOpen}>
      {readTyped ? (
        <TypedDate
          {...field}
          box={box}
          text={field.text || (value ?? "")}
          isOpen={isOpen}
          onOpenChange={changeOpen}
          onEnterCalendar={() => dayIn(popoverRef.current)?.focus()}
          onType={(text) => {
            const stored = readTyped(text);
            core.resetFromValue(stored);
            onChange(text.trim() ? (stored ?? text) : null);
          }}
        />
      ) : (
        <DateField {...field} onKeyDown={(event) => isOpen && enterPopover(event, popoverRef.current)} />
      )}
      <PopoverContent
        ref={popoverRef}
        align={popoverAlign}
        aria-label={t("dateStringCellEditor.toggleCalendar")}
        onOpenAutoFocus={(event) => event.preventDefault()}
        onInteractOutside={(event) => {
          if (box.current?.contains(event.target as Node)) event.preventDefault();
        }}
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

interface DateLook {
  text: string;
  placeholder: string;
  disabled: boolean;
  error: boolean;
  className: string | undefined;
}

interface TypedDateProps extends DateLook {
  box: RefObject<HTMLDivElement | null>;
  isOpen: boolean;
  onOpenChange: (open: boolean) => void;
  onEnterCalendar: () => void;
  onType: (text: string) => void;
}

/** A text field with the calendar below it, which a press opens, or the arrow down. */
function TypedDate(props: TypedDateProps) {
  const {
    box,
    text,
    placeholder,
    disabled,
    error,
    className,
    isOpen,
    onOpenChange,
    onEnterCalendar,
    onType,
  } = props;
  const t = useKitTexts();
  /** As long as somebody types, nothing is put into another form. */
  const [typed, setTyped] = useState<string>();
  const [isTouched, setIsTouched] = useState(false);
  return (
    <PopoverAnchor asChild>
      <div ref={box} className={cx("w-full", className)}>
        <Input
          value={typed ?? text}
          placeholder={placeholder}
          disabled={disabled}
          invalid={error || undefined}
          aria-haspopup="dialog"
          autoComplete="off"
          // a keyboard on the screen would cover the calendar
          inputMode={isTouched ? "none" : undefined}
          onPointerDown={({ pointerType }) => setIsTouched(pointerType === "touch")}
          onChange={({ target }) => {
            setTyped(target.value);
            onType(target.value);
          }}
          onBlur={() => setTyped(undefined)}
          onClick={() => isOpen || onOpenChange(true)}
          onKeyDown={(event) => {
            if (event.key === "ArrowDown" && isOpen) onEnterCalendar();
            else if (event.key === "ArrowDown") onOpenChange(true);
            else if (event.key === "Tab" && isOpen) return onOpenChange(false);
            else return;
            event.preventDefault();
          }}
          onEnter={(event) => {
            if (!isOpen) return;
            event.preventDefault();
            onOpenChange(false);
          }}
          trailing={
            <PopoverTrigger>
              <button
                type="button"
                tabIndex={-1}
                disabled={disabled}
                aria-label={t("dateStringCellEditor.toggleCalendar")}
              >
                <Calendar size={14} aria-hidden />
              </button>
            </PopoverTrigger>
          }
          className="truncate"
        />
      </div>
    </PopoverAnchor>
  );
}

interface DateFieldProps extends DateLook {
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

const dayIn = (popover: HTMLElement | null) =>
  popover?.querySelector<HTMLElement>("[role=grid] [tabindex='0']");

/** The focus stays on the field when the calendar opens; these keys lead into it. */
function enterPopover(event: KeyboardEvent<HTMLElement>, popover: HTMLElement | null): void {
  if (!popover) return;
  const target = {
    ArrowDown: dayIn(popover),
    Tab: event.shiftKey ? undefined : tabStopsIn(popover)[0],
  }[event.key];
  if (!target) return;
  event.preventDefault();
  target.focus();
}
