import { TABLE_LIMITS } from "#protocol/tables/limits.ts";
import type { TableRecord } from "#protocol/tables/model.ts";
import { ApiError } from "#src/services/api.ts";
import { insideOf } from "./session/inside.ts";
import type { TableSession, TableSurface } from "./types.ts";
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

/** Keeps a record here while `work` goes on, also when nobody shows it. Undefined when it has gone. */
export async function withRecord<Result>(
  session: TableSession,
  recordId: string,
  work: (record: TableRecord) => Promise<Result>,
): Promise<Result | undefined> {
  const { records, server } = insideOf(session);
  const hold = records.hold();
  hold.add([recordId]);
  try {
    if (!records.get(recordId)) records.take([await server.record(recordId)]);
    const record = records.get(recordId);
    return record && (await work(record));
  } catch (error) {
    if (error instanceof ApiError && error.status === 404) return undefined;
    throw error;
  } finally {
    hold.end();
  }
}
