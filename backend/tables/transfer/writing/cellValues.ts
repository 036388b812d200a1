import { cellText } from "#protocol/tables/cellText.ts";
import { classOfField } from "#protocol/tables/fieldTypes.ts";
import type { CellValue } from "#protocol/tables/model.ts";
import type { DecimalSign } from "#protocol/tables/numberText.ts";
import { formatNumberFieldValue, hasCents, shownText } from "#protocol/tables/shownText.ts";
import type { StoredField } from "../../fields.ts";
import type { SheetCell } from "./xlsxFile.ts";

/** What a cell of this field says in a file for other programs. */
export type WriteCell<Written> = (value: CellValue | undefined) => Written;

/** The names of people, by their ids. */
export type PeopleNames = ReadonlyMap<string, string>;

/** Writes cells for people, as the table shows them. */
export const shownWriter =
  (language: string) =>
  (field: StoredField, people: PeopleNames): WriteCell<string> =>
    classOfField(field.field_type) === "user"
      ? textWriter(field, people)
      : (value) => shownText(field, value, language);

function textWriter(field: StoredField, people: PeopleNames): WriteCell<string> {
  if (classOfField(field.field_type) !== "user") return (value) => cellText(field, value);
  return (value) =>
    [value ?? []]
      .flat()
      .map((id) => people.get(id as string) ?? String(id))
      .join(", ");
}

/** Writes cells for a line of text that programs read: numbers stay numbers. */
function plainWriter(field: StoredField, people: PeopleNames): WriteCell<string | number | boolean | null> {
  const textOf = textWriter(field, people);
  const keeps = classOfField(field.field_type) === "number" && field.field_type !== "percent";
  return (value) =>
    value === undefined
      ? null
      : typeof value === "boolean" || (keeps && typeof value === "number")
        ? value
        : textOf(value);
}

/** What spreadsheets call true and false where they speak neither English nor Chinese: other words are texts to them. */
const TRUTHS: Readonly<Record<string, readonly [string, string]>> = {
  de: ["WAHR", "FALSCH"],
  es: ["VERDADERO", "FALSO"],
  fr: ["VRAI", "FAUX"],
};

/**
 * Writes cells for a line of text. One with decimal commas is for spreadsheets of that language, others are for programs
 * of all kinds.
 */
export function csvWriter(decimal: DecimalSign, language: string): typeof plainWriter {
  const truths = decimal === "," ? TRUTHS[language.slice(0, 2)] : undefined;
  return (field, people) => {
    const write = plainWriter(field, people);
    if (field.field_type === "percent") return (value) => String(write(value) ?? "").replace(".", decimal);
    if (field.field_type === "checkbox" && truths)
      return (value) => (value === undefined ? null : truths[value === true ? 0 : 1]);
    return write;
  };
}

/**
 * Writes cells for programs that know lists: numbers, truth values and days stay what they are, all else is as people
 * read it.
 */
export function jsonWriter(field: StoredField, people: PeopleNames): WriteCell<unknown> {
  const textOf = textWriter(field, people);
  const isDate = classOfField(field.field_type) === "date";
  return (value) => {
    if (value === undefined) return null;
    if (typeof value === "number" || typeof value === "boolean" || isDate) return value;
    return Array.isArray(value) ? value.map((item) => textOf([item] as CellValue)) : textOf(value);
  };
}

/** How a workbook shows a field's amounts, such as `#,##0.00 "€"`; undefined for fields without two decimals. */
export function amountFormat({ field_type, options }: StoredField, language: string): string | undefined {
  if (field_type !== "currency")
    return field_type === "number" && options.decimals ? `#,##0.${"0".repeat(options.decimals)}` : undefined;
  const { currency } = options;
  if (!currency) return "#,##0.00";
  const sign = `"${currency.replaceAll('"', "")}"`;
  const figures = hasCents(currency, language) ? "#,##0.00" : "#,##0";
  const shown = formatNumberFieldValue(1, "currency", language, options);
  if (!/^\d/.test(shown)) return sign + figures;
  return /\s/.test(shown) ? `${figures} ${sign}` : figures + sign;
}

/** Writes cells for a workbook, which tells numbers, days and texts apart. `format` is that of the field's amounts, or -1. */
export function sheetWriter(field: StoredField, people: PeopleNames, format: number): WriteCell<SheetCell> {
  const plainOf = plainWriter(field, people);
  if (format >= 0) return (value) => (typeof value === "number" ? { value, format } : null);
  if (field.field_type === "percent")
    return (value) => (typeof value === "number" ? { value, style: "percent" } : null);
  if (classOfField(field.field_type) !== "date") return plainOf;
  const known = new Map<CellValue, SheetCell>();
  return (value) => {
    if (value === undefined) return null;
    const cell = known.get(value) ?? dayCell(String(plainOf(value)));
    // a column holds the same days again and again
    if (known.size < 50_000) known.set(value, cell);
    return cell;
  };
}

const FIRST_DAY = Date.UTC(1900, 2, 1);

/** Workbooks count days; those before March 1900 are counted differently by different programs. */
function dayCell(text: string): SheetCell {
  const time = Date.parse(`${text.replace(" ", "T")}${text.includes(" ") ? "Z" : ""}`);
  if (!(time >= FIRST_DAY)) return text;
  return { value: time / 86_400_000 + 25_569, style: text.includes(" ") ? "time" : "date" };
}
