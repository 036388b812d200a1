import { everyField } from "../fields.ts";
import { recordsTable } from "../physical.ts";
import {
  type DeletedRecord,
  type HistoryRow,
  linkedIds,
  RECORD,
  type RecordHistory,
} from "../records/history.ts";
import { findTable, type Source } from "../schema.ts";

/**
 * A link changes from both of its ends, and stands only in the history of the record that somebody wrote into. This is
 * what happened since from the other ends.
 */
export interface PastLinks {
  /** The changes of links by record, the last first. */
  changes: Record<string, LinkChange[]>;
  /** The records of the other table that weren't there yet, by link field. */
  unborn: Record<string, Record<string, true>>;
}

export interface LinkChange {
  no: number;
  field_id: string;
  other_id: string;
  /** Whether the records were linked before this change. */
  was_linked: boolean;
}

export const NO_LINKS: PastLinks = { changes: {}, unborn: {} };

export interface LinksQuestion {
  tableId: string;
  at: number;
}

export function pastLinks(source: Source, { tableId, at }: LinksQuestion): PastLinks {
  const past: PastLinks = { changes: {}, unborn: {} };
  for (const { id, link, options } of everyField(source, tableId)) {
    const other = link === null ? undefined : findTable(source, options.foreignTableId ?? "");
    if (!other) continue;
    const counterpart = options.symmetricFieldId ?? "";
    const rows = source.query<Pick<HistoryRow, "no" | "action" | "changes"> & { record_id: string }>({
      text: `SELECT no, record_id, action, changes FROM table_history
        WHERE table_id = ? AND no > ? AND record_id IS NOT NULL
          AND (action <> 'update' OR json_extract(changes, ?) IS NOT NULL)
        ORDER BY no DESC`,
      values: [other.id, at, `$."${counterpart}"`],
    });
    const first = new Map<string, string>();
    for (const { no, record_id, action, changes } of rows) {
      first.set(record_id, action);
      const { [RECORD]: deleted, [counterpart]: change } = JSON.parse(changes) as RecordHistory;
      const [before, after] = (change ?? []).map(linkedIds);
      const { links = {}, hiddenLinks = {} } = (deleted?.[0] ?? {}) as Partial<DeletedRecord>;
      const into = [...(links[id] ?? []), ...(hiddenLinks[counterpart] ?? [])];
      const note = (ids: readonly string[], was_linked: boolean) => {
        for (const own of ids)
          (past.changes[own] ??= []).push({ no, field_id: id, other_id: record_id, was_linked });
      };
      note(
        [...(before ?? []), ...into].filter((own) => !after?.includes(own)),
        true,
      );
      note(
        (after ?? []).filter((own) => !before!.includes(own)),
        false,
      );
    }
    const imported = source.query<{ id: string }>({
      text: `SELECT id FROM ${recordsTable(other.no)} WHERE born IN (SELECT version FROM table_history
        WHERE table_id = ? AND no > ? AND record_id IS NULL AND action = 'create')`,
      values: [other.id, at],
    });
    const made = [...first].flatMap(([recordId, action]) => (action === "create" ? [recordId] : []));
    const unborn = [...made, ...imported.map((record) => record.id)];
    past.unborn[id] = Object.fromEntries(unborn.map((otherId) => [otherId, true]));
  }
  return past;
}
