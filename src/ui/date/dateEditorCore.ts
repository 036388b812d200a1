import { useState } from "react";
import {
  applyTimeToDate,
  formatTimeFromDate,
  getDatePickerLocale,
  getTodayInTimeZone,
  hasSecondsInTimeFormat,
  isDateOnlyValue,
  normalizeDateFieldFormatting,
  parseDateStoredValue,
  type StoredDateFormatting,
  toDateStoredValue,
  type WallClock,
} from "../dateFormats.ts";
import { getSmartsheetUiLocale } from "../kitTexts.ts";

export interface DateEditorCoreOptions {
  /** The stored value. */
  value?: string | null;
  formatting?: StoredDateFormatting;
  disableTimePicker?: boolean;
  /** Receives the new stored value, or null when the field is emptied. */
  onChange: (value: string | null) => void;
  /** Called after a change that ends the editing. */
  onComplete?: () => void;
  /** Hears of each date and time that is chosen and not confirmed yet, as it would be stored. */
  onDraft?: (value: string) => void;
}

/** What a date editor edits: a draft that is only written back when the person commits it. */
export function useDateEditorCore({
  value,
  formatting: given,
  disableTimePicker = false,
  onChange,
  onComplete,
  onDraft,
}: DateEditorCoreOptions) {
  const formatting = normalizeDateFieldFormatting(given, disableTimePicker);
  const hasTimePicker = formatting.time !== "None";
  const showsSeconds = hasSecondsInTimeFormat(formatting.time);
  const [locale] = useState(() => getDatePickerLocale(getSmartsheetUiLocale()));
  const [{ draftDate, displayMonth, timeValue }, setState] = useState(() => stateOf(value));

  function stateOf(stored: unknown) {
    const date = parseDateStoredValue(stored, formatting);
    return { draftDate: date, ...shownFor(date ?? getTodayInTimeZone(formatting.timeZone)) };
  }

  function shownFor(date: WallClock) {
    return { displayMonth: date, timeValue: formatTimeFromDate(date, showsSeconds) };
  }

  const commit = (date: WallClock | undefined) => {
    onChange(date ? storedFormOf(date) : null);
    onComplete?.();
  };

  /** Left as it was, a time keeps its moment: in the hour that comes twice, the clock alone cannot tell which. */
  const storedFormOf = (date: WallClock): string => {
    const isUnchanged = hasTimePicker && +date === +(parseDateStoredValue(value, formatting) ?? NaN);
    return isUnchanged && value && !isDateOnlyValue(value) ? value : toDateStoredValue(date, formatting);
  };

  const setDraft = (date: WallClock, shown: Partial<ReturnType<typeof stateOf>>) => {
    setState((state) => ({ ...state, ...shown, draftDate: date }));
    if (hasTimePicker) onDraft?.(storedFormOf(date));
  };

  const withTime = (date: WallClock, time: string) => (hasTimePicker ? applyTimeToDate(date, time) : date);

  return {
    draftDate,
    displayMonth,
    timeValue,
    formatting,
    hasTimePicker,
    locale,
    setDisplayMonth: (month: WallClock) => setState((state) => ({ ...state, displayMonth: month })),
    handleDaySelect: (day: WallClock | undefined) => {
      if (!day) return;
      const date = withTime(day, timeValue);
      setDraft(date, { displayMonth: day });
      if (!hasTimePicker) commit(date);
    },
    handleTimeChange: (time: string) => {
      if (draftDate) setDraft(applyTimeToDate(draftDate, time), { timeValue: time });
      else setState((state) => ({ ...state, timeValue: time }));
    },
    handleConfirm: () => {
      if (draftDate) commit(withTime(draftDate, timeValue));
    },
    handleToday: () => {
      const now = getTodayInTimeZone(formatting.timeZone);
      setState({ draftDate: now, ...shownFor(now) });
      commit(now);
    },
    handleClear: () => {
      setState((state) => ({ ...state, draftDate: undefined }));
      commit(undefined);
    },
    resetFromValue: (stored: unknown) => setState(stateOf(stored)),
  };
}
