import { TABLE } from "#protocol/api/table.ts";
import type { TableInfo } from "#protocol/tables/model.ts";
import { apiService } from "#src/services/api.ts";
import type { ResourceEvent } from "#src/spaces/resourceEvents.ts";
import type { TableSession } from "#src/tables/data/types.ts";

type TablePatch = Partial<Pick<TableInfo, "name" | "icon" | "is_archived" | "updated_at">>;

/** What an event changes in the table that shows; nothing for one that comes late. */
export function tablePatchFromResourceEvent(
  { type, title, status, metadata, updated_at }: ResourceEvent,
  table: Pick<TableInfo, "updated_at"> | null,
): TablePatch | undefined {
  const isOld = updated_at && table && Date.parse(updated_at) <= Date.parse(table.updated_at);
  if (type !== "resource_updated" || isOld) return undefined;
  const icon = metadata?.["icon"];
  const patch: TablePatch = {
    ...(title !== undefined && { name: title }),
    ...((status === "archived" || status === "active") && { is_archived: status === "archived" }),
    ...(updated_at && { updated_at }),
    ...(typeof icon === "string" && { icon }),
  };
  return Object.keys(patch).length > 0 ? patch : undefined;
}

export async function renameTable({ tableId, store }: TableSession, name: string): Promise<void> {
  const table = await apiService.call(TABLE.UPDATE(tableId), { method: "PATCH", body: { name } });
  store.setState({ table });
}

export async function updateTableIcon({ tableId, store }: TableSession, icon: string): Promise<void> {
  const table = await apiService.call(TABLE.UPDATE(tableId), { method: "PATCH", body: { icon } });
  store.setState({ table });
}

export async function archiveTable(session: TableSession, isArchived: boolean): Promise<void> {
  const endpoint = isArchived ? TABLE.ARCHIVE(session.tableId) : TABLE.RESTORE(session.tableId);
  await apiService.call(endpoint, { method: "POST" });
  await session.rebuild();
}
