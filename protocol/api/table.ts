import type { FileAddresses } from "../fileAddresses.ts";
import type { CellErrorCode, CellErrorParams } from "../tables/cells.ts";
import type { FieldType } from "../tables/fieldTypes.ts";
import type {
  CellValue,
  ColumnMeta,
  FieldOptions,
  FilterLogic,
  FilterRule,
  SortRule,
  TableField,
  TableInfo,
  TableRecord,
  TableView,
  ViewConfig,
  ViewType,
} from "../tables/model.ts";
import type { StatisticFunction } from "../tables/statistics.ts";
import type {
  CommentPage,
  CommentQuery,
  CommentRecord,
  CreateCommentRequest,
  MentionCandidateRecord,
  ThreadStatus,
} from "./comment.ts";
import { get, patch, path, post, put, remove } from "./path.ts";

/**
 * Smart tables with their fields, views, records and history. Trash, folders and sharing are those of all resources.
 * Cells go by field id; requests with `fieldKeyType` "name" may name the fields instead.
 */
export const TABLE = {
  LIST: get<TableList, TableListQuery>`/kivdata/tables`,
  CREATE: post<TableInfo, CreateTableRequest>`/kivdata/tables`,
  DETAIL: (tableId: string) => get<TableInfo>`/kivdata/tables/${tableId}`,
  UPDATE: (tableId: string) => patch<TableInfo, UpdateTableRequest>`/kivdata/tables/${tableId}`,
  /** Into the trash. */
  DELETE: (tableId: string) => remove`/kivdata/tables/${tableId}`,
  ARCHIVE: (tableId: string) => post`/kivdata/tables/${tableId}/archive`,
  RESTORE: (tableId: string) => post`/kivdata/tables/${tableId}/restore`,
  STATS: (tableId: string) => get<TableStats>`/kivdata/tables/${tableId}/stats`,
  /** Whether and how the table is edited together (`protocol/tables/liveTable.ts`). */
  COLLAB_AUTH: (tableId: string) => get<CollabAuthPreflight>`/collab/v1/table/${tableId}/auth`,
  LIST_BY_SPACE: (spaceId: string) =>
    get<TableList, { organization_id?: string }>`/kivdata/spaces/${spaceId}/tables`,
  CREATE_IN_SPACE: (spaceId: string) =>
    post<TableInfo, CreateTableRequest>`/kivdata/spaces/${spaceId}/tables`,
} as const;

export const VIEW = {
  LIST: (tableId: string) => get<{ views: TableView[] }>`/kivdata/tables/${tableId}/views`,
  REORDER: (tableId: string) =>
    post<
      null,
      { view_orders: { view_id: string; order: number }[] }
    >`/kivdata/tables/${tableId}/views/reorder`,
  CREATE: post<TableView, CreateViewRequest>`/kivdata/views`,
  UPDATE: (viewId: string) => patch<TableView, UpdateViewRequest>`/kivdata/views/${viewId}`,
  DELETE: (viewId: string) => remove`/kivdata/views/${viewId}`,
  /** Merged into what stands, field by field. */
  COLUMN_META: (viewId: string) =>
    patch<TableView, { column_meta: Record<string, ColumnMeta> }>`/kivdata/views/${viewId}/column-meta`,
  RECORDS: (viewId: string) => post<ViewRecordsResponse, ViewRecordsQuery>`/kivdata/views/${viewId}/records`,
  STATISTICS: (viewId: string) =>
    post<ViewStatistics, ViewStatisticsRequest>`/kivdata/views/${viewId}/statistics`,
} as const;

