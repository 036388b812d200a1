/*
 * Draws a list of modes and, beside it, just the inputs that the chosen mode needs: a count of
 * days, one day, or two days with a tilde between them. The picker keeps no condition of its own;
 * it draws from `value` and hands a complete new one to `onChange`. Choosing a mode rebuilds the
 * value through valueForMode, while editing an input merges one part into the current value. The
 * only state held here is the text being typed into the day count.
 */
import { useState } from "react";
import {
  DATE_FILTER_INPUT_MODES,
  DATE_FILTER_PRESET_MODES,
  type DateFilterMode,
  type DateFilterValue,
} from "#protocol/tables/dateFilter.ts";
import { cx } from "./className.ts";
import { DayField } from "./date/dayField.tsx";
import { systemTimeZone } from "./dateFormats.ts";
import { Input } from "./input.tsx";
import { useKitTexts } from "./kitTexts.ts";
import { Select } from "./select.tsx";

export type { DateFilterValue };

/**
 * The order of the keys is the order of the groups in the list. Each key also becomes part of a
 * text key, `dateFilter.sections.<key>`, so renaming one needs a matching text.
 */
const SECTIONS = {
  presets: DATE_FILTER_PRESET_MODES,
  days: DATE_FILTER_INPUT_MODES,
  date: ["exactDate"],
  range: ["dateRange"],
} as const satisfies Record<string, readonly DateFilterMode[]>;

/**
 * Used when a count mode is entered without a number. Emptying the field is another case: that
 * reports 1.
 */
const DEFAULT_DAYS = 7;
const MAX_DAYS = 365;

export interface DateFilterPickerProps {
  value?: DateFilterValue;
  onChange: (value: DateFilterValue) => void;
  disabled?: boolean;
  className?: string;
}

/** A condition on a date: a preset such as "this week", a count of days, a day or a range. */
export function DateFilterPicker({ value, onChange, disabled = false, className }: DateFilterPickerProps) {
  const t = useKitTexts();
  // Without a value the picker shows "today" but doesn't report it; the owner hears nothing until
  // somebody changes something.
  const current: DateFilterValue = value ?? { mode: "today", timeZone: systemTimeZone() };
  const { mode } = current;
  const change = (part: Partial<DateFilterValue>) => onChange({ ...current, ...part });

  // `exactDate` is both the single day and the start of a range. Only the end field is given an
  // `earliest` day, which is that start.
  const dateField = (name: "exactDate" | "exactDateEnd", label: string, earliest?: string) => (
    <DayField
      label={label}
      value={current[name]}
      onChange={(day) => change({ [name]: day })}
      earliest={earliest}
      range={mode === "dateRange" ? { from: current.exactDate, to: current.exactDateEnd } : undefined}
      timeZone={current.timeZone || systemTimeZone()}
      disabled={disabled}
    />
  );

  return (
    <div className={cx("flex flex-wrap items-center gap-2", className)}>
      <Select
        aria-label={t("dateFilter.selectMode")}
        placeholder={t("dateFilter.selectMode")}
        value={mode}
        onValueChange={(next) => onChange(valueForMode(next, current))}
        options={useSections()}
        disabled={disabled}
        className="min-w-32"
      />
      {isDayCount(mode) && (
        <>
          <DayCount
            value={current.numberOfDays}
            onChange={(numberOfDays) => change({ numberOfDays })}
            disabled={disabled}
          />
          <span className="text-muted">{t(`dateFilter.${mode}Hint`)}</span>
        </>
      )}
      {mode === "exactDate" && dateField("exactDate", t("dateFilter.exactDateLabel"))}
      {mode === "dateRange" && (
        <>
          {dateField("exactDate", t("dateFilter.startDateLabel"))}
          <span className="text-muted">~</span>
          {dateField("exactDateEnd", t("dateFilter.endDateLabel"), current.exactDate)}
        </>
      )}
    </div>
  );
}

/**
 * Calls a hook itself, so it has to run on every render of the picker, never inside a condition.
 */
function useSections() {
  const t = useKitTexts();
  const sections = Object.entries(SECTIONS) as [keyof typeof SECTIONS, readonly DateFilterMode[]][];
  return sections.map(([name, modes]) => ({
    heading: t(`dateFilter.sections.${name}`),
    options: modes.map((value) => ({ value, label: t(`dateFilter.modes.${value}`) })),
  }));
}

interface DayCountProps {
  value: number | undefined;
  onChange: (days: number) => void;
  disabled: boolean;
}

function DayCount({ value, onChange, disabled }: DayCountProps) {
  const t = useKitTexts();
  // The number as it is being typed. It stays as it is, or emptying the field to type 30 would give 130.
  const [typed, setTyped] = useState<string>();
  const label = t("dateFilter.daysPlaceholder");
  return (
    <Input
      type="number"
      min={1}
      max={MAX_DAYS}
      aria-label={label}
      placeholder={label}
      value={typed ?? value ?? ""}
      onChange={(event) => {
        setTyped(event.target.value);
        // The owner gets a whole number from 1 to 365 whatever is typed: "" and "0" give 1, "-5"
        // gives 1, "2.9" gives 2 and "400" gives 365.
        onChange(Math.min(Math.max(Number.parseInt(event.target.value, 10) || 1, 1), MAX_DAYS));
      }}
      onBlur={() => setTyped(undefined)}
      disabled={disabled}
      boxClassName="w-24"
    />
  );
}

/** The new mode takes over what it has a use for, and nothing else. */
function valueForMode(mode: DateFilterMode, current: DateFilterValue): DateFilterValue {
  // `||` and not `??`, so that an empty zone is replaced too.
  const timeZone = current.timeZone || systemTimeZone();
  const exactDate = current.exactDate ?? "";
  // From one count mode to another, 30 stays 30. By way of a preset the number is dropped, and the
  // next count mode starts at 7.
  if (isDayCount(mode)) return { mode, timeZone, numberOfDays: current.numberOfDays ?? DEFAULT_DAYS };
  if (mode === "exactDate") return { mode, timeZone, exactDate };
  // A single day becomes the start of the range. On the way back the start is kept and the end is
  // dropped.
  if (mode === "dateRange") return { mode, timeZone, exactDate, exactDateEnd: current.exactDateEnd ?? "" };
  return { mode, timeZone };
}

/**
 * The list is widened to strings because `includes` on the narrow tuple would refuse a mode that
 * isn't in it.
 */
function isDayCount(mode: DateFilterMode): mode is (typeof DATE_FILTER_INPUT_MODES)[number] {
  return (DATE_FILTER_INPUT_MODES as readonly string[]).includes(mode);
}
