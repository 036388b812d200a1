import type { FieldType } from "../../tables/fieldTypes.ts";
import type { DecimalSign } from "../../tables/numberText.ts";
import type { FilterLogic } from "../../tables/model.ts";
import type { DayWriting } from "../../tables/writtenDays.ts";
import { get, path, post } from "../path.ts";
import type { ViewRecordsQuery } from "./views.ts";

export const IMPORT_EXPORT = {
  /** How much an export of this would hold. */
  STATS: (tableId: string) => get<ExportStats, ExportStatsQuery>`/kivdata/tables/${tableId}/export/stats`,
  /** The same for any number of chosen records. */
  SELECTION_STATS: (tableId: string) =>
    post<ExportStats, ExportSelection>`/kivdata/tables/${tableId}/export/stats`,
  /** A file to fill in and import; `?file_format=csv` or `json`. */
  IMPORT_TEMPLATE: (tableId: string) => path`/kivdata/tables/${tableId}/import/template`,
  /** A form with `file`, `table_id`, and where they are wanted `file_type`, `preview_rows` and `sheet_name`. */
  IMPORT_PREVIEW: post<ImportPreview, FormData>`/kivdata/import/preview`,
  IMPORT_CSV: post<ImportResult, ImportTextRequest & { csv_content: string }>`/kivdata/import/csv`,
  /**
   * A form with `file`, `table_id` and the members of `ImportOptions` as text. Any kind of file that can be imported
   * is taken: its first bytes say what it is.
   */
  IMPORT_EXCEL: post<ImportResult, FormData>`/kivdata/import/excel`,
  IMPORT_JSON: post<ImportResult, ImportTextRequest & { json_content: string }>`/kivdata/import/json`,
  /**
   * Imports a file, for agents, with the file itself as body. Its `name` and the `ImportOptions` stand in the address.
   */
  IMPORT_FILE: (tableId: string) => post<ImportResult>`/kivdata/tables/${tableId}/import/file`,
  /** Shows what importing a file would do, without doing it; for a new table without `table_id`. */
  PREVIEW_FILE: post<ImportPreview>`/kivdata/import/file-preview`,
  /** Exports a table; this and the next take an `ExportRequest` and answer the file. */
  EXPORT_CSV: path`/kivdata/export/csv`,
  /** Exports a list of records, each by the names of its fields. */
  EXPORT_JSON: path`/kivdata/export/json`,
  EXPORT_EXCEL: path`/kivdata/export/excel`,
  /** Refuses more records than `TABLE_LIMITS.printed`. */
  EXPORT_PDF: path`/kivdata/export/pdf`,
} as const;

/** All records of the table, unless a view, a query or ids say which. */
export interface ExportSelection {
  view_id?: string;
  /** What the view would be asked with. */
  query?: ViewRecordsQuery;
  /** The chosen records, which come in the view's order. */
  record_ids?: string[];
}

export interface ExportRequest extends ExportSelection {
  table_id: string;
  /** The fields in this order; without any, those that the view shows. */
  field_ids?: string[];
  /** Whether the fields' names stand above the records; so unless this is false. */
  include_headers?: boolean;
  sheet_name?: string;
  /** The decimal sign of a CSV. With decimal commas, semicolons stand between the cells. */
  decimal_sign?: DecimalSign;
  orientation?: "portrait" | "landscape";
  title?: string;
}

/** What to count, as text: ids with commas between them, the others as JSON. */
export interface ExportStatsQuery {
  record_ids?: string;
  view_id?: string;
  filters?: string;
  sorts?: string;
  groups?: string;
  filter_logic?: FilterLogic;
}

export interface ExportStats {
  record_count: number;
  field_count: number;
  /** The number of records in the whole table. */
  total_records: number;
}

export interface ImportOptions {
  /** Whether to leave out the rows that can't be written; else one of them ends the import, and nothing was written. */
  skip_errors?: boolean;
  /** Whether to change records with the same value in this field, and make the others. */
  update_existing?: boolean;
  /** The id or name of the field that tells records apart. */
  primary_key_field?: string;
  /** Whether columns that no field is like become new fields; they do unless this is false. */
  auto_create_missing_fields?: boolean;
  /** The sheet to import; without it, the first one that isn't hidden. */
  sheet_name?: string;
  /** The encoding of a text, as `TextDecoder` names it. Without it, its letters tell. */
  encoding?: string;
  /** The preview's as the person has changed it. Without it, columns go where their names say. In forms as JSON. */
  field_mapping?: ImportColumn[];
}

export type ImportTextRequest = ImportOptions & { table_id: string };

/** Where a column of the file goes. */
export interface ImportColumn {
  /** The column's place in the file, from 0. */
  index: number;
  /** What stands above the column, or what it is called in its place. */
  name: string;
  /** The field that the column fills; null for a new one. */
  field_id: string | null;
  /** The type of a new field, as the column's cells suggest it. */
  field_type: FieldType;
  /** Whether the column stays out. */
  is_skipped: boolean;
  /** How its numbers or days are written, where that isn't plain. Goes back as it came. */
  writing?: CellWriting;
  /** How the column's numbers show in the file, and so in a new field. Goes back as it came. */
  form?: NumberForm;
  /** The column's first filled cells. */
  samples: string[];
}

export interface NumberForm {
  /** Set for numbers such as "1234567". */
  grouping?: false;
  /** Set where all have two, as in "12.50". */
  decimals?: 2;
  /** The sign or code beside amounts. */
  currency?: string;
}

/** How the file writes numbers and days: "1.234,5", "31/1/2027", "1/31/2027". */
export type CellWriting = "decimal_comma" | DayWriting;

export interface ImportPreview {
  stats: { total_rows: number; preview_rows: number; field_count: number };
  field_mapping: ImportColumn[];
  validation_issues: ImportIssue[];
  /** The first rows as text, cell by cell. */
  rows: string[][];
  /** The names of a workbook's sheets that aren't hidden. */
  sheet_names: string[];
  sheet_name: string | null;
  /** The encoding of a text, as `TextDecoder` names it. */
  encoding: string | null;
}

export type ImportIssueType =
  /** A value doesn't fit its field. */
  | "invalid_value"
  /** A name fits nobody and no record, or several. */
  | "unknown_name"
  /** The cell is empty by which records are known again, or its value stood in an earlier row. */
  | "missing_key"
  | "duplicate_key"
  /** Something in the file itself, such as a formula without a result. */
  | "file"
  /** The total below a list, which is no record. */
  | "total"
  /** The table didn't take the record, as when somebody has deleted it meanwhile. */
  | "refused";

export interface ImportIssue {
  type: ImportIssueType;
  /** The row with the problem as the file's own program counts it, from 1. */
  row?: number;
  field_name?: string;
  /** What is wrong, in the person's language. */
  message: string;
}

/** The result of an import. It has failed when nothing was created or updated and there are errors. */
export interface ImportResult {
  created_count: number;
  updated_count: number;
  skipped_count: number;
  /** What went wrong, in short; "" when nothing did. */
  error_summary: string;
  /** The first 1,000. */
  errors: ImportIssue[];
}