export const RECORD = {
  LIST: (tableId: string) => get<RecordList, RecordListQuery>`/kivdata/tables/${tableId}/records`,
  CREATE: post<CreatedRecord, CreateRecordRequest>`/kivdata/records`,
  DETAIL: (recordId: string) => get<TableRecord>`/kivdata/records/${recordId}`,
  DELETE: (recordId: string) => remove<WriteVersions>`/kivdata/records/${recordId}`,
  BULK_CREATE: post<BulkAnswer, BulkCreateRequest>`/kivdata/records/bulk-create`,
  BULK_UPDATE: post<BulkAnswer, BulkUpdateRequest>`/kivdata/records/bulk-update`,
  BULK_DELETE: post<BulkAnswer, BulkDeleteRequest>`/kivdata/records/bulk-delete`,
  CREATE_SUB_RECORD: post<SubRecordAnswer, CreateSubRecordRequest>`/kivdata/records/sub-record`,
  MOVE: post<BulkAnswer, MoveRecordsRequest>`/kivdata/records/move`,
  /** The first one tells how many there are. */
  SEARCH: (tableId: string) =>
    post<(SearchTotal | SearchHit)[], SearchRecordsRequest>`/kivdata/tables/${tableId}/records/search`,
  SEARCH_COUNT: (tableId: string) =>
    post<
      { count: number },
      Omit<SearchRecordsRequest, "skip" | "take">
    >`/kivdata/tables/${tableId}/records/search-count`,
} as const;

/** Whoever may read a table may comment on its records. */
export const RECORD_COMMENT = {
  LIST: (tableId: string, recordId: string) =>
    get<CommentPage, CommentQuery>`/kivdata/tables/${tableId}/records/${recordId}/comments`,
  CREATE: (tableId: string, recordId: string) =>
    post<CommentRecord, CreateCommentRequest>`/kivdata/tables/${tableId}/records/${recordId}/comments`,
  DELETE: (tableId: string, recordId: string, commentId: string) =>
    remove`/kivdata/tables/${tableId}/records/${recordId}/comments/${commentId}`,
  THREAD_STATUS: (tableId: string, recordId: string, threadId: string) =>
    patch<
      null,
      { status: ThreadStatus }
    >`/kivdata/tables/${tableId}/records/${recordId}/comment-threads/${threadId}/status`,
  /** Members of the organisation; those who may read the table come first. */
  MENTION_CANDIDATES: (tableId: string, recordId: string) =>
    get<
      { candidates: MentionCandidateRecord[] },
      { q?: string; limit?: number }
    >`/kivdata/tables/${tableId}/records/${recordId}/comment-mention-candidates`,
  /** Of up to 200 records at once, their ids with commas between them. */
  COUNTS: (tableId: string) =>
    get<
      { thread_counts: Record<string, number> },
      { record_ids: string; status?: ThreadStatus }
    >`/kivdata/tables/${tableId}/record-comment-counts`,
} as const;

/** For agents. */
export const TABLE_QUERY = {
  /** Only reads, over all tables that the person may read; each by its name. */
  SQL: post<SqlAnswer, SqlRequest>`/kivdata/sql`,
  /** First answers what would change, and a token; with that it does it. */
  UPDATE_BY_FILTER: (tableId: string) =>
    post<UpdateByFilterAnswer, UpdateByFilterRequest>`/kivdata/tables/${tableId}/records/update-by-filter`,
} as const;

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

export const LINK_FIELD = {
  LINKABLE_RECORDS: (tableId: string, fieldId: string) =>
    get<LinkableRecords, LinkableRecordsQuery>`/kivdata/tables/${tableId}/link-fields/${fieldId}/records`,
  LINKABLE_FIELDS: (tableId: string, fieldId: string) =>
    get<{
      fields: TableField[];
      views: TableView[];
    }>`/kivdata/tables/${tableId}/link-fields/${fieldId}/fields`,
} as const;

export const IMPORT_EXPORT = {
  /** How much an export of this would hold. */
  STATS: (tableId: string) => get<ExportStats, ExportStatsQuery>`/kivdata/tables/${tableId}/export/stats`,
  /** The same for any number of chosen records. */
  SELECTION_STATS: (tableId: string) =>
    post<ExportStats, ExportSelection>`/kivdata/tables/${tableId}/export/stats`,
  /** Answers the file, by `?file_format=csv` or `json`. */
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
  /** For agents, with the file itself as body. Its `name` and the `ImportOptions` stand in the address. */
  IMPORT_FILE: (tableId: string) => post<ImportResult>`/kivdata/tables/${tableId}/import/file`,
  /** The same without importing it; for a new table without `table_id`. */
  PREVIEW_FILE: post<ImportPreview>`/kivdata/import/file-preview`,
  /** These take an `ExportRequest` and answer the file. */
  EXPORT_CSV: path`/kivdata/export/csv`,
  EXPORT_EXCEL: path`/kivdata/export/excel`,
  /** Refuses more records than `TABLE_LIMITS.printed`. */
  EXPORT_PDF: path`/kivdata/export/pdf`,
} as const;

