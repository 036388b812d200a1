import { TABLE_LIMITS } from "#protocol/tables/limits.ts";
import type { TableRecord } from "#protocol/tables/model.ts";
import { insideOf } from "./session/inside.ts";
import type { TableSurface } from "./types.ts";
import { queryOf, viewOf } from "./viewQuery.ts";

/**
 * The records of these rows, both included, in their order, also those that nobody has scrolled to: who copies a whole
 * table gets all of it.
 */
export async function readRecords(surface: TableSurface, from: number, to: number): Promise<TableRecord[]> {
  const { session, rows } = surface;
  const ids = await rows.idsBetween(from, to);
  const missing = new Set(ids.filter((id) => !session.records.get(id)));
  const read = new Map<string, TableRecord>();
  const viewId = viewOf(surface)?.id;
  const size = TABLE_LIMITS.page;
  // folded groups only push rows further down
  for (let page = Math.floor(from / size) + 1; viewId && missing.size > 0; page++) {
    const query = { ...queryOf(surface), page, page_size: size };
    const { records } = await insideOf(session).server.page(viewId, query);
    if (records.length === 0) break;
    for (const found of records) {
      const record = "record" in found ? found.record : found;
      if (missing.delete(record.id)) read.set(record.id, record);
    }
  }
  return ids.flatMap((id) => session.records.get(id) ?? read.get(id) ?? []);
}
