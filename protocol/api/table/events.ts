import type { TableRecord } from "../../tables/model.ts";
import type { WriteVersions } from "./records.ts";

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
  /**
   * The changed records; missing when there are more than 50, or when some people may not see all fields: windows then
   * ask.
   */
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
  /** Several of the changes above at once, or more than can be named. */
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