export const UNDO_REDO = {
  /** The person's own last change. */
  UNDO: (tableId: string) => post<UndoAnswer>`/kivdata/tables/${tableId}/undo`,
  REDO: (tableId: string) => post<UndoAnswer>`/kivdata/tables/${tableId}/redo`,
  STACKS: (tableId: string) => get<UndoStacks>`/kivdata/tables/${tableId}/undo-stacks`,
  /** The latest first. Of what was done at once the last 50 changes come along; `group_count` tells how many there are. */
  TABLE_HISTORY: (tableId: string) => get<HistoryPage, HistoryQuery>`/kivdata/tables/${tableId}/history`,
  /** Also of a deleted record: the first one then tells who deleted it. */
  RECORD_HISTORY: (recordId: string) => get<HistoryPage, HistoryQuery>`/kivdata/records/${recordId}/history`,
  /** The record as it was once this had been done. */
  RECORD_SNAPSHOT: (recordId: string, historyId: string) =>
    get<{ snapshot: TableRecord }>`/kivdata/records/${recordId}/history/${historyId}/snapshot`,
  RESTORE_RECORD: (recordId: string) =>
    post<{ changed_fields: number }, { history_id: string }>`/kivdata/records/${recordId}/restore`,
  /** The table as it was once this had been done. */
  TABLE_SNAPSHOT: (tableId: string, historyId: string) =>
    get<TableSnapshot>`/kivdata/tables/${tableId}/history/${historyId}/snapshot`,
} as const;

/** States of a table that somebody has given a name. Everything else stands in its history. */
export const TABLE_VERSION = {
  LIST: (tableId: string) => get<{ versions: SavedVersion[] }>`/kivdata/tables/${tableId}/versions`,
  SAVE: (tableId: string) => post<SavedVersion, SaveVersionRequest>`/kivdata/tables/${tableId}/versions`,
  UPDATE: (tableId: string, versionId: string) =>
    patch<SavedVersion, { name: string }>`/kivdata/tables/${tableId}/versions/${versionId}`,
  DELETE: (tableId: string, versionId: string) => remove`/kivdata/tables/${tableId}/versions/${versionId}`,
  /** Writes what stood there then, as a change of its own. */
  RESTORE: (tableId: string) =>
    post<
      { changed_records: number },
      { history_id: string } | { version_id: string }
    >`/kivdata/tables/${tableId}/restore-version`,
} as const;

// ---- Tables

export interface TableList {
  tables: TableInfo[];
}

export interface TableListQuery {
  /** Those of all organizations without it. */
  organization_id?: string;
  /** There are none; taken for those who ask. */
  include_system?: boolean;
  /** Its tables come first. */
  current_space_id?: string;
}

export interface CreateTableRequest {
  organization_id: string;
  space_id?: string | null;
  collection_id?: string | null;
  name: string;
  icon?: string;
  description?: string;
  /** Beside the title also a choice, a date and a person. */
  use_default_fields?: boolean;
}

export type UpdateTableRequest = Partial<Pick<TableInfo, "name" | "icon" | "description">>;

export interface CollabAuthPreflight {
  /** False for those who read it only through a document: they don't take part. */
  authorized: boolean;
  /** "people": its records go by requests, and people only see each other. */
  collab_mode: "records" | "people" | null;
  /** Why not "records". */
  reason: "table_too_large" | "restricted_fields" | "archived" | "embedded" | null;
  visible_field_count: number;
  total_field_count: number;
  hidden_field_count: number;
  /** Of those in the records, which name no addresses there; good for a day. Only for "records". */
  files?: FileAddresses;
}

