import { TABLE_EVENT, type TableFieldPayload } from "#protocol/api/table.ts";
import { newId } from "#protocol/ids.ts";
import type { Backend } from "../../core/backend.ts";
import type { Actor } from "../../core/resourceDesk.ts";
import { isoTime } from "../../core/time.ts";
import { tellTable } from "../events.ts";
import { NO_GROUP } from "../records/history.ts";
import { findTable, type TableRow } from "../schema.ts";

/**
 * Changes fields of a table in one transaction, and tells the lists and all windows. `work` answers the ids of the
 * fields that it changed.
 */
export function changeSchema(
  backend: Backend,
  who: Actor,
  table: TableRow,
  action: TableFieldPayload["action"],
  work: () => string[],
) {
  const { db, resources, now } = backend;
  db.transaction(() => {
    const field_ids = work();
    if (field_ids.length === 0) return;
    db.run`UPDATE tables SET schema_version = schema_version + 1, updated_at = ${isoTime(now())}
      WHERE id = ${table.id}`;
    resources.changed("kivdata", table.id, { by: who.userId, change: "updated", run: who.run });
    tellTable(backend, table, TABLE_EVENT.FIELD, { table_id: table.id, action, field_ids });
    // new fields show in some; rules on those that are gone, or that hold something else now, are gone, too
    if (action === "created" || action === "deleted" || action === "converted")
      tellTable(backend, table, TABLE_EVENT.VIEW, { table_id: table.id });
    if (action === "converted") renewRecords(backend, who, table.id, field_ids);
  });
}

/**
 * Marks all records as changed when they look different although nobody wrote into them. The table gets a next version
 * without any record of its own, so that whoever asks what is new reads everything anew.
 */
export function renewRecords(backend: Backend, who: Actor, tableId: string, fieldIds: readonly string[]) {
  const { db, now } = backend;
  const table = findTable(db, tableId)!;
  const [version, groupId] = [table.version + 1, newId(now())];
  db.run`UPDATE tables SET version = ${version} WHERE id = ${tableId}`;
  db.run`INSERT INTO table_history (table_id, version, group_id, action, user_id, agent_run_id, agent_session_id, via,
      changes, created_at)
    VALUES (${tableId}, ${version}, ${NO_GROUP}, 'schema', ${who.userId}, ${who.run?.id ?? null},
      ${who.run?.session_id ?? null}, 'schema', ${JSON.stringify({ fields: fieldIds })}, ${isoTime(now())})`;
  tellTable(backend, table, TABLE_EVENT.DELTA, {
    table_id: tableId,
    action: "records.changed",
    record_ids: [],
    latest_version: version,
    previous_version: table.version,
    operation_group_id: groupId,
    metadata: { total: table.record_count },
  });
}
