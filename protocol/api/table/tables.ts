import type { FileAddresses } from "../../fileAddresses.ts";
import type { TableInfo } from "../../tables/model.ts";
import { get, patch, post, remove } from "../path.ts";

/**
 * Smart tables with their fields, views, records and history. Trash, folders and sharing are those of all resources.
 * Cells go by field id; requests with `fieldKeyType` "name" may name the fields instead.
 */
export const TABLE = {
  LIST: get<TableList, TableListQuery>`/kivdata/tables`,
  CREATE: post<TableInfo, CreateTableRequest>`/kivdata/tables`,
  DETAIL: (tableId: string) => get<TableInfo>`/kivdata/tables/${tableId}`,
  UPDATE: (tableId: string) => patch<TableInfo, UpdateTableRequest>`/kivdata/tables/${tableId}`,
  /** Puts a table into the trash. */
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

export interface TableList {
  tables: TableInfo[];
}

export interface TableListQuery {
  /** The organization whose tables are listed; those of all without it. */
  organization_id?: string;
  /** Whether system tables are listed. There are none; taken for those who ask. */
  include_system?: boolean;
  /** The space whose tables come first. */
  current_space_id?: string;
}

export interface CreateTableRequest {
  organization_id: string;
  space_id?: string | null;
  collection_id?: string | null;
  name: string;
  icon?: string;
  description?: string;
  /** Whether the table begins with a choice, a date and a person beside the title. */
  use_default_fields?: boolean;
}

export type UpdateTableRequest = Partial<Pick<TableInfo, "name" | "icon" | "description">>;

export interface CollabAuthPreflight {
  /** Whether the person takes part; false for those who read the table only through a document. */
  authorized: boolean;
  /** "people": its records go by requests, and people only see each other. */
  collab_mode: "records" | "people" | null;
  /** Why not "records". */
  reason: "table_too_large" | "restricted_fields" | "archived" | "embedded" | null;
  visible_field_count: number;
  total_field_count: number;
  hidden_field_count: number;
  /** The addresses of the files in the records, which name none there; good for a day. Only for "records". */
  files?: FileAddresses;
}

export interface TableStats {
  record_count: number;
  field_count: number;
  view_count: number;
}
