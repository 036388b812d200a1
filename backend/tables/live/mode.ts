import type { CollabAuthPreflight } from "#protocol/api/table.ts";
import { LIVE_CELLS } from "#protocol/tables/liveTable.ts";
import { fieldsOf, hasHiddenFields } from "../fields.ts";
import type { Source, TableRow } from "../schema.ts";

/**
 * Why the table's records can't stand in a shared document; undefined when they can. Whoever opens a document has all
 * of it, so that it must hold nothing that some may not see. One in which people are at work may grow for a while.
 */
export function obstacleTo(
  db: Source,
  table: TableRow,
  most: number = LIVE_CELLS.ends,
): CollabAuthPreflight["reason"] | undefined {
  const fields = fieldsOf(db, table.id);
  if (hasHiddenFields(fields)) return "restricted_fields";
  return table.record_count * fields.length > most ? "table_too_large" : undefined;
}
