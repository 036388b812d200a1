/*
 * Decides what a table cell stores when something is written into it, and whether two stored
 * values are equal. `normalizeCell` answers null for system fields and empty values, then applies
 * the field's own rules to the raw value, and only then hands it to the reader for its type. A
 * reader returns the value in its stored form or a refusal with a code and sometimes limits to
 * show. Comparison is separate: it reduces both values to strings in which differences that don't
 * count are gone.
 */
import { isDay, readDay, readInstant, zoneOfField } from "./dates.ts";
import { classOfField, type FieldType, isSystemField, linksOne } from "./fieldTypes.ts";
import { TABLE_LIMITS } from "./limits.ts";
import type { AttachmentReference, CellValue, FieldOptions, LinkedRecord } from "./model.ts";
import {
  type RuleErrorCode,
  type RuleErrorParams,
  type ValidationRules,
  isEmptyValue,
  validateFieldRules,
} from "./rules.ts";
import { markIn } from "./writtenValues.ts";

/** What decides over a cell's value. */
export interface CellField {
  field_type: FieldType;
  options?: FieldOptions | null;
  validation_rules?: ValidationRules | null;
}

/** `table:validation.` and this is what people read. */
export type CellErrorCode =
  | RuleErrorCode
  | "text_too_long"
  | "invalid_number"
  | "number_precision_exceeded"
  | "invalid_email"
  | "invalid_phone"
  | "invalid_date"
  | "invalid_value";

export interface CellErrorParams extends RuleErrorParams {
  maxLen?: number;
  maxDigits?: number;
}

export interface CellRefusal {
  valid: false;
  errorCode: CellErrorCode;
  params?: CellErrorParams;
}

/** Null for an empty cell. */
export type CellValidationResult = { valid: true; value: CellValue | null } | CellRefusal;

/**
 * A double keeps any decimal number of up to 15 significant digits; with 16 some already come back
 * changed.
 */
const MAX_DIGITS = 15;
const MAX_EMAIL = 320;
const MAX_ITEMS = 1000;

/**
 * What a cell of this field holds when this is written into it, or why it can't. Typed, pasted, imported and sent
 * values all pass here. `matches` stands in for the test of the field's pattern (see `validateFieldRules`).
 */
export function normalizeCell(
  field: CellField,
  value: unknown,
  matches?: (text: string, pattern: unknown) => boolean,
): CellValidationResult {
  if (isSystemField(field.field_type) || isEmptyValue(value)) return { valid: true, value: null };
  // The rules see the value as it was written, before any trimming or conversion by the reader.
  const rules = validateFieldRules(value, field.validation_rules, matches);
  return rules.valid ? READERS[field.field_type](value, field) : rules;
}

type Reader = (value: unknown, field: CellField) => CellValidationResult;

const valid = (value: CellValue | null): CellValidationResult => ({ valid: true, value });
const refuse = (errorCode: CellErrorCode, params?: CellErrorParams): CellRefusal => ({
  valid: false,
  errorCode,
  ...(params && { params }),
});

const readText: Reader = (value, { options }) => {
  const text = textOf(value);
  if (text === undefined) return refuse("invalid_value");
  // A missing or unreadable limit becomes NaN, which isn't above 0, so the table's limit holds. A
  // field can lower that limit but not raise it.
  const own = Number(options?.max_length);
  const maxLen = own > 0 ? Math.min(own, TABLE_LIMITS.text) : TABLE_LIMITS.text;
  return text.length > maxLen ? refuse("text_too_long", { maxLen }) : valid(text || null);
};

const readNumber: Reader = (value) => {
  const isText = typeof value === "string";
  // `Number("  ")` would be 0, so blank text has to leave here as an empty cell.
  if (isText && !value.trim()) return valid(null);
  if (!isText && typeof value !== "number") return refuse("invalid_number");
  const number = Number(value);
  if (!Number.isFinite(number)) return refuse("invalid_number");
  // what was computed, such as a seventh in a spreadsheet, has digits that nobody means
  if (!isText && !Number.isInteger(number)) return valid(Number(number.toPrecision(MAX_DIGITS)));
  // beyond these a number is stored as another one
  const mayBeLong = isText ? value.length > MAX_DIGITS : Math.abs(number) >= 10 ** MAX_DIGITS;
  // Digits are counted as written: 1234567890123456 has 16 and is refused. Zero loses nothing,
  // however many digits it is written with.
  if (number !== 0 && mayBeLong && String(value).replace(/\D/g, "").length > MAX_DIGITS)
    return refuse("number_precision_exceeded", { maxDigits: MAX_DIGITS });
  return valid(number);
};

