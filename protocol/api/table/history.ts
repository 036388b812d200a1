import type { TableField, TableRecord } from "../../tables/model.ts";
import { get, patch, post, remove } from "../path.ts";
import type { WriteVersions } from "./records.ts";

export const UNDO_REDO = {
  /** The person's own last change. */
  UNDO: (tableId: string) => post<UndoAnswer, UndoRequest>`/kivdata/tables/${tableId}/undo`,
  REDO: (tableId: string) => post<UndoAnswer, UndoRequest>`/kivdata/tables/${tableId}/redo`,
  STACKS: (tableId: string) => get<UndoStacks>`/kivdata/tables/${tableId}/undo-stacks`,
  /** The latest first. Of what was done at once the last 50 changes come along; `group_count` tells how many there are. */
  TABLE_HISTORY: (tableId: string) => get<HistoryPage, HistoryQuery>`/kivdata/tables/${tableId}/history`,
  /** The history of a record, also of a deleted one: the first entry then tells who deleted it. */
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
  /** Brings back an older state of a table, as a change of its own. */
  RESTORE: (tableId: string) =>
    post<
      { changed_records: number; changed_fields: number },
      { history_id: string } | { version_id: string }
    >`/kivdata/tables/${tableId}/restore-version`,
} as const;

export type HistoryQuery = {
  cursor?: string;
  /** How many changes to tell of what was done at once; 50 without it. */
  limit?: number;
  /** Whether to tell of changes that were taken back, too; true without it. */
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
  /** The changed record; null for a change that concerns none, or all that a file brought. */
  record_id: string | null;
  /** The record's title as it is now, or was at last. */
  record_title: string | null;
  created_at: string;
  /** The id shared by all changes that one person or agent made at once. */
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
  /** The agent's run; only for the person whose conversation it is. */
  agent_run_id: string | null;
  items: HistoryItem[];
}

export interface HistoryItem {
  /** The field whose cell has changed; "field:" and its id when the field itself has. */
  field_key: string;
  field_name: string | null;
  field_type: string | null;
  /** A cell's value, or the settings of the field; missing when there was none. */
  before?: unknown;
  after?: unknown;
}

export interface TableSnapshot {
  /** The fields as they were. */
  fields: TableField[];
  /** The first 500, and among them those that this very change deleted. */
  records: TableRecord[];
  total: number;
  truncated: boolean;
  /** Which of `records` this change deleted. */
  deleted_record_ids: string[];
}

export interface SavedVersion {
  id: string;
  name: string;
  /** The last change in the version, by which its snapshot is read. */
  history_id: string;
  snapshot_at: string;
  created_at: string;
  created_by: { id: string; name: string };
}

export interface SaveVersionRequest {
  name: string;
  /** The entry of the history whose state to keep, in place of the present one. */
  history_id?: string;
}

export interface UndoRequest {
  /**
   * The group to which the changes shall belong that take the step back. Sent again, it means the same step, and not
   * the one before.
   */
  operation_group_id?: string;
}

export interface UndoAnswer extends WriteVersions {
  /** Whether something was taken back; false when there was nothing. */
  done: boolean;
  action: string | null;
  operation_group_id: string | null;
  /** Cells that stayed, as somebody has changed them since. */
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