export interface TableStats {
  record_count: number;
  field_count: number;
  view_count: number;
}

// ---- Fields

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
  /** Whoever makes a field may make its id: sent again, it answers the field that stands. */
  id?: string;
  name: string;
  field_type: string;
  /** Beside `reference_field_id`; at the end without one. */
  insert_position?: "before" | "after";
  reference_field_id?: string;
}

export interface UpdateFieldRequest extends FieldSettings {
  name?: string;
  /** Only true: the field that was it until then no longer is. */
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
  /** Cells that couldn't be converted and are empty now. */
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
  /** Percent of the filled cells. */
  success_rate: number;
  cleared_count: number;
  samples: { record_id: string; before: CellValue | null; after: CellValue | null }[];
}

// ---- Views

export interface CreateViewRequest extends UpdateViewRequest {
  table_id: string;
  name: string;
}

/** What is missing stays as it is. A locked view takes `is_locked` alone. */
export type UpdateViewRequest = Partial<
  Pick<
    TableView,
    | "name"
    | "view_type"
    | "description"
    | "filters"
    | "filter_logic"
    | "sorts"
    | "groups"
    | "visible_fields"
    | "field_order"
    | "column_meta"
    | "is_shared"
    | "is_locked"
  >
> & {
  /** Replaces the whole. Its `filter_logic` counts before the one beside it. */
  config?: ViewConfig;
};

/** What is missing is as the view has it. */
export interface ViewRecordsQuery {
  page?: number;
  page_size?: number;
  /** Of a calendar: "2027-01-01,2027-01-31". */
  date_range?: string;
  /** Which cells come along; an empty list answers ids alone, up to 10,000 a page. */
  fields?: string | string[];
  since_version?: number;
  only_delta?: boolean;
  filters?: FilterRule[];
  filter_logic?: FilterLogic;
  groups?: SortRule[];
  sorts?: SortRule[];
  search?: string;
  search_field_ids?: string | string[];
  search_hide_not_match_rows?: boolean;
  /** Of a board. */
  per_group_limit?: number;
  group_offsets?: Record<string, number>;
  field_key_type?: FieldKeyType;
  /** Paths (`groupPath`) whose records are left out of the pages, not of the counts. */
  skip_groups?: string[];
  /** Answers the page that holds this record. */
  around?: string;
}

export type FieldKeyType = "id" | "name";

export interface ViewRecordsResponse {
  view: Pick<TableView, "id" | "name" | "view_type" | "config">;
  /** Of a calendar: a record for each of its days. */
  records: TableRecord[] | CalendarOccurrence[];
  total: number;
  matched_total?: number;
  page: number;
  page_size: number;
  latest_version: number;
  has_changes: boolean;
  /** Only what has changed since the version asked for; false when a full first page came instead. */
  delta: boolean;
  delta_total?: number;
  /** Gone since, or no longer matching. */
  deleted_record_ids?: string[];
  metadata?: ViewRecordsMetadata;
}

export interface ViewRecordsMetadata {
  view_type?: ViewType;
  /** Of the record asked `around`, among all rows; null when the view hides it. */
  around_index?: number | null;
  /** Of a board its columns, else the groups as a tree. */
  groups?: KanbanColumn[] | GroupTree;
  group_by_field?: string | null;
  date_field?: string;
  end_date_field?: string;
  date_range?: string;
  pagination_unit?: "record";
  occurrence_count?: number;
  date_bounds?: { min: string; max: string } | null;
  /** Of a calendar or board that isn't set up yet. */
  needs_configuration?: boolean;
  missing_fields?: string[];
  sub_records?: { tree_data: Record<string, TreePlace>; root_count: number };
}

export interface GroupTree {
  fields: SortRule[];
  nodes: GroupNode[];
}

export interface GroupNode {
  group_value: CellValue | null;
  count: number;
  children?: GroupNode[];
}

export interface KanbanColumn {
  group_value: string | null;
  group_label: string;
  count: number;
  records: TableRecord[];
  offset: number;
  per_group_limit: number;
  has_more: boolean;
  color: string | null;
}

