import type { ResourceRole } from "#protocol/api/resource.ts";
import type { FieldType } from "#protocol/tables/fieldTypes.ts";
import type { TableField } from "#protocol/tables/model.ts";
import type { FieldRow, Source } from "./schema.ts";

/** A field together with where its cells are. */
export interface StoredField extends TableField {
  no: number;
  slot: number | null;
  link: number | null;
}

type Settings = Omit<TableField, "id" | "table_id" | "name" | "field_type" | "is_primary" | "sort_order">;

export const NO_SETTINGS: Settings = {
  description: "",
  default_value: null,
  options: {},
  width: null,
  validation_rules: null,
  visibility_roles: [],
};

/** A table's fields in the order that people gave them. */
export const fieldsOf = (db: Source, tableId: string): StoredField[] =>
  db
    .query<FieldRow>({
      text: "SELECT * FROM table_fields WHERE table_id = ? AND deleted_at IS NULL ORDER BY place, no",
      values: [tableId],
    })
    .map(toField);

/** All fields of a table, also deleted ones, whose cells are still there. */
export const everyField = (source: Source, tableId: string): StoredField[] =>
  source
    .query<FieldRow>({ text: "SELECT * FROM table_fields WHERE table_id = ?", values: [tableId] })
    .map((row) => toField(row, row.place));

export const toField = (row: FieldRow, index: number): StoredField => ({
  ...NO_SETTINGS,
  ...(JSON.parse(row.settings) as Partial<Settings>),
  id: row.id,
  table_id: row.table_id,
  name: row.name,
  field_type: row.type as FieldType,
  is_primary: row.is_primary === 1,
  sort_order: index,
  no: row.no,
  slot: row.slot,
  link: row.link,
});

/** A field without what only the backend needs to know. */
export function fieldRecord({ no: _no, slot: _slot, link: _link, ...field }: StoredField): TableField {
  const { choices } = field.options;
  if (!choices?.some(({ was }) => was !== undefined)) return field;
  const named = choices.map(({ was: _was, ...choice }) => choice);
  return { ...field, options: { ...field.options, choices: named } };
}

/**
 * Whether somebody of this role may see a field. For the others it doesn't exist: neither in records, filters and
 * search nor in what is counted.
 */
export const maySee = ({ visibility_roles, is_primary }: StoredField, role: ResourceRole) =>
  is_primary || visibility_roles.length === 0 || visibility_roles.includes(role);

/** Then what goes to everybody at once, such as events, carries no cells. */
export const hasHiddenFields = (fields: readonly StoredField[]) =>
  fields.some((field) => !field.is_primary && field.visibility_roles.length > 0);
