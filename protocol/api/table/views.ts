import type {
  CellValue,
  ColumnMeta,
  FilterLogic,
  FilterRule,
  SortRule,
  TableRecord,
  TableView,
  ViewConfig,
  ViewType,
  PlacingSettings,
} from "../../tables/model.ts";
import type { StatisticFunction } from "../../tables/statistics.ts";
import { get, patch, post, remove } from "../path.ts";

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
  /** Changes how a view shows its columns, merged into what stands, field by field. */
  COLUMN_META: (viewId: string) =>
    patch<TableView, { column_meta: Record<string, ColumnMeta> }>`/kivdata/views/${viewId}/column-meta`,
  RECORDS: (viewId: string) => post<ViewRecordsResponse, ViewRecordsQuery>`/kivdata/views/${viewId}/records`,
  STATISTICS: (viewId: string) =>
    post<ViewStatistics, ViewStatisticsRequest>`/kivdata/views/${viewId}/statistics`,
} as const;

export interface CreateViewRequest extends UpdateViewRequest {
  table_id: string;
  name: string;
}

/** Changes of a view. What is missing stays as it is. A locked view takes `is_locked` alone. */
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

/** A query for the records of a view. What is missing is as the view has it. */
export interface ViewRecordsQuery {
  page?: number;
  page_size?: number;
  /** The days of a calendar: "2027-01-01,2027-01-31". */
  date_range?: string;
  /** Which cells come along; an empty list answers ids alone, up to 10,000 a page. */
  fields?: string | string[];
  since_version?: number;
  only_delta?: boolean;
  filters?: FilterRule[];
  filter_logic?: FilterLogic;
  groups?: SortRule[];
  sorts?: SortRule[];
  /** Filters and order for this request; they count before the view's own. */
  config?: PlacingSettings;
  search?: string;
  search_field_ids?: string | string[];
  search_hide_not_match_rows?: boolean;
  /** How many cards each column of a board gets. */
  per_group_limit?: number;
  group_offsets?: Record<string, number>;
  field_key_type?: FieldKeyType;
  /** Paths (`groupPath`) whose records are left out of the pages, not of the counts. */
  skip_groups?: string[];
  /** A record: answers the page that holds it. */
  around?: string;
}

export type FieldKeyType = "id" | "name";

export interface ViewRecordsResponse {
  view: Pick<TableView, "id" | "name" | "view_type" | "config">;
  /** The records; for a calendar one for each of its days. */
  records: TableRecord[] | CalendarOccurrence[];
  total: number;
  matched_total?: number;
  page: number;
  page_size: number;
  latest_version: number;
  has_changes: boolean;
  /** Whether only what has changed since the version asked for came; false when a full first page came instead. */
  delta: boolean;
  delta_total?: number;
  /** Records that are gone since, or no longer match. */
  deleted_record_ids?: string[];
  /** Whether some records have come since, or come back: then others stand in other rows. */
  has_new_records?: boolean;
  metadata?: ViewRecordsMetadata;
}

export interface ViewRecordsMetadata {
  view_type?: ViewType;
  /** The place of the record asked `around`, among all rows; null when the view hides it. */
  around_index?: number | null;
  /** The columns of a board, else the groups as a tree. */
  groups?: KanbanGroup[] | GroupTree;
  group_by_field?: string | null;
  date_field?: string;
  end_date_field?: string;
  date_range?: string;
  pagination_unit?: "record";
  occurrence_count?: number;
  date_bounds?: { min: string; max: string } | null;
  /** Whether a calendar or board isn't set up yet. */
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

export interface KanbanGroup {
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
  /** How deep the record hangs in the tree; 0 for those below nothing. */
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
  /** Whether the end lay before the start. */
  dirty: boolean;
  /** Whether the record goes on for longer than a calendar shows. */
  truncated: boolean;
}

export interface ViewStatisticsRequest {
  query?: ViewRecordsQuery;
  columns: { field_id: string; func: StatisticFunction }[];
  by_group?: boolean;
}

export interface ViewStatistics {
  /** The figures by field id. */
  values: Record<string, StatisticValue>;
  /** The figures of groups by their path, then by field id. */
  groups?: Record<string, Record<string, StatisticValue>>;
}

export type StatisticValue = number | string | null;