export interface TreePlace {
  /** 0 for those that hang below nothing. */
  depth: number;
  has_children: boolean;
  parent_id: string | null;
}

export interface CalendarOccurrence {
  date: string;
  record: TableRecord;
  is_start: boolean;
  is_end: boolean;
  span_total_days: number;
  occurrence_index: number;
  /** The end lay before the start. */
  dirty: boolean;
  /** Longer than a calendar shows. */
  truncated: boolean;
}

export interface ViewStatisticsRequest {
  query?: ViewRecordsQuery;
  columns: { field_id: string; func: StatisticFunction }[];
  by_group?: boolean;
}

export interface ViewStatistics {
  /** By field id. */
  values: Record<string, StatisticValue>;
  /** By the group's path, then by field id. */
  groups?: Record<string, Record<string, StatisticValue>>;
}

export type StatisticValue = number | string | null;

// ---- Records

export interface RecordListQuery {
  page?: number;
  /** At most 500. */
  page_size?: number;
  search?: string;
  sort_by?: string;
  sort_order?: "asc" | "desc";
  /** Field ids with commas between them. */
  fields?: string;
  field_key_type?: FieldKeyType;
  since_version?: number;
  only_delta?: boolean;
}

export type RecordList = Pick<
  ViewRecordsResponse,
  "total" | "page" | "page_size" | "latest_version" | "deleted_record_ids"
> & { records: TableRecord[]; matched_total: number; delta?: boolean };

/** Every write makes the table's version one higher. Who doesn't hold the previous one asks for what is missing. */
export interface WriteVersions {
  latest_version: number;
  previous_version: number;
}

/** `fields` and `data` mean the same; the first one that is given counts. */
interface SentCells {
  fields?: Record<string, unknown>;
  data?: Record<string, unknown>;
}

/** Where new or moved records go; at the end without an anchor. */
export interface OrderContext {
  anchor_record_id?: string;
  position?: "before" | "after";
  /** Of the group in which they are made, by field id: they get these where they have none of their own. */
  group_values?: Record<string, unknown>;
}

export interface CreateRecordRequest extends SentCells {
  table_id: string;
  /** Whoever makes a record makes its id: sent again, it answers the record that stands. */
  id?: string;
  fieldKeyType?: FieldKeyType;
  order_context?: OrderContext;
  operation_group_id?: string;
}

export type CreatedRecord = TableRecord & WriteVersions;

export interface BulkCreateRequest {
  table_id: string;
  /** The cells of each. */
  records: Record<string, unknown>[];
  /** One for each of `records`. */
  record_ids?: string[];
  fieldKeyType?: FieldKeyType;
  order_context?: OrderContext;
  /** What belongs together is undone together. */
  operation_group_id?: string;
}

export interface BulkUpdateRequest {
  /** Refused when the records are in another one. */
  table_id?: string;
  updates: (SentCells & {
    record_id: string;
    /** The cells as they were when the person began: others' changes since are told as conflicts. */
    base_snapshot?: Record<string, unknown>;
  })[];
  field_key_type?: FieldKeyType;
  operation_group_id?: string;
}

export interface BulkDeleteRequest {
  /** Refused when the records are in another one. */
  table_id?: string;
  record_ids: string[];
  operation_group_id?: string;
}

export interface MoveRecordsRequest {
  table_id: string;
  record_ids: string[];
  anchor_record_id?: string;
  position?: "before" | "after";
  /** Null: below none. Missing: below the same as before. */
  parent_record_id?: string | null;
  parent_field_id?: string;
  operation_group_id?: string;
}

export interface BulkAnswer extends WriteVersions {
  success_count: number;
  errors: RecordRefusal[];
  records: TableRecord[];
  conflicts: CellConflict[];
  deleted_record_ids: string[];
  failed_record_ids: string[];
}

/** Why nothing of a record was written. */
export interface RecordRefusal {
  /** Missing for a new one without an id. */
  record_id?: string;
  /** Its place in the request. */
  index: number;
  field_id?: string;
  code: CellErrorCode | TableErrorCode;
  params?: CellErrorParams;
  message: string;
}

