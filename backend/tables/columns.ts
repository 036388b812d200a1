/*
 * Converts checked cell values to what SQLite holds and back. Both functions branch on field_type
 * and must agree: lists travel as JSON text, checkboxes as 1 or 0. An empty cell is NULL in the
 * column.
 */
import type { SQLInputValue } from "node:sqlite";
import type { CellValue } from "#protocol/tables/model.ts";
import type { StoredField } from "./fields.ts";

/** How a checked cell stands in its column. */
export function toColumn(
  { field_type }: Pick<StoredField, "field_type">,
  value: CellValue | null,
): SQLInputValue {
  // Has to come first: further down, null would turn into 0 or the text "null".
  if (value === null) return null;
  switch (field_type) {
    case "checkbox":
      return value ? 1 : 0;
    case "user":
      // One person is stored as a list too, so fromColumn can parse either form, whatever
      // options.multiple says now.
      return JSON.stringify(Array.isArray(value) ? value : [value]);
    case "multi_select":
    case "attachment":
      return JSON.stringify(value);
    case "number":
    case "currency":
    case "percent":
    case "rating":
      return Number(value);
    case "text":
    case "long_text":
    case "select":
    case "single_select":
    case "date":
    case "url":
    case "email":
    case "phone":
    // links and what the table notes itself stand elsewhere
    case "link":
    case "created_time":
    case "last_modified_time":
    case "created_by":
    case "last_modified_by":
      return String(value);
  }
}

/** A cell's value from its column; undefined for an empty one. */
export function fromColumn({ field_type, options }: StoredField, stored: unknown): CellValue | undefined {
  if (stored === null || stored === undefined) return undefined;
  switch (field_type) {
    case "checkbox":
      return stored === 1;
    case "user": {
      const ids = JSON.parse(String(stored)) as string[];
      // An empty list gives undefined here, like an empty cell.
      return options.multiple ? ids : ids[0];
    }
    case "multi_select":
    case "attachment":
      return JSON.parse(String(stored)) as CellValue;
    default:
      return stored as string | number;
  }
}
