import { cellText } from "./cellText.ts";
import { clockAt, isDay, ownTimeZone } from "./dates.ts";
import { classOfField, type FieldType, isSystemField } from "./fieldTypes.ts";
import type { CellValue, FieldOptions, TableField } from "./model.ts";

/** Cells as people read them. What programs read instead is `cellText`. */

export const DATE_FORMATS = ["YYYY/MM/DD", "YYYY-MM-DD", "M/D/YYYY", "D/M/YYYY"] as const;
export const TIME_FORMATS = ["HH:mm", "HH:mm:ss", "hh:mm A", "hh:mm:ss A", "None"] as const;

/** Those that people choose from, and what the readers of some languages see where nobody has chosen. */
type DateFormat = (typeof DATE_FORMATS)[number] | "DD/MM/YYYY" | "DD.MM.YYYY";
/** "None" for a day without a time. */
export type TimeFormat = (typeof TIME_FORMATS)[number];

export interface DateFieldFormatting {
  date: DateFormat;
  time: TimeFormat;
  /** The zone whose wall clock is shown. */
  timeZone: string;
}

/** How dates are written, as a field's settings hold it: any part may be missing or unknown. */
export type StoredDateFormatting = { date?: string; time?: string; timeZone?: string } | null;

const OWN_DATE_FORMATS: Partial<Record<string, DateFormat>> = {
  de: "DD.MM.YYYY",
  fr: "DD/MM/YYYY",
  es: "DD/MM/YYYY",
};
const defaultDateFormat = (language: string): DateFormat =>
  OWN_DATE_FORMATS[language.slice(0, 2)] ?? "YYYY/MM/DD";
/** A date field asks for a time only where its settings say so. */
const DEFAULT_TIME_FORMAT: TimeFormat = "None";

export function completeFormatting(
  formatting: StoredDateFormatting | undefined,
  language: string,
  isDateOnly = false,
): DateFieldFormatting {
  const { date, time, timeZone } = formatting ?? {};
  return {
    date: DATE_FORMATS.find((format) => format === date) ?? defaultDateFormat(language),
    time: isDateOnly ? "None" : (TIME_FORMATS.find((format) => format === time) ?? DEFAULT_TIME_FORMAT),
    timeZone: typeof timeZone === "string" && timeZone.trim() ? timeZone : ownTimeZone(),
  };
}

/** What the table notes itself always has a time, by the clock that its reader is used to. */
export const formattingOf = (
  { field_type, options }: Pick<TableField, "field_type" | "options">,
  language: string,
) =>
  completeFormatting(
    options.formatting ??
      (isSystemField(field_type) ? { time: language.startsWith("en") ? "hh:mm A" : "HH:mm" } : null),
    language,
  );

export const formatOf = ({ date, time }: DateFieldFormatting): string =>
  time === "None" ? date : `${date} ${time}`;

/** `clock` is what the clocks show, such as "2027-01-31T09:30:00"; a day has no time. */
export function writeClock(format: string, clock: string): string {
  const [year = "", month = "", day = "", hour = "00", minute = "00", second = "00"] = clock.split(/[-T:]/);
  const parts: Record<string, string | number> = {
    YYYY: year,
    MM: month,
    DD: day,
    M: Number(month),
    D: Number(day),
    HH: hour,
    hh: String(Number(hour) % 12 || 12).padStart(2, "0"),
    mm: minute,
    ss: second,
    A: Number(hour) < 12 ? "AM" : "PM",
  };
  return format.replace(/YYYY|MM|DD|M|D|HH|hh|mm|ss|A/g, (token) => String(parts[token]));
}

const formats = new Map<string, Intl.NumberFormat>();

export function formatNumberFieldValue(
  value: number,
  type: FieldType,
  language: string,
  { grouping = true, decimals, currency }: Pick<FieldOptions, "grouping" | "decimals" | "currency"> = {},
): string {
  const key = `${type} ${language} ${grouping} ${decimals} ${currency}`;
  let format = formats.get(key);
  if (!format) {
    const isPlain = type === "number" || type === "rating";
    format = new Intl.NumberFormat(language, {
      maximumFractionDigits: isPlain ? 15 : 2,
      useGrouping: grouping,
      ...(type === "percent" && { style: "percent" }),
      ...(type === "number" && decimals && { minimumFractionDigits: Math.min(decimals, 15) }),
      ...(type === "currency" && { minimumFractionDigits: hasCents(currency, language) ? 2 : 0 }),
      ...(type === "currency" && currency && !isUnit(currency) && moneyStyle(currency)),
    });
    // making one takes a hundred times as long as using it
    formats.set(key, format);
  }
  const text = format.format(value);
  if (type === "currency" && isUnit(currency)) return text + currency;
  return type === "currency" && currency ? text.replace("€", () => currency) : text;
}

/** Won and yen have no smaller coins. */
export const hasCents = (currency = "", language: string): boolean =>
  !/^(?:[₩원円₫]|KRW|JPY|VND)$/.test(currency) && !(currency === "¥" && language.startsWith("ja"));

/** A word that stands behind its amount: "12,000원". */
const isUnit = (currency = ""): boolean => /^[元円원]$/.test(currency);

/** Signs that no code tells, such as "kr", take the place of another one. */
const moneyStyle = (currency: string): Intl.NumberFormatOptions => ({
  style: "currency",
  ...(/^[A-Z]{3}$/.test(currency)
    ? { currency, currencyDisplay: "code" }
    : { currency: "EUR", currencyDisplay: "narrowSymbol" }),
});

/** A cell as text; of people their ids. */
export function shownText(
  field: Pick<TableField, "field_type" | "options">,
  value: CellValue | undefined,
  language: string,
): string {
  if (typeof value === "number")
    return formatNumberFieldValue(value, field.field_type, language, field.options);
  if (typeof value !== "string" || classOfField(field.field_type) !== "date") return cellText(field, value);
  const instant = isDay(value) ? undefined : Date.parse(value);
  if (Number.isNaN(instant)) return value;
  const formatting = formattingOf(field, language);
  return writeClock(
    formatOf(formatting),
    instant === undefined ? value : clockAt(instant, formatting.timeZone.trim()),
  );
}