/** Somebody else had written into the cell meanwhile. The last word counts; the other one is in the history. */
export interface CellConflict {
  record_id: string;
  field_id: string;
  base: unknown;
  current: CellValue | null;
  written: CellValue | null;
}

export interface CreateSubRecordRequest extends SentCells {
  table_id: string;
  parent_record_id: string;
  /** The link field by which they hang together; made when there is none. */
  parent_field_id?: string;
  id?: string;
  fieldKeyType?: FieldKeyType;
  operation_group_id?: string;
}

export interface SubRecordAnswer extends WriteVersions {
  record: TableRecord;
  parent_field_id: string;
}

export interface SearchRecordsRequest {
  search: string;
  field_id?: string;
  hide_not_match_row?: boolean;
  view_id?: string;
  /** What the view would be asked with. */
  query?: ViewRecordsQuery;
  skip?: number;
  take?: number;
}

export interface SearchTotal {
  __meta: true;
  total_count: number;
}

export interface SearchHit {
  id: string;
  field_id: string;
  /** Its row in the view. */
  index: number;
}

// ---- Linked records

export interface LinkableRecordsQuery {
  search?: string;
  search_field_id?: string;
  /** With commas between them, like all lists here. */
  search_field_ids?: string;
  page?: number;
  page_size?: number;
  exclude_record_id?: string;
  selected_record_ids?: string;
  only_selected?: boolean;
}

export interface LinkableRecords {
  records: LinkableRecord[];
  total: number;
}

export interface LinkableRecord {
  id: string;
  title: string;
  /** Those that the link field shows; none for whoever may not read the other table. */
  fields: TableRecord["fields"];
}

// ---- Comments

/**
 * Reaches all who have the table open, beside its shared document (`onStatelessEvent`), whenever somebody has commented,
 * resolved or deleted.
 */
export const RECORD_COMMENT_MESSAGE = "table.comment.changed";

export interface RecordCommentMessage {
  type: typeof RECORD_COMMENT_MESSAGE;
  record_id: string;
  comment_id: string;
  action: "created" | "updated" | "deleted";
}

// ---- Files

/** All records of the table, unless a view, a query or ids say which. */
export interface ExportSelection {
  view_id?: string;
  /** What the view would be asked with. */
  query?: ViewRecordsQuery;
  /** They come in the view's order. */
  record_ids?: string[];
}

export interface ExportRequest extends ExportSelection {
  table_id: string;
  /** In this order; without any, those that the view shows. */
  field_ids?: string[];
  /** Unless this is false. */
  include_headers?: boolean;
  sheet_name?: string;
  orientation?: "portrait" | "landscape";
  title?: string;
}

/** As text: ids with commas between them, the others as JSON. */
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
  /** Of the whole table. */
  total_records: number;
}

export interface ImportOptions {
  /** Leaves out the rows that can't be written; else one of them ends it, and nothing was written. */
  skip_errors?: boolean;
  /** Records with the same value in this field are changed, others made. */
  update_existing?: boolean;
  /** Its id or name. */
  primary_key_field?: string;
  /** For columns that no field is like; unless this is false. */
  auto_create_missing_fields?: boolean;
  /** The first one that isn't hidden without it. */
  sheet_name?: string;
  /** The preview's as the person has changed it. Without it, columns go where their names say. In forms as JSON. */
  field_mapping?: ImportColumn[];
}

export type ImportTextRequest = ImportOptions & { table_id: string };

/** Where a column of the file goes. */
export interface ImportColumn {
  /** Its place in the file, from 0. */
  index: number;
  /** What stands above it, or what it is called in its place. */
  name: string;
  /** The field that it fills; null for a new one. */
  field_id: string | null;
  /** Of a new field, as its cells suggest it. */
  field_type: FieldType;
  /** Stays out. */
  is_skipped: boolean;
  /** How its numbers or days are written, where that isn't plain. Goes back as it came. */
  writing?: CellWriting;
  /** Its first filled cells. */
  samples: string[];
}

