import type { TableRecord } from "#protocol/tables/model.ts";
import { recordsTable } from "../physical.ts";
import type { Asked } from "./asked.ts";
import { idsOf, pageRecords } from "./pageRecords.ts";

/** Beyond these, reading the pages in sight anew is less work for everybody. */
const MOST_CHANGES = 500;

interface Changes {
  records: TableRecord[];
  /** The records that have gone since, or no longer match. */
  deleted_record_ids: string[];
  has_new_records: boolean;
  total: number;
  matched_total: number;
  delta_total: number;
  page: number;
  page_size: number;
  has_changes: boolean;
  delta: true;
}

/** What is different since a version of the table; undefined when only the whole can say it. */
export function readChanges(asked: Asked, since: number): Changes | undefined {
  const { source, lists, table, where, groups, sorts } = asked;
  if (since > table.version || !isToldWhole(asked, since)) return undefined;

  const name = recordsTable(table.no);
  const changed = source.query<{ n: number }>({
    text: `SELECT n FROM ${name} WHERE version > ? LIMIT ?`,
    values: [since, MOST_CHANGES + 1],
  });
  const deleted = source.query<{ id: string }>({
    text: `SELECT DISTINCT record_id AS id FROM table_history
      WHERE table_id = ? AND version > ? AND action = 'delete'
        AND NOT EXISTS (SELECT 1 FROM record_places WHERE record_places.record_id = table_history.record_id)
      LIMIT ?`,
    values: [table.id, since, MOST_CHANGES + 1],
  });
  if (changed.length + deleted.length > MOST_CHANGES) return undefined;
  const [made] = source.query<{ hasNew: number }>({
    text: `SELECT EXISTS (SELECT 1 FROM table_history
      WHERE table_id = ? AND version > ? AND action = 'create') AS hasNew`,
    values: [table.id, since],
  });

  const matching = source.query<{ n: number }>({
    text: `SELECT n FROM ${name} WHERE version > ? AND ${where.text} ORDER BY position`,
    values: [since, ...where.values],
  });
  const matches = new Set(matching.map(({ n }) => n));
  const left = changed.filter(({ n }) => !matches.has(n)).map(({ n }) => n);
  const records = pageRecords(asked, [...matches]);
  const total = lists.of(table, [...groups, ...sorts], where).length;
  return {
    records,
    deleted_record_ids: [...deleted.map(({ id }) => id), ...idsOf(source, table, left).values()],
    has_new_records: made!.hasNew === 1,
    total,
    matched_total: total,
    delta_total: records.length,
    page: 1,
    page_size: MOST_CHANGES,
    has_changes: changed.length + deleted.length > 0,
    delta: true,
  };
}

/** Moved records, changed fields and whatever has no record of its own in the history can't be told one by one. */
function isToldWhole({ source, table }: Pick<Asked, "source" | "table">, since: number): boolean {
  const [row] = source.query<{ isOlder: number; isMore: number }>({
    text: `SELECT
        (SELECT min(version) FROM table_history WHERE table_id = ?) > ? + 1 AS isOlder,
        EXISTS (SELECT 1 FROM table_history WHERE table_id = ? AND version > ?
          AND (record_id IS NULL OR changes ->> '$.__position' IS NOT NULL)) AS isMore`,
    values: [table.id, since, table.id, since],
  });
  return !row!.isOlder && !row!.isMore;
}
