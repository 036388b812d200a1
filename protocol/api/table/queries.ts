import type { FilterLogic, FilterRule, TableRecord } from "../../tables/model.ts";
import { post } from "../path.ts";
import type { Trial } from "./records.ts";
import type { ViewRecordsQuery } from "./views.ts";

/** The queries by which agents read tables. */
export const TABLE_QUERY = {
  /** Only reads, over all tables that the person may read; each by its name. */
  SQL: post<SqlAnswer, SqlRequest>`/kivdata/sql`,
  /** First answers what would change, and a token; with that it does it. */
  UPDATE_BY_FILTER: (tableId: string) =>
    post<UpdateByFilterAnswer, UpdateByFilterRequest>`/kivdata/tables/${tableId}/records/update-by-filter`,
} as const;

export interface SqlRequest {
  organization_id: string;
  sql: string;
  /** What stands in the table `selection`. */
  selection?: { table_id: string; record_ids: string[] };
  /** The view whose records stand in the table `current_view`, as somebody sees it. */
  view?: { id: string; query?: ViewRecordsQuery };
  /** Has times read as the clocks of their fields show them, "2027-01-31 09:30:00". Else they are ISO 8601, in UTC. */
  by_clock?: boolean;
}

export interface SqlAnswer {
  columns: string[];
  rows: (string | number | null)[][];
  total_rows: number;
}

export interface UpdateByFilterRequest extends Trial {
  /** The conditions, with their fields by id or name. */
  filters: FilterRule[];
  filter_logic?: FilterLogic;
  /** The new values by field name. */
  data: Record<string, unknown>;
  confirm_token?: string;
}

export interface UpdateByFilterAnswer {
  matched_total: number;
  /** Some of the records, with their cells by the names of their fields. */
  sample_records: TableRecord[];
  /** What confirms the change once it was shown; begins with the number of records. */
  confirm_token?: string;
  /** Whether other records match than when the token was given. */
  drift_warning?: boolean;
  updated_count?: number;
  /** Why some stayed as they were. */
  errors?: { record_id: string; reason: string }[];
}
