import { TABLE_EVENT, tableTopic } from "#protocol/api/table.ts";
import type { GatewayEvents } from "#protocol/gatewayEvents.ts";
import type { Backend } from "../core/backend.ts";
import type { TableRow } from "./schema.ts";

type TableEvents = Pick<GatewayEvents, (typeof TABLE_EVENT)[keyof typeof TABLE_EVENT]>;

/** Tells all windows that show the table, once the change is certain. Nobody keeps it: a window that missed it asks. */
export function tellTable<Type extends keyof TableEvents>(
  { db, events }: Pick<Backend, "db" | "events">,
  { id, organization_id }: Pick<TableRow, "id" | "organization_id">,
  type: Type,
  payload: TableEvents[Type],
) {
  db.afterCommit(() =>
    events.publish({
      type,
      payload: { ...payload },
      audience: { topic: tableTopic(id) },
      organizationId: organization_id,
      about: { table_id: id },
      isPassing: true,
    }),
  );
}