const readRating: Reader = (value, field) => {
  const read = readNumber(value, field);
  // An empty rating passes, since `Number(null)` is 0.
  return read.valid && Number(read.value) < 0 ? refuse("invalid_number") : read;
};

/**
 * Only strings are checked as addresses; a number such as 5 goes on to `readText` and becomes "5".
 */
const readEmail: Reader = (value, field) =>
  typeof value === "string" && !isEmail(value.trim())
    ? refuse("invalid_email")
    : readText(typeof value === "string" ? value.trim() : value, field);

function isEmail(text: string): boolean {
  // Anything in `more` means a second "@". Splitting also keeps the work in proportion to the
  // length, even for 90,000 dots.
  const [name, host, ...more] = text.split("@");
  if (!name || !host || more.length > 0 || text.length > MAX_EMAIL || /\s/.test(text)) return false;
  return host.includes(".") && !host.startsWith(".") && !host.endsWith(".");
}

/**
 * Separators are ignored for the count of 7 to 15 digits but stay in what is stored. Numbers are
 * refused, even 13800000000.
 */
const readPhone: Reader = (value, field) =>
  typeof value === "string" && /^\d{7,15}$/.test(value.replace(/[\s().+/-]/g, ""))
    ? readText(value.trim(), field)
    : refuse("invalid_phone");

const readChoice: Reader = (value, field) => {
  // A list of one counts as its item. A longer one has no `value`, so it ends as "invalid_value".
  const text = choiceText(Array.isArray(value) && value.length === 1 ? value[0] : value);
  return text === undefined ? refuse("invalid_value") : valid(choiceNamed(field, text) || null);
};

const readChoices: Reader = (value, field) => {
  const items: unknown[] = Array.isArray(value) ? value : typeof value === "string" ? split(value) : [value];
  const texts = items.map(choiceText);
  if (texts.includes(undefined) || texts.length > MAX_ITEMS) return refuse("invalid_value");
  // Blank pieces, as after the last comma in "a,", are dropped rather than refused.
  const values = texts.map((text) => choiceNamed(field, text!)).filter(Boolean);
  return valid(values.length > 0 ? [...new Set(values)] : null);

  /** Splits a text into choices. One may name a choice that holds a comma itself. */
  function split(text: string): string[] {
    return field.options?.choices?.some(({ value, label }) => value === text || label === text)
      ? [text]
      : text.split(/[,，]/);
  }
};

function choiceText(item: unknown): string | undefined {
  if (typeof item !== "object" || item === null) return textOf(item)?.slice(0, TABLE_LIMITS.text);
  return "value" in item ? textOf(item.value) : undefined;
}

/** People and files also name a choice by its label. One that isn't offered any more stays as it was written. */
function choiceNamed({ options }: CellField, text: string): string {
  const choices = Array.isArray(options?.choices) ? options.choices : [];
  const name = text.trim();
  // An exact value goes first, so that neither spaces around it nor another choice's equal label
  // leads elsewhere.
  const choice =
    choices.find(({ value }) => value === text) ??
    choices.find(({ value, label }) => value === name || label === name);
  return choice?.value ?? name;
}

const readCheckbox: Reader = (value) => {
  const word = String(value);
  // `??` lets a false from `markIn` stand; only undefined goes on to the short marks.
  const isChecked = markIn(word) ?? SHORT_MARKS.get(word.trim().toLowerCase());
  return isChecked === undefined ? refuse("invalid_value") : valid(isChecked);
};

/** Marks for yes and no that mean something else in any other cell. */
const SHORT_MARKS: ReadonlyMap<string, boolean> = new Map([
  ...["1", "y", "on", "checked"].map((word) => [word, true] as const),
  ...["0", "n", "off", "unchecked"].map((word) => [word, false] as const),
]);

const readDate: Reader = (value, field) => {
  const text = value instanceof Date ? isoOf(value.getTime()) : value;
  if (typeof text !== "string") return refuse("invalid_date");
  // A plain day is stored without a time and never passes through the zone, which could move it to
  // the day before.
  const day = isDay(text) ? text : readDay(text);
  if (day) return valid(day);
  const instant = readInstant(text, zoneOfField(field));
  return instant === undefined ? refuse("invalid_date") : valid(isoOf(instant)!);
};

/**
 * `toISOString` throws for an invalid date; undefined lets `readDate` refuse it instead.
 */
