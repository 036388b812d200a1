/*
 * Keeps the stored facts about a table in step with the server, both from events and from a
 * person's own changes. Each way compares `updated_at` first, so that an older state does not
 * overwrite a newer one.
 */
import { TABLE, type UpdateTableRequest } from "#protocol/api/table.ts";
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
  // Equal times count as old, so an event for a state already held changes nothing. Without a time
  // or a table there is nothing to compare, and the event counts.
  const isOld = updated_at && table && Date.parse(updated_at) <= Date.parse(table.updated_at);
  if (type !== "resource_updated" || isOld) return undefined;
  const icon = metadata?.["icon"];
  // Only what the event really tells gets a key, since the caller spreads this over the table. An
  // empty icon does count: it removes the sign.
  const patch: TablePatch = {
    ...(title !== undefined && { name: title }),
    ...((status === "archived" || status === "active") && { is_archived: status === "archived" }),
    ...(updated_at && { updated_at }),
    ...(typeof icon === "string" && { icon }),
  };
  return Object.keys(patch).length > 0 ? patch : undefined;
}

export const renameTable = (session: TableSession, name: string) => updateTable(session, { name });
export const updateTableIcon = (session: TableSession, icon: string) => updateTable(session, { icon });

async function updateTable({ tableId, store }: TableSession, body: UpdateTableRequest) {
  const table = await apiService.call(TABLE.UPDATE(tableId), { method: "PATCH", body });
  // Read after the request, as an event may have changed the table meanwhile.
  const known = store.getState().table;
  // of somebody else's later change the window may have heard first
  if (!known || Date.parse(known.updated_at) <= Date.parse(table.updated_at)) store.setState({ table });
}

export async function archiveTable(session: TableSession, isArchived: boolean): Promise<void> {
  const endpoint = isArchived ? TABLE.ARCHIVE(session.tableId) : TABLE.RESTORE(session.tableId);
  await apiService.call(endpoint, { method: "POST" });
  // The answer to the request is not used; the rebuild brings the new state, rights included.
  await session.rebuild();
}
