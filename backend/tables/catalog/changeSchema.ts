import { TABLE_EVENT, type TableFieldPayload } from "#protocol/api/table.ts";
import type { Backend } from "../../core/backend.ts";
import type { Actor } from "../../core/resourceDesk.ts";
import { isoTime } from "../../core/time.ts";
import { tellTable } from "../events.ts";
import type { TableRow } from "../schema.ts";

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
  });
}
