import type { TableInfo } from "#protocol/tables/model.ts";
import type { TableRights } from "../types.ts";

/** What somebody may change, out of everything that has a say in it. */
export function rightsOf(table: Pick<TableInfo, "current_user_role" | "is_archived"> | null): TableRights {
  const reason = table?.is_archived ? "archived" : table?.current_user_role === "viewer" ? "viewer" : null;
  const may = table !== null && reason === null;
  return { records: may, fields: may, views: may, reason };
}
