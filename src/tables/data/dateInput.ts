/*
 * Reads a typed date by the form set for its field. The form becomes a regular expression with one
 * group for each token, and the numbers found are checked against the calendar in UTC, so the zone
 * of the browser has no influence.
 */
import {
  normalizeDateFieldFormatting,
  type StoredDateFormatting,
  toDateStoredValue,
  wallClockAt,
} from "#src/ui/dateFormats.ts";

/** What a typed date is stored as; nothing when it has none of the field's forms, or no such day exists. */
export function parseDateInput(typed: string, given?: StoredDateFormatting): string | undefined {
  const formatting = normalizeDateFieldFormatting(given);
  const { date, time } = formatting;
  // A field with a time also takes a date alone; the hour, minute and second are then 0.
  const parts = (time === "None" ? undefined : partsOf(typed, `${date} ${time}`)) ?? partsOf(typed, date);
  if (!parts) return undefined;
  const { YYYY = 0, MM = parts["M"] ?? 0, DD = parts["D"] ?? 0, mm = 0, ss = 0 } = parts;
  // The remainder makes 12 count as 0 before the half of the day is added: 12 am gives 0, 12 pm
  // gives 12 and 3 pm gives 15.
  const hour = parts["HH"] ?? ((parts["hh"] ?? 0) % 12) + (parts["A"] ?? 0);
  if (hour > 23 || mm > 59 || ss > 59 || (parts["hh"] ?? 1) > 12) return undefined;
  const moment = new Date(0);
  moment.setUTCFullYear(YYYY, MM - 1, DD);
  // Date rolls over days that do not exist: February 30 becomes a day in March, so the month no
  // longer matches and the input is refused.
  if (moment.getUTCMonth() !== MM - 1 || moment.getUTCDate() !== DD) return undefined;
  moment.setUTCHours(hour, mm, ss);
  return toDateStoredValue(wallClockAt(moment, "UTC"), formatting);
}

/** People write "2027-3-5" where the form says "2027-03-05". */
const PATTERNS: Readonly<Record<string, string>> = {
  YYYY: "(\\d{4})",
  A: "(am|pm)",
};

function partsOf(typed: string, format: string): Partial<Record<string, number>> | undefined {
  const tokens = format.match(TOKENS) ?? [];
  const pattern = format.replace(TOKENS, (token) => PATTERNS[token] ?? "(\\d{1,2})").replaceAll(" ", "\\s+");
  const found = new RegExp(`^${pattern}$`, "i").exec(typed.trim());
  return (
    (found &&
      Object.fromEntries(
        tokens.map((token, index) => {
          // Index 0 of the match is the whole text, so the group of the first token is at 1.
          const text = found[index + 1]!;
          return [token, token === "A" ? (/p/i.test(text) ? 12 : 0) : Number(text)];
        }),
      )) ??
    undefined
  );
}

/**
 * Longer tokens stand before shorter ones, otherwise "MM" would be read as two separate "M".
 */
const TOKENS = /YYYY|MM|DD|M|D|HH|hh|mm|ss|A/g;
