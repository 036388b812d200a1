import { classOfField, type FieldType } from "#protocol/tables/fieldTypes.ts";
import type { AttachmentReference, CellValue, LinkedRecord, TableField } from "#protocol/tables/model.ts";
import { decimalSign } from "#protocol/tables/numberText.ts";
import { isEmptyValue } from "#protocol/tables/rules.ts";
import { formatNumberFieldValue, formattingOf } from "#protocol/tables/shownText.ts";
import { formatDateStoredValue } from "#src/ui/dateFormats.ts";

export type ShownField = Pick<TableField, "field_type" | "options">;

/** What a text needs beside the value itself. */
export interface CellWords {
  /** The language of the window, such as "de-DE": numbers are written by it. */
  language: string;
  /** People, by their ids. */
  userDisplayNameById?: Readonly<Record<string, string>> | undefined;
  /** The word for people of whom no name is known. Without it they show as their ids. */
  unknownPerson?: string;
  /** The word for linked records without a title. */
  untitledRecord?: string;
  /** The word for an empty cell. */
  emptyLabel?: string;
}

/** What a cell says to people, in one text. What can't be read shows as it is. */
export function formatCellDisplayText(
  value: CellValue | null | undefined,
  field: ShownField,
  words: CellWords,
): string {
  return (isEmptyValue(value) ? "" : textOf(value!, field, words)) || (words.emptyLabel ?? "");
}

function textOf(value: CellValue, field: ShownField, words: CellWords): string {
  const items = Array.isArray(value) ? (value as readonly unknown[]) : [value];
  switch (classOfField(field.field_type)) {
    case "number":
      return typeof value === "number"
        ? formatNumberFieldValue(value, field.field_type, words.language, field.options)
        : plainText(value);
    case "date":
      return formatDateFieldValue(value, field, words.language);
    case "checkbox":
      return value === true ? "✓" : "";
    case "user":
      return items
        .map((id) => words.userDisplayNameById?.[String(id)] ?? words.unknownPerson ?? plainText(id))
        .join(", ");
    case "select":
    case "multi_select":
      return items.map((item) => choiceOf(field, plainText(item)).label).join(", ");
    case "attachment":
      return (items as Partial<AttachmentReference & LinkedRecord>[])
        .map((item) => item.name ?? (item.id ? item.title || words.untitledRecord || "" : plainText(item)))
        .filter(Boolean)
        .join(", ");
    default:
      return plainText(value);
  }
}

/** A date in the form and zone of its field; what the table notes itself always has a time. */
export function formatDateFieldValue(value: unknown, field: ShownField, language: string): string {
  if (typeof value !== "string") return plainText(value);
  return formatDateStoredValue(value, formattingOf(field, language)) || value;
}

/** A number as it is edited: with all its digits; a share as percent, as people write it. */
export function exactNumber(type: FieldType, value: unknown, language: string): string {
  if (typeof value !== "number") return "";
  const text = String(type === "percent" ? Number((value * 100).toPrecision(15)) : value);
  return text.replace(".", decimalSign(language));
}

export function maxRating({ options }: Pick<TableField, "options">): number {
  const max = Number(options["max"]);
  return Number.isInteger(max) && max > 0 && max <= 10 ? max : 5;
}

/** The choice for a value. One that isn't offered any more keeps its value as its name. */
export function choiceOf(
  { options }: ShownField,
  value: string,
): { value: string; label: string; color?: string } {
  const choices = Array.isArray(options.choices) ? options.choices : [];
  const choice = choices.find((one) => one.value === value);
  return choice ? { ...choice, label: choice.label || value } : { value, label: value };
}

const plainText = (value: unknown): string =>
  value === null || value === undefined
    ? ""
    : typeof value === "object"
      ? JSON.stringify(value)
      : String(value as string | number);

const SHORT = { characters: 20, items: 2 };

/** The same in a few words, for what has little room. */
export function compactCellValue(
  value: CellValue | null | undefined,
  field: ShownField,
  words: CellWords,
): string {
  const isLong = Array.isArray(value) && value.length > SHORT.items;
  const text = formatCellDisplayText(
    isLong ? (value.slice(0, SHORT.items) as CellValue) : value,
    field,
    words,
  );
  const characters = Array.from(text);
  const isCut = characters.length > SHORT.characters;
  return `${isCut ? characters.slice(0, SHORT.characters).join("") : text}${isCut || isLong ? "…" : ""}`;
}
