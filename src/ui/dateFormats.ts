import {
  completeFormatting,
  type DateFieldFormatting,
  formatOf,
  type StoredDateFormatting,
  type TimeFormat,
  writeClock,
} from "#protocol/tables/shownText.ts";
import { instantOf, toWallClock, type WallClock, wallClockAt } from "./date/wallClock.ts";
import { getSmartsheetUiLocale } from "./kitTexts.ts";

/** How a date field shows its values, and how it stores them: as a day "2024-03-05", or as a moment in ISO 8601. */

export {
  DATE_FORMATS,
  type DateFieldFormatting,
  type StoredDateFormatting,
  TIME_FORMATS,
  type TimeFormat,
} from "#protocol/tables/shownText.ts";
export { instantOf, systemTimeZone, toWallClock, type WallClock, wallClockAt } from "./date/wallClock.ts";

/** A field's settings with all their parts; dates whose form nobody has chosen are written as the window's language does. */
export const normalizeDateFieldFormatting = (formatting?: StoredDateFormatting, isDateOnly?: boolean) =>
  completeFormatting(formatting, getSmartsheetUiLocale(), isDateOnly);

export function hasSecondsInTimeFormat(time: TimeFormat): boolean {
  return time.includes("ss");
}

export function isDateOnlyValue(value: unknown): boolean {
  return typeof value === "string" && DAY.test(value.trim());
}

/** The stored value as the field's wall clock shows it; nothing for what is no date. */
export function parseDateStoredValue(
  value: unknown,
  { timeZone }: DateFieldFormatting,
): WallClock | undefined {
  if (value instanceof Date || typeof value === "number") return existing(wallClockAt(value, timeZone));
  if (typeof value !== "string") return undefined;
  const text = value.trim();
  if (isDateOnlyValue(text)) return existingDay(text);
  // A text that names no zone means the field's own, whatever the zone of this machine.
  if (!NAMES_ZONE.test(text))
    return existing(wallClockAt(Date.parse(`${text}${text.includes("T") ? "Z" : " UTC"}`), "UTC"));
  return existing(wallClockAt(Date.parse(text), timeZone));
}

/** What the field stores for a wall-clock time. */
export function toDateStoredValue(date: Date, { time, timeZone }: DateFieldFormatting): string {
  return time === "None" ? fill("YYYY-MM-DD", date) : instantOf(date, timeZone).toISOString();
}

/** What the field shows for a stored value; an empty text for what is no date. */
export function formatDateStoredValue(value: unknown, formatting: DateFieldFormatting): string {
  const date = parseDateStoredValue(value, formatting);
  return date ? fill(formatOf(formatting), date) : "";
}

/** What to type into the field: its format. */
export function getDatePlaceholder(formatting: DateFieldFormatting): string {
  return nameOfDateFormat(formatOf(formatting));
}

/** "JJ/MM/AAAA" for those who read French. */
export function nameOfDateFormat(format: string): string {
  const letters = LETTERS[getSmartsheetUiLocale().slice(0, 2)] ?? "YMD";
  return format.replace(/[YMD]/g, (letter) => letters["YMD".indexOf(letter)]!);
}

/** The wall clock of this zone now. */
export function getTodayInTimeZone(timeZone: string): WallClock {
  return wallClockAt(Date.now(), timeZone);
}

/** The time of a date as "HH:mm", or "HH:mm:ss". */
export function formatTimeFromDate(date: Date, withSeconds = false): string {
  return fill(withSeconds ? "HH:mm:ss" : "HH:mm", date);
}

/** The same day at another time: "HH:mm" or "HH:mm:ss". */
export function applyTimeToDate(date: Date, time: string): WallClock {
  const changed = new Date(toWallClock(date));
  const { hour, minute, second } = parseTime(time);
  changed.setUTCHours(hour, minute, second, 0);
  return wallClockAt(changed, "UTC");
}

/** Reads a time. Parts that are missing or make no sense count as 0. */
export function parseTime(time: string): { hour: number; minute: number; second: number } {
  const [hour, minute, second] = time.split(":").map(Number);
  return { hour: within(hour, 23), minute: within(minute, 59), second: within(second, 59) };
}

export interface DatePickerLocale {
  code: string;
  /** The first day of the week; 0 for Sunday. */
  weekStartsOn: 0 | 1 | 2 | 3 | 4 | 5 | 6;
}

export function getDatePickerLocale(language: string): DatePickerLocale {
  const locale = new Intl.Locale(language) as Intl.Locale & { getWeekInfo?: () => { firstDay: number } };
  const firstDay = locale.getWeekInfo?.().firstDay ?? 1;
  return { code: language, weekStartsOn: (firstDay % 7) as DatePickerLocale["weekStartsOn"] };
}

/** The first letters of year, month and day where they aren't the English ones. */
const LETTERS: Partial<Record<string, string>> = { de: "JMT", fr: "AMJ", es: "AMD" };

/** A day as the language writes it in figures, "02.01.2027"; without one, in which order they stand: "TT.MM.JJJJ". */
export function dayInFigures({ code }: DatePickerLocale, day?: string | null): string {
  const [year = "", month = "", date = ""] = LETTERS[code.slice(0, 2)] ?? "YMD";
  const letters: Partial<Record<string, string>> = { year, month, day: date };
  return new Intl.DateTimeFormat(code, { year: "numeric", month: "2-digit", day: "2-digit", timeZone: "UTC" })
    .formatToParts(Date.parse(day ?? "2000-12-31"))
    .map(({ type, value }) => (day ? value : (letters[type]?.repeat(value.length) ?? value)))
    .join("");
}

export function getMonthNames({ code }: DatePickerLocale): string[] {
  const format = new Intl.DateTimeFormat(code, { month: "long", timeZone: "UTC" });
  return Array.from({ length: 12 }, (_, month) => format.format(Date.UTC(2024, month)));
}

const DAY = /^\d{4}-\d{2}-\d{2}$/;
const NAMES_ZONE = /(Z|GMT|UTC|(GMT|UTC|:\d{2}(\.\d+)?) ?[+-]\d{2}:?\d{2}|\([^)]*\))$/i;

const fill = (format: string, date: Date): string =>
  writeClock(format, toWallClock(date).toISOString().slice(0, 19));

/** The 31st of February is no date, though a parser would make one of it. */
function existingDay(text: string): WallClock | undefined {
  const date = existing(wallClockAt(Date.parse(`${text}T00:00Z`), "UTC"));
  return date && fill("YYYY-MM-DD", date) === text ? date : undefined;
}

function existing(date: WallClock): WallClock | undefined {
  return Number.isNaN(+date) ? undefined : date;
}

function within(part: number | undefined, max: number): number {
  return part !== undefined && Number.isInteger(part) && part >= 0 && part <= max ? part : 0;
}
