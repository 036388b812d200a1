import { path } from "./path.ts";

/** Smart tables with their fields, views, records and history. */
export const TABLE = {
  LIST: "/kivdata/tables",
  CREATE: "/kivdata/tables",
  DETAIL: (tableId: string) => path`/kivdata/tables/${tableId}`,
  ARCHIVE: (tableId: string) => path`/kivdata/tables/${tableId}/archive`,
  RESTORE: (tableId: string) => path`/kivdata/tables/${tableId}/restore`,
  STATS: (tableId: string) => path`/kivdata/tables/${tableId}/stats`,
  LIST_BY_SPACE: (spaceId: string) => path`/kivdata/spaces/${spaceId}/tables`,
  CREATE_IN_SPACE: (spaceId: string) => path`/kivdata/spaces/${spaceId}/tables`,
} as const;

export const VIEW = {
  LIST: (tableId: string) => path`/kivdata/tables/${tableId}/views`,
  REORDER: (tableId: string) => path`/kivdata/tables/${tableId}/views/reorder`,
  CREATE: "/kivdata/views",
  DETAIL: (viewId: string) => path`/kivdata/views/${viewId}`,
  COLUMN_META: (viewId: string) => path`/kivdata/views/${viewId}/column-meta`,
  RECORDS: (viewId: string) => path`/kivdata/views/${viewId}/records`,
} as const;

export const RECORD = {
  LIST: (tableId: string) => path`/kivdata/tables/${tableId}/records`,
  CREATE: "/kivdata/records",
  DETAIL: (recordId: string) => path`/kivdata/records/${recordId}`,
  BULK_CREATE: "/kivdata/records/bulk-create",
  BULK_UPDATE: "/kivdata/records/bulk-update",
  BULK_DELETE: "/kivdata/records/bulk-delete",
} as const;

export const FIELD = {
  LIST: (tableId: string) => path`/kivdata/tables/${tableId}/fields`,
  BULK_CREATE: (tableId: string) => path`/kivdata/tables/${tableId}/fields/bulk-create`,
  REORDER: (tableId: string) => path`/kivdata/tables/${tableId}/fields/reorder`,
  CREATE: "/kivdata/fields",
  DETAIL: (fieldId: string) => path`/kivdata/fields/${fieldId}`,
  UPDATE: (fieldId: string) => path`/kivdata/fields/${fieldId}`,
  DELETE: (fieldId: string) => path`/kivdata/fields/${fieldId}`,
  /** What else would change with the field. */
  DELETE_REFERENCES: (fieldId: string) => path`/kivdata/fields/${fieldId}/references`,
  EXPLAIN: (fieldId: string) => path`/kivdata/fields/${fieldId}/explain`,
  CONVERT: (fieldId: string) => path`/kivdata/fields/${fieldId}/convert`,
  CHECK_CONVERSION: (fieldId: string) => path`/kivdata/fields/${fieldId}/convert/check`,
  PREVIEW_CONVERSION: (fieldId: string) => path`/kivdata/fields/${fieldId}/convert/preview`,
} as const;

export const LINK_FIELD = {
  LINKABLE_RECORDS: (tableId: string, fieldId: string) =>
    path`/kivdata/tables/${tableId}/link-fields/${fieldId}/records`,
  LINKABLE_FIELDS: (tableId: string, fieldId: string) =>
    path`/kivdata/tables/${tableId}/link-fields/${fieldId}/fields`,
} as const;

export const IMPORT_EXPORT = {
  STATS: (tableId: string) => path`/kivdata/tables/${tableId}/export/stats`,
  IMPORT_TEMPLATE: (tableId: string) => path`/kivdata/tables/${tableId}/import/template`,
  IMPORT_PREVIEW: "/kivdata/import/preview",
  IMPORT_CSV: "/kivdata/import/csv",
  IMPORT_EXCEL: "/kivdata/import/excel",
  IMPORT_JSON: "/kivdata/import/json",
  EXPORT_CSV: "/kivdata/export/csv",
  EXPORT_EXCEL: "/kivdata/export/excel",
  EXPORT_PDF: "/kivdata/export/pdf",
} as const;

export const UNDO_REDO = {
  UNDO: (tableId: string) => path`/kivdata/tables/${tableId}/undo`,
  REDO: (tableId: string) => path`/kivdata/tables/${tableId}/redo`,
  TABLE_HISTORY: (tableId: string) => path`/kivdata/tables/${tableId}/history`,
  RECORD_HISTORY: (recordId: string) => path`/kivdata/records/${recordId}/history`,
  RECORD_SNAPSHOT: (recordId: string, historyId: string) =>
    path`/kivdata/records/${recordId}/history/${historyId}/snapshot`,
  RESTORE_RECORD: (recordId: string) => path`/kivdata/records/${recordId}/restore`,
} as const;
