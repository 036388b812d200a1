/*
 * Turns text that somebody typed or pasted into the value a date field stores, trying one reading
 * after another until one fits. A text that names an exact moment wins; then come the field's own
 * form, general forms, the person's local way of writing, days without a year and days with a
 * month's name. Apart from that exact moment, each reading gives a Date whose UTC digits are the
 * wall-clock time, and the field's zone is applied only at the very end. A reading that doesn't
 * fit returns undefined, which passes the text on to the next.
 */
import { plainClock, readDay, readInstant } from "#protocol/tables/dates.ts";
import { dayIn, type DayWriting } from "#protocol/tables/writtenDays.ts";
import {
  getMonthNames,
  normalizeDateFieldFormatting,
  type StoredDateFormatting,
  toDateStoredValue,
  wallClockAt,
} from "./dateFormats.ts";

/**
 * What a typed date is stored as; nothing for what is none. Its field's own form counts before those in which dates are
 * written where the person lives, as other programs copy them.
 */
export function parseDateInput(
  typed: string,
  given?: StoredDateFormatting,
  language = navigator.language,
): string | undefined {
  const formatting = normalizeDateFieldFormatting(given);
  const { date, time, timeZone } = formatting;
  // For a field with a time, the date alone is still accepted and means midnight.
  const forms = [...(time === "None" ? [] : [`${date} ${time}`]), date];
  const plain = plainClock(typed);
  const day = readDay(plain);
  // also a stored one, which names its zone
  const instant = readInstant(plain, timeZone);
  // The moment is moved to the field's zone first, so a field without a time stores the day it is
  // there: 18:30Z on 5 March is 6 March in Shanghai.
  if (instant !== undefined) return toDateStoredValue(wallClockAt(instant, timeZone), formatting);
  const moment =
    first(forms, (form) => momentOf(typed, form)) ??
    momentOf(plain, `${date} HH:mm`) ??
    (day === undefined ? undefined : new Date(day)) ??
    writtenMoment(plain, language) ??
    momentOfYear(typed, date, language) ??
    momentOfNamedMonth(typed, language);
  // "UTC" leaves the digits as they are; toDateStoredValue then reads them in the field's zone.
  // 02:30 on 6 March 2024 in Shanghai is stored as 2024-03-05T18:30:00.000Z.
  return moment && toDateStoredValue(wallClockAt(moment, "UTC"), formatting);
}

/**
 * Gives back what `find` made of the item, not the item itself, and stops at the first result.
 */
function first<Item, Found>(items: readonly Item[], find: (item: Item) => Found | undefined) {
  for (const item of items) {
    const found = find(item);
    if (found !== undefined) return found;
  }
  return undefined;
}

function writtenMoment(typed: string, language: string): Date | undefined {
  // 31/1 is a day also where people write 1/31
  const written =
    dayIn(typed, writingIn(language)) ?? dayIn(typed, "day_first") ?? dayIn(typed, "month_first");
  // JavaScript reads an ISO day alone as UTC but a day with a time as local, so only the latter
  // needs the "Z".
  return written === undefined
    ? undefined
    : new Date(`${written.replace(" ", "T")}${written.includes(" ") ? "Z" : ""}`);
}

/** Reads days without a year: "3/5", "5.3." and "3月5日" are days of this one, as in spreadsheets. */
function momentOfYear(typed: string, form: string, language: string): Date | undefined {
  const year = new Date().getFullYear();
  if (/^\s*\d+\.\d+\.\s*$/.test(typed)) return momentOf(`${typed.trim()}${year}`, "D.M.YYYY");
  // Without a match `mark` stays empty, which the last line takes as "no such day".
  const [, one = "", mark = "", other = ""] =
    /^\s*(\d{1,2})([/月월-]) ?(\d{1,2})[日일]?\s*$/.exec(typed) ?? [];
  // With 月 or 월 the month comes first. Otherwise the field's form decides, and the language only
  // where that form starts with the year: "3/5" is 3 May under D/M/YYYY and 5 March under
  // M/D/YYYY.
  const isDayFirst =
    !/[月월]/.test(mark) &&
    (form.startsWith("Y") ? writingIn(language) === "day_first" : form.startsWith("D"));
  const day = isDayFirst ? `${other}-${one}` : `${one}-${other}`;
  return mark ? momentOf(`${year}-${day}`, "YYYY-MM-DD") : undefined;
}