/** "1.234,5", "31/1/2027", "1/31/2027". */
export type CellWriting = "decimal_comma" | "day_first" | "month_first";

export interface ImportPreview {
  stats: { total_rows: number; preview_rows: number; field_count: number };
  field_mapping: ImportColumn[];
  validation_issues: ImportIssue[];
  /** The first rows as text, cell by cell. */
  rows: string[][];
  /** Of a workbook, those that aren't hidden. */
  sheet_names: string[];
  sheet_name: string | null;
}

export type ImportIssueType =
  /** A value doesn't fit its field. */
  | "invalid_value"
  /** Nobody and no record has this name, or several have. */
  | "unknown_name"
  /** By which field records are known again: nothing stands there, or it stood in an earlier row. */
  | "missing_key"
  | "duplicate_key"
  /** Something in the file itself, such as a formula without a result. */
  | "file"
  /** The table didn't take the record, as when somebody has deleted it meanwhile. */
  | "refused";

export interface ImportIssue {
  type: ImportIssueType;
  /** As the file's own program counts them, from 1. */
  row?: number;
  field_name?: string;
  /** In the person's language. */
  message: string;
}

/** It has failed when nothing was created or updated and there are errors. */
export interface ImportResult {
  created_count: number;
  updated_count: number;
  skipped_count: number;
  /** "" when nothing went wrong. */
  error_summary: string;
  /** The first 1,000. */
  errors: ImportIssue[];
}

// ---- Queries of agents

export interface SqlRequest {
  organization_id: string;
  sql: string;
  /** What stands in the table `selection`. */
  selection?: { table_id: string; record_ids: string[] };
}

export interface SqlAnswer {
  columns: string[];
  rows: (string | number | null)[][];
  total_rows: number;
}

export interface UpdateByFilterRequest {
  /** Their fields by id or name. */
  filters: FilterRule[];
  filter_logic?: FilterLogic;
  /** By field name. */
  data: Record<string, unknown>;
  confirm_token?: string;
}

export interface UpdateByFilterAnswer {
  matched_total: number;
  /** Their cells by the names of their fields. */
  sample_records: TableRecord[];
  /** Begins with the number of records. */
  confirm_token?: string;
  /** Other records match than when the token was given. */
  drift_warning?: boolean;
  updated_count?: number;
  /** Why some stayed as they were. */
  errors?: { record_id: string; reason: string }[];
}

// ---- History

export type HistoryQuery = {
  cursor?: string;
  /** Of what was done at once; 50 without it. */
  limit?: number;
  /** Also what was taken back; true without it. */
  include_undone?: boolean;
  only_my_operations?: boolean;
};

export interface HistoryPage {
  operations: HistoryOperation[];
  /** How often something was done: entries of the list, not operations. */
  total: number;
  next_cursor: string | null;
}

/** One change of a record, or of the fields, as the history tells it. */
export interface HistoryOperation {
  id: string;
  /** Null for a change that concerns no record, or all that a file brought. */
  record_id: string | null;
  /** As it is called now, or was at last. */
  record_title: string | null;
  created_at: string;
  /** Shared by all that one person or agent did at once. */
  operation_group_id: string | null;
  /** How many records and fields that changed. */
  group_count: number;
  user: { id: string; name: string };
  action: string;
  /** The action in words. */
  action_display: string;
  is_undone: boolean;
  editor_type: "user" | "agent" | "system";
  agent_name: string | null;
  /** Only for the person whose conversation it is. */
  agent_run_id: string | null;
  items: HistoryItem[];
}

export interface HistoryItem {
  /** Of the field whose cell has changed; "field:" and its id when the field itself has. */
  field_key: string;
  field_name: string | null;
  field_type: string | null;
  /** A cell's value, or the settings of the field; missing when there was none. */
  before?: unknown;
  after?: unknown;
}

export interface TableSnapshot {
  /** As they were. */
  fields: TableField[];
  /** The first 500, and among them those that this very change deleted. */
  records: TableRecord[];
  total: number;
  truncated: boolean;
  /** Of `records`: what this change deleted. */
  deleted_record_ids: string[];
}

