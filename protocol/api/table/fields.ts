import type { FieldType } from "../../tables/fieldTypes.ts";
import type { CellValue, FieldOptions, TableField } from "../../tables/model.ts";
import { get, post, put, remove } from "../path.ts";

export const FIELD = {
  LIST: (tableId: string) => get<FieldList>`/kivdata/tables/${tableId}/fields`,
  BULK_CREATE: (tableId: string) =>
    post<
      { fields: TableField[]; schema_version: number },
      { fields: Omit<CreateFieldRequest, "table_id">[] }
    >`/kivdata/tables/${tableId}/fields/bulk-create`,
  REORDER: (tableId: string) =>
    post<{ schema_version: number }, { field_ids: string[] }>`/kivdata/tables/${tableId}/fields/reorder`,
  CREATE: post<TableField, CreateFieldRequest>`/kivdata/fields`,
  DETAIL: (fieldId: string) => get<TableField>`/kivdata/fields/${fieldId}`,
  UPDATE: (fieldId: string) => put<TableField, UpdateFieldRequest>`/kivdata/fields/${fieldId}`,
  DELETE: (fieldId: string) => remove`/kivdata/fields/${fieldId}`,
  /** What else would change with the field. */
  DELETE_REFERENCES: (fieldId: string) => get<FieldReferences>`/kivdata/fields/${fieldId}/references`,
  EXPLAIN: (fieldId: string) => get<FieldReferences, { action?: string }>`/kivdata/fields/${fieldId}/explain`,
  CONVERT: (fieldId: string) =>
    put<ConversionResult, ConvertFieldRequest>`/kivdata/fields/${fieldId}/convert`,
  CHECK_CONVERSION: (fieldId: string) =>
    post<ConversionCheck, { target_type: string }>`/kivdata/fields/${fieldId}/convert/check`,
  PREVIEW_CONVERSION: (fieldId: string) =>
    post<ConversionPreview, PreviewConversionRequest>`/kivdata/fields/${fieldId}/convert/preview`,
} as const;

export interface FieldList {
  fields: TableField[];
  schema_version: number;
}

/** What people set for a field. */
type FieldSettings = Partial<
  Pick<
    TableField,
    "description" | "default_value" | "options" | "width" | "validation_rules" | "visibility_roles"
  >
>;

export interface CreateFieldRequest extends FieldSettings {
  table_id: string;
  /** The new field's id. Whoever makes the field may choose it: sent again, it answers the field that stands. */
  id?: string;
  name: string;
  field_type: string;
  /** On which side of `reference_field_id` the field goes; at the end without one. */
  insert_position?: "before" | "after";
  reference_field_id?: string;
}

export interface UpdateFieldRequest extends FieldSettings {
  name?: string;
  /** Set to make the field the primary one: that until then no longer is. */
  is_primary?: true;
  /** Refused with `SCHEMA_VERSION_CONFLICT` when the fields have changed since. */
  expected_schema_version?: number;
}

export interface FieldReferences {
  is_primary: boolean;
  /** The field of the other table that shows the same links. */
  symmetric_link: { table_id: string; table_name: string; field_id: string; field_name: string } | null;
  dependent_fields: { id: string; name: string }[];
  affected_views: { id: string; name: string; usage: FieldUsage[] }[];
  /** "complex": comes back without what hung on it elsewhere. */
  undo: "simple" | "complex";
}

export type FieldUsage = "filter" | "sort" | "group" | "config";

export interface ConvertFieldRequest {
  target_type: string;
  target_options?: FieldOptions;
  force?: boolean;
  async_mode?: boolean;
}

export interface ConversionResult {
  success: boolean;
  field: TableField;
  affected_records: number;
  /** How many cells couldn't be converted and are empty now. */
  cleared_count: number;
}

export interface ConversionCheck {
  can_convert: boolean;
  from_type: FieldType;
  to_type: string;
  error?: string;
}

export interface PreviewConversionRequest {
  target_type: string;
  target_options?: FieldOptions;
  sample_size?: number;
}

export interface ConversionPreview extends ConversionCheck {
  field_name: string;
  /** How many percent of the filled cells can be converted. */
  success_rate: number;
  cleared_count: number;
  samples: { record_id: string; before: CellValue | null; after: CellValue | null }[];
}
