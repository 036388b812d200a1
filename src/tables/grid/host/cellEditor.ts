/*
 * Turns a record's value in one field into a description of its editor: a kind, the value in the
 * form that kind takes, and the raw value as base. The field's type picks the kind. Links and
 * files get a kind that only hands over to the scene's open function, with what was typed.
 */
import { isSystemField } from "#protocol/tables/fieldTypes.ts";
import type { TableField, TableRecord } from "#protocol/tables/model.ts";
import { getCurrentLanguage } from "#src/services/i18n.ts";
import { exactNumber, maxRating } from "#src/tables/data/cellDisplay.ts";
import { listOf } from "#src/tables/data/listValues.ts";
import type { TablePerson } from "#src/tables/data/members.ts";
import type { CellEditor } from "../engine/types.ts";

interface EditorScene {
  people: readonly TablePerson[];
  mayAddChoices: boolean;
  /** Opens the editor of the host: links and files have editors of their own. */
  open(record: TableRecord, field: TableField, typed?: string): void;
}

/** How a cell is edited; null for what the table fills itself. */
export function cellEditor(record: TableRecord, field: TableField, scene: EditorScene): CellEditor | null {
  const { field_type: type, options } = field;
  // Types such as created_by have no case in the switch, so they have to leave here with null.
  if (isSystemField(type)) return null;
  const value = record.fields[field.id];
  // A missing value and a stored null both give null here, while the kinds below may turn them
  // into an empty list, false or 0.
  const base = value ?? null;
  switch (type) {
    case "select":
    case "single_select":
    case "multi_select":
      return {
        kind: "select",
        base,
        value: listOf(value).map(String),
        choices: Array.isArray(options.choices) ? options.choices : [],
        isMultiple: type === "multi_select",
        mayAddChoices: scene.mayAddChoices,
      };
    case "user":
      return {
        kind: "user",
        base,
        value: listOf(value).map(String),
        isMultiple: options.multiple === true,
        members: scene.people,
      };
    // A value that isn't a string opens as an empty date, though base still holds it.
    case "date":
      return {
        kind: "date",
        base,
        value: typeof value === "string" ? value : null,
        ...(options.formatting && { formatting: options.formatting }),
      };
    case "checkbox":
      return { kind: "boolean", base, value: value === true };
    case "rating":
      return { kind: "rating", base, value: Number(value ?? 0), max: maxRating(field) };
    case "link":
    case "attachment":
      return { kind: "open", base, open: (typed) => scene.open(record, field, typed) };
    // The text keeps the number's own digits in the current language: 1.234 is offered as 1,234 in
    // German.
    case "number":
    case "currency":
    case "percent":
      return { kind: "text", base, text: exactNumber(type, value, getCurrentLanguage()), align: "right" };
    case "text":
    case "long_text":
    case "url":
    case "email":
    case "phone": {
      const text = value === undefined ? "" : String(value as string);
      // others may have written or pasted several lines where one is usual: they stay what they are
      return { kind: "text", base, text, isMultiline: type === "long_text" || text.includes("\n") };
    }
  }
}
