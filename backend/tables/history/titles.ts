/*
 * Finds readable titles for record ids. `titlesOf` reads the titles of deleted records from the
 * history and then those of present rows, which take precedence. `createTitler` first gathers the
 * ids by linked table, so that a table is asked once however many cells link to it, and answers a
 * function that fills cells from that result without further queries.
 */
import { cellText } from "#protocol/tables/cellText.ts";
import type { CellValue, LinkedRecord } from "#protocol/tables/model.ts";
import type { StoredField } from "../fields.ts";
import { findTitles } from "../recordRows.ts";
import type { RecordHistory } from "../records/history.ts";
import { recordsTable } from "../physical.ts";
import type { Source } from "../schema.ts";

/** What these records are called now, or were at last. */
export function titlesOf(
  source: Source,
  tableId: string | undefined,
  ids: Iterable<string>,
): Map<string, string> {
  const titles = new Map<string, string>();
  const own = findTitles(source, tableId);
  // One JSON text carries the ids into both queries, where json_each unpacks it; without ids it is
  // "[]", and nothing is queried.
  const asked = JSON.stringify([...new Set(ids)]);
  if (!own || asked === "[]") return titles;
  // SQLite takes `changes` from the row that has max(no), so a record that was deleted twice
  // answers with its last deletion.
  const deleted = source.query<{ id: string; changes: string }>({
    text: `SELECT record_id AS id, changes, max(no) FROM table_history
      WHERE record_id IN (SELECT value FROM json_each(?)) AND +table_id = ? AND action = 'delete' GROUP BY record_id`,
    values: [asked, tableId!],
  });
  for (const { id, changes } of deleted) {
    const [title] = (JSON.parse(changes) as RecordHistory)[own.field.id] ?? [null];
    titles.set(id, cellText(own.field, title as CellValue | null));
  }
  const present = source.query<{ id: string; title: unknown }>({
    text: `SELECT id, ${own.column} AS title FROM ${recordsTable(own.no)} WHERE n IN (SELECT n FROM record_places
      WHERE table_no = ? AND record_id IN (SELECT value FROM json_each(?)))`,
    values: [own.no, asked],
  });
  // Has to come second: a record that was deleted and brought back is in both results, and its
  // present title must win.
  for (const { id, title } of present) titles.set(id, own.titleOf(title));
  return titles;
}

/** Answers cells of links with the titles of what they link to; the history knows only ids. */
export function createTitler(
  source: Source,
  cells: Iterable<readonly [field: StoredField | undefined, value: unknown]>,
) {
  const wanted = new Map<string, Set<string>>();
  for (const [field, value] of cells) {
    if (field?.link == null || !Array.isArray(value)) continue;
    const tableId = field.options.foreignTableId ?? "";
    const ids = wanted.get(tableId) ?? new Set();
    for (const { id } of value as LinkedRecord[]) ids.add(id);
    wanted.set(tableId, ids);
  }
  const titles = new Map([...wanted].map(([tableId, ids]) => [tableId, titlesOf(source, tableId, ids)]));

  return <Value>(field: StoredField | undefined, value: Value): Value => {
    const known = field?.link == null ? undefined : titles.get(field.options.foreignTableId ?? "");
    if (!known || !Array.isArray(value)) return value;
    // Whatever title the cell held is dropped; an id that wasn't found gets "".
    return (value as LinkedRecord[]).map(({ id }) => ({ id, title: known.get(id) ?? "" })) as Value;
  };
}
