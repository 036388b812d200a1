import type { CellErrorCode, CellErrorParams } from "../../tables/cells.ts";
import type { CellValue, TableField, TableRecord, TableView } from "../../tables/model.ts";
import { get, post, remove } from "../path.ts";
import type { ViewRecordsQuery, FieldKeyType, ViewRecordsResponse } from "./views.ts";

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

export const LINK_FIELD = {
  LINKABLE_RECORDS: (tableId: string, fieldId: string) =>
    get<LinkableRecords, LinkableRecordsQuery>`/kivdata/tables/${tableId}/link-fields/${fieldId}/records`,
  /** Those of the linkable records that have one of these titles. */
  NAMED_RECORDS: (tableId: string, fieldId: string) =>
    post<
      LinkableRecords,
      { titles: string[] }
    >`/kivdata/tables/${tableId}/link-fields/${fieldId}/records/named`,
  LINKABLE_FIELDS: (tableId: string, fieldId: string) =>
    get<{
      fields: TableField[];
      views: TableView[];
    }>`/kivdata/tables/${tableId}/link-fields/${fieldId}/fields`,
} as const;

export interface RecordListQuery {
  page?: number;
  /** How many records a page has, at most 500. */
  page_size?: number;
  search?: string;
  sort_by?: string;
  sort_order?: "asc" | "desc";
  /** Ids of the fields to answer, with commas between them. */
  fields?: string;
  field_key_type?: FieldKeyType;
  since_version?: number;
  only_delta?: boolean;
}

export type RecordList = Pick<
  ViewRecordsResponse,
  "total" | "page" | "page_size" | "latest_version" | "deleted_record_ids" | "has_new_records"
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
  /** The group in which the records are made, by field id: they get its values where they have none of their own. */
  group_values?: Record<string, unknown>;
}

export interface CreateRecordRequest extends SentCells {
  table_id: string;
  /** The new record's id. Whoever makes the record chooses it: sent again, it answers the record that stands. */
  id?: string;
  fieldKeyType?: FieldKeyType;
  order_context?: OrderContext;
  operation_group_id?: string;
}

export type CreatedRecord = TableRecord & WriteVersions;

/** Only asks what would come of it: nothing is written. */
export interface Trial {
  is_trial?: boolean;
}

export interface BulkCreateRequest extends Trial {
  table_id: string;
  /** The cells of each. */
  records: Record<string, unknown>[];
  /** The ids of the new records, one for each of `records`. */
  record_ids?: string[];
  fieldKeyType?: FieldKeyType;
  order_context?: OrderContext;
  /** What belongs together is undone together. */
  operation_group_id?: string;
}

export interface BulkUpdateRequest extends Trial {
  /** The table of the records; refused when they are in another one. */
  table_id?: string;
  updates: (SentCells & {
    record_id: string;
    /** The cells as they were when the person began: others' changes since are told as conflicts. */
    base_snapshot?: Record<string, unknown>;
  })[];
  field_key_type?: FieldKeyType;
  operation_group_id?: string;
}

export interface BulkDeleteRequest extends Trial {
  /** The table of the records; refused when they are in another one. */
  table_id?: string;
  record_ids: string[];
  operation_group_id?: string;
}

export interface MoveRecordsRequest {
  table_id: string;
  record_ids: string[];
  anchor_record_id?: string;
  position?: "before" | "after";
  /** The record below which they go. Null: below none. Missing: below the same as before. */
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
  /** The refused record's id; missing for a new one without an id. */
  record_id?: string;
  /** The record's place in the request. */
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
  /** The record's row in the view. */
  index: number;
}

export interface LinkableRecordsQuery {
  search?: string;
  search_field_id?: string;
  /** The fields to search, with commas between them, like all lists here. */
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
  /** The fields that the link field shows; none for whoever may not read the other table. */
  fields: TableRecord["fields"];
}

/** Why a table refuses something, beside what all requests and all resources may be refused with. */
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
  /** The file in a cell isn't the table's, nor of whoever writes. */
  | "FILE_GONE"
  /** Whoever writes a cell may not link to the other table. */
  | "LINK_DENIED"
  | "RECORD_ID_TAKEN"
  | "PARENT_DEPTH"
  | "PARENT_CYCLE"
  /** This and the next: a linked record or a person isn't found by this name alone. */
  | "NAME_UNKNOWN"
  | "NAME_AMBIGUOUS"
  /** This and the next: an agent's query was refused; the message says why. */
  | "QUERY_REFUSED"
  | "QUERY_TOO_LARGE"
  /** Somebody imports into the table right now. */
  | "IMPORT_RUNNING"
  /** From here on: a file can't be imported. */
  | "FILE_KIND_UNSUPPORTED"
  | "FILE_DAMAGED"
  | "FILE_EMPTY"
  | "FILE_TOO_LARGE"
  | "FILE_LOCKED"
  | "SHEET_GONE"
  | "MAPPING_OUTDATED"
  | "NOTHING_TO_IMPORT"
  | "KEY_FIELD_MISSING"
  /** There are more records than can be printed. */
  | "EXPORT_TOO_LARGE"
  /** The document in which the table stands no longer gives a right to it. */
  | "EMBEDDED_ACCESS_UNAVAILABLE";