/** Reads days with a month's name, as the person's language calls it: "5. März 2027", "5 de marzo" or "March 5". */
function momentOfNamedMonth(typed: string, language: string): Date | undefined {
  // Words under three letters fall away, such as the "de" in "5 de marzo" or the "th" in "5th".
  const words = typed.toLocaleLowerCase(language).match(/\p{L}{3,}|\d+/gu) ?? [];
  const [name, another] = words.filter((word) => !/\d/.test(word));
  const [day, year = new Date().getFullYear(), more] = words.filter((word) => /\d/.test(word));
  // A second word or a third number makes the text something else, so "Monday March 5" is refused.
  if (!name || !day || another || more) return undefined;
  // The beginning of a name is enough if it fits one month: "mar" is March in English, but "jui"
  // in French fits both juin and juillet and is refused.
  const months = getMonthNames({ code: language, weekStartsOn: 1 }).flatMap((month, index) =>
    month.toLocaleLowerCase(language).startsWith(name) ? [index + 1] : [],
  );
  return months.length === 1 ? momentOf(`${year}-${months[0]}-${day}`, "YYYY-MM-DD") : undefined;
}

/**
 * The order of day, month and year by language, kept so that the formatter is built once for each.
 */
const writings = new Map<string, DayWriting>();

function writingIn(language: string): DayWriting {
  const known = writings.get(language);
  if (known) return known;
  const parts = new Intl.DateTimeFormat(language).formatToParts(0).map(({ type }) => type);
  const writing =
    parts[0] === "year"
      ? "year_first"
      : parts.indexOf("day") < parts.indexOf("month")
        ? "day_first"
        : "month_first";
  writings.set(language, writing);
  return writing;
}

function momentOf(typed: string, form: string): Date | undefined {
  const parts = partsOf(typed, form);
  if (!parts) return undefined;
  // A form without month or day leaves 0 there, which the check on the finished date refuses.
  const { YYYY = 0, MM = parts["M"] ?? 0, DD = parts["D"] ?? 0, mm = 0, ss = 0 } = parts;
  // 12 AM gives 0, 12 PM gives 12 and 3 PM gives 15; without any hour it is midnight.
  const hour = parts["HH"] ?? ((parts["hh"] ?? 0) % 12) + (parts["A"] ?? 0);
  if (hour > 23 || mm > 59 || ss > 59 || (parts["hh"] ?? 1) > 12) return undefined;
  const moment = new Date(0);
  // Date.UTC would turn the years 0 to 99 into 1900 to 1999; this keeps them.
  moment.setUTCFullYear(YYYY, MM - 1, DD);
  // 31 February rolls over to March, so the month no longer matches and the text is refused.
  if (moment.getUTCMonth() !== MM - 1 || moment.getUTCDate() !== DD) return undefined;
  moment.setUTCHours(hour, mm, ss);
  return moment;
}

/** People write "2027-3-5" where the form says "2027-03-05". */
const PATTERNS: Readonly<Record<string, string>> = {
  YYYY: "(\\d{4})",
  A: "(am|pm)",
};

function partsOf(typed: string, format: string): Partial<Record<string, number>> | undefined {
  // Each token becomes exactly one group of the pattern, so the token at index 0 finds its text in
  // group 1, and so on. A token or group added on one side only would shift all the values after
  // it.
  const tokens = format.match(TOKENS) ?? [];
  const pattern = format.replace(TOKENS, (token) => PATTERNS[token] ?? "(\\d{1,2})").replaceAll(" ", "\\s+");
  const found = new RegExp(`^${pattern}$`, "i").exec(typed.trim());
  return (
    (found &&
      Object.fromEntries(
        tokens.map((token, index) => {
          const text = found[index + 1]!;
          return [token, token === "A" ? (/p/i.test(text) ? 12 : 0) : Number(text)];
        }),
      )) ??
    undefined
  );
}

/**
 * Longer tokens stand before their beginnings: with M first, "MM" would be read as two months.
 */
const TOKENS = /YYYY|MM|DD|M|D|HH|hh|mm|ss|A/g;