export interface SavedVersion {
  id: string;
  name: string;
  /** Of the last change in it, by which its snapshot is read. */
  history_id: string;
  snapshot_at: string;
  created_at: string;
  created_by: { id: string; name: string };
}

export interface SaveVersionRequest {
  name: string;
  /** Keeps that state in place of the present one. */
  history_id?: string;
}

// ---- Undo

export interface UndoAnswer extends WriteVersions {
  /** False when there was nothing to take back. */
  done: boolean;
  action: string | null;
  operation_group_id: string | null;
  /** Cells that somebody has changed since, and that stayed. */
  skipped: { record_id: string; field_id: string }[];
  restorable_fields: string[];
  unrestorable_fields: string[];
}

export interface UndoStacks {
  can_undo: boolean;
  can_redo: boolean;
  next_undo: string | null;
  next_redo: string | null;
}

// ---- What windows hear, on the table's topic

export const TABLE_TOPIC_PREFIX = "table.events";
export const tableTopic = (tableId: string) => `${TABLE_TOPIC_PREFIX}.${tableId}`;

export const TABLE_EVENT = {
  DELTA: "table.events.delta",
  FIELD: "table.events.field",
  VIEW: "table.events.view",
  IMPORT: "table.events.import",
} as const;

export interface TableDeltaPayload extends WriteVersions {
  table_id: string;
  action: RecordsAction;
  /** Missing when there are more than 50, or when some people may not see all fields: windows then ask. */
  records?: TableRecord[];
  record_ids: string[];
  operation_group_id: string | null;
  metadata: { total: number };
}

export type RecordsAction =
  | "records.created"
  | "records.updated"
  | "records.deleted"
  | "records.reordered"
  /** Several of these at once, or more than can be named. */
  | "records.changed";

export interface TableFieldPayload {
  table_id: string;
  action: "created" | "updated" | "deleted" | "reordered" | "converted";
  field_ids: string[];
}

export interface TableViewPayload {
  table_id: string;
}

export interface TableImportPayload {
  table_id: string;
  processed: number;
  total: number;
  percentage: number;
  stage: ImportStage;
}

/** "reading" the file and checking its rows; "undoing" what was written of an import that came to nothing. */
export type ImportStage = "reading" | "writing" | "undoing" | "done";

/** Beside what all requests and all resources may be refused with. */
type TableErrorCode =
  | "FIELD_TYPE_UNSUPPORTED"
  | "FIELD_NAME_TAKEN"
  | "FIELD_IS_PRIMARY"
  | "FIELD_CANNOT_BE_PRIMARY"
  | "SCHEMA_VERSION_CONFLICT"
  | "LAST_VIEW"
  | "VIEW_LOCKED"
  | "TABLE_FULL"
  | "TABLE_LIMIT"
  | "TABLE_ARCHIVED"
  | "RECORD_GONE"
  | "FIELD_GONE"
  /** Of a cell: it isn't the table's, nor of whoever writes. */
  | "FILE_GONE"
  | "RECORD_ID_TAKEN"
  | "PARENT_DEPTH"
  | "PARENT_CYCLE"
  /** Of a linked record or a person. */
  | "NAME_UNKNOWN"
  | "NAME_AMBIGUOUS"
  /** Of an agent's query; the message says why. */
  | "QUERY_REFUSED"
  | "QUERY_TOO_LARGE"
  /** Somebody imports into the table right now. */
  | "IMPORT_RUNNING"
  /** Of a file to import. */
  | "FILE_KIND_UNSUPPORTED"
  | "FILE_DAMAGED"
  | "FILE_EMPTY"
  | "FILE_TOO_LARGE"
  | "FILE_LOCKED"
  | "SHEET_GONE"
  | "MAPPING_OUTDATED"
  | "NOTHING_TO_IMPORT"
  | "KEY_FIELD_MISSING"
  /** More than can be printed. */
  | "EXPORT_TOO_LARGE"
  /** The document in which the table stands no longer gives a right to it. */
  | "EMBEDDED_ACCESS_UNAVAILABLE";