const isoOf = (instant: number) => (Number.isFinite(instant) ? new Date(instant).toISOString() : undefined);

const readPeople: Reader = (value, { options }) => {
  const items: unknown[] = Array.isArray(value) ? value : [value];
  const ids = items.map(idOf);
  // One unusable item refuses the whole value, so nobody is left out silently.
  if (ids.some((id) => !id) || ids.length > MAX_ITEMS) return refuse("invalid_value");
  const people = [...new Set(ids as string[])];
  // Without `multiple` the cell holds a bare id, not a list: ["u1", "u2"] becomes "u1".
  return valid(options?.multiple ? people : people[0]!);
};

const readFiles: Reader = (value) => {
  const items: unknown[] = Array.isArray(value) ? value : [value];
  const files = items.map(fileOf);
  if (files.includes(undefined) || files.length > MAX_ITEMS) return refuse("invalid_value");
  return valid(files as AttachmentReference[]);
};

/** A file without its addresses, which end, and without its place, which the cell itself tells. */
function fileOf(item: unknown): AttachmentReference | undefined {
  if (typeof item !== "object" || item === null) return undefined;
  const { reference_id, file_id, name, size, mime_type } = item as Record<string, unknown>;
  if (typeof file_id !== "string" || !file_id) return undefined;
  // Fields are picked one by one, so a `url` that was sent along is dropped. The file's id stands
  // in for a missing reference or name.
  return {
    reference_id: typeof reference_id === "string" && reference_id ? reference_id : file_id,
    file_id,
    name: typeof name === "string" && name ? name : file_id,
    ...(typeof size === "number" && { size }),
    ...(typeof mime_type === "string" && { mime_type }),
  };
}

const readLinks: Reader = (value, { options }) => {
  const items: unknown[] = Array.isArray(value) ? value : [value];
  const ids = items.map(idOf);
  if (ids.some((id) => !id) || ids.length > MAX_ITEMS) return refuse("invalid_value");
  const links = [...new Set(ids as string[])].map((id): LinkedRecord => ({ id }));
  // Even a field that links to one record keeps a list, cut to its first link. Titles aren't
  // stored.
  return valid(linksOne(options) ? links.slice(0, 1) : links);
};

const idOf = (item: unknown): string | undefined => {
  const id = typeof item === "object" && item !== null && "id" in item ? item.id : item;
  // Blank text gives "", which the callers refuse just like undefined.
  return typeof id === "string" && id.trim().length <= 200 ? id.trim() : undefined;
};

/** A value as text; undefined for what has none that anybody would expect. */
function textOf(value: unknown): string | undefined {
  // half an emoji can be neither stored nor shown
  if (typeof value === "string") return value.toWellFormed();
  return typeof value === "number" || typeof value === "boolean" ? String(value) : undefined;
}

const nothing: Reader = () => valid(null);

/**
 * Has to stand below the readers: they are constants, and naming one before its declaration would
 * throw on loading.
 */
const READERS: Readonly<Record<FieldType, Reader>> = {
  text: readText,
  long_text: readText,
  url: readText,
  email: readEmail,
  phone: readPhone,
  number: readNumber,
  currency: readNumber,
  percent: readNumber,
  rating: readRating,
  select: readChoice,
  single_select: readChoice,
  multi_select: readChoices,
  checkbox: readCheckbox,
  date: readDate,
  user: readPeople,
  attachment: readFiles,
  link: readLinks,
  created_time: nothing,
  last_modified_time: nothing,
  created_by: nothing,
  last_modified_by: nothing,
};

/** Whether two values of a cell are the same to people: the order of choices and people doesn't count. */
export function isSameCell(type: FieldType, one: unknown, other: unknown): boolean {
  return comparable(type, one) === comparable(type, other);
}

function comparable(type: FieldType, value: unknown): string {
  // Empty values and an unchecked box share one form, so undefined equals false in a checkbox.
  if (isEmptyValue(value) || (classOfField(type) === "checkbox" && value === false)) return "null";
  if (!Array.isArray(value)) return JSON.stringify(value);
  const items = value.map((item: unknown) => {
    if (typeof item !== "object" || item === null) return item;
    // Files count by reference and links by id, so a new name or title alone is no difference.
    return (item as AttachmentReference).reference_id ?? (item as LinkedRecord).id;
  });
  // `items` is a new array from `map`, so sorting it leaves the caller's value in its order.
  return JSON.stringify(type === "attachment" || type === "link" ? items : items.sort());
}
