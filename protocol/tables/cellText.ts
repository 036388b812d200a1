import { clockAt, isDay, zoneOfField } from "./dates.ts";
import type { AttachmentReference, CellValue, LinkedRecord, TableField } from "./model.ts";

type Field = Pick<TableField, "field_type" | "options">;

/** What a cell says as plain text, such as a record's title; "" for an empty one. People stay ids. */
export function cellText(field: Field, value: CellValue | null | undefined): string {
  if (value === null || value === undefined) return "";
  if (Array.isArray(value)) return value.map((item) => itemText(field, item)).join(", ");
  if (typeof value === "boolean") return value ? "✓" : "";
  // 0.07 * 100 is 7.000000000000001
  if (field.field_type === "percent") return `${Number((Number(value) * 100).toPrecision(12))}%`;
  const text = itemText(field, value as string | number);
  return field.field_type.endsWith("_time") || (field.field_type === "date" && !isDay(text))
    ? timeText(text, zoneOfField(field))
    : text;
}

function itemText({ options }: Field, item: string | number | AttachmentReference | LinkedRecord): string {
  if (typeof item === "object") return ("name" in item ? item.name : item.title) ?? "";
  const text = String(item);
  const choices = Array.isArray(options.choices) ? options.choices : [];
  return choices.find(({ value }) => value === text)?.label || text;
}

/** A time as the clocks of the field's zone showed it, such as "2027-01-31 09:30". */
function timeText(text: string, zone: string): string {
  const instant = Date.parse(text);
  return Number.isNaN(instant) ? text : clockAt(instant, zone).slice(0, 16).replace("T", " ");
}
