import type { CellValue, LinkedRecord } from "#protocol/tables/model.ts";
import { isRecord } from "#protocol/values.ts";
import { type LinkChange, NO_LINKS, type PastLinks } from "./pastLinks.ts";
import type { FieldsChange } from "../catalog/fieldHistory.ts";
import { fromColumn } from "../columns.ts";
import { everyField, type StoredField } from "../fields.ts";
import { type PlacedCells, readPlaced } from "../recordRows.ts";
import {
  type DeletedRecord,
  hiddenIn,
  type HistoryRow,
  linkedIds,
  POSITION,
  RECORD,
  type RecordHistory,
} from "../records/history.ts";
import { recordsTable } from "../physical.ts";
import { findTable, type Source, type TableRow } from "../schema.ts";

/**
 * An earlier state is the present one with all changes since taken back in thought. It is named by the number of the last
 * change in it (`no` of the history); 0 stands for what was there before all of them.
 */

type Place = Pick<TableRow, "id" | "no">;
type Change = Pick<HistoryRow, "no" | "record_id" | "action" | "changes"> & { created_at: string };

/** Cells by field id, also of fields that have gone since. Of links only ids are known. */
export interface PastRecord extends Omit<PlacedCells, "cells"> {
  cells: Map<string, CellValue>;
}

/**
 * These records as they were, as far as they were there. Without `links`, what changed in these from their other ends
 * stays changed.
 */
export function recordsAt(
  source: Source,
  table: Place,
  at: number,
  ids: readonly string[],
  { changes: linkChanges, unborn }: PastLinks = NO_LINKS,
): Map<string, PastRecord> {
  const all = everyField(source, table.id);
  const records = new Map<string, PastRecord>();
  for (const [id, { cells, ...rest }] of readPlaced(source, table, all, ids))
    records.set(id, { ...rest, cells: new Map(Object.entries(cells)) });

  const linked = ids.flatMap((id) => (linkChanges[id] ?? []).map((change) => ({ ...change, id })));
  const changes = changesSince(source, table.id, at, ids);
  for (const change of [...changes, ...linked].toSorted((one, other) => other.no - one.no))
    if ("other_id" in change) linkBack(change);
    else takeBack(change);
  for (const [fieldId, others] of Object.entries(unborn))
    for (const record of records.values()) setLinks(record, fieldId, (id) => !others[id]);
  return records;

  function linkBack({ id, field_id, other_id, was_linked }: LinkChange & { id: string }) {
    const record = records.get(id);
    if (record) setLinks(record, field_id, (linkedId) => linkedId !== other_id, was_linked ? [other_id] : []);
  }

  function takeBack({ record_id: id, action, changes, created_at }: Change) {
    if (id === null) {
      if (action === "schema") convertBack(JSON.parse(changes) as FieldsChange);
      // an import says only once what it made
      else for (const [made, record] of records) if (record.created_at === created_at) records.delete(made);
    } else if (action === "create") records.delete(id);
    else if (action === "delete") records.set(id, deletedRecord(JSON.parse(changes) as RecordHistory));
    else {
      const record = records.get(id);
      for (const [key, [before, after]] of Object.entries(JSON.parse(changes) as RecordHistory))
        if (key === POSITION) record!.position = before as string;
        else if (isLinks(before) || isLinks(after))
          setCell(record!, key, linksBefore(record!.cells.get(key), before, after));
        else setCell(record!, key, before);
    }
  }

  /** The field and the one that keeps its other cells had each other's place. */
  function convertBack({ kind, fields: converted, spare, kept = {} }: FieldsChange) {
    if (kind !== "converted" || !spare) return;
    for (const [recordId, record] of records)
      for (const id of converted) {
        const [now, before] = [record.cells.get(id), record.cells.get(spare)];
        setCell(record, id, before);
        setCell(record, spare, kept[recordId] ? kept[recordId][0] : now);
      }
  }

  function deletedRecord({ [RECORD]: own, ...cells }: RecordHistory): PastRecord {
    const deleted = own![0] as DeletedRecord;
    const { hiddenLinks = {}, position, created_at, created_by } = deleted;
    const record: PastRecord = { position, created_at, created_by, cells: new Map() };
    for (const [id, [before]] of Object.entries(cells)) setCell(record, id, before);
    for (const { id, field, stored } of hiddenIn(deleted, all))
      setCell(record, id, fromColumn(field, stored));
    for (const [id, linked] of Object.entries(hiddenLinks))
      setCell(
        record,
        id,
        linked.map((other) => ({ id: other })),
      );
    return record;
  }
}

function setCell({ cells }: PastRecord, fieldId: string, value: unknown) {
  if (value === null || value === undefined) cells.delete(fieldId);
  else cells.set(fieldId, value as CellValue);
}

/**
 * A record's links before a change. Where one write took several away, and noted them at different records, this one's
 * list is known only in part.
 */
function linksBefore(now: unknown, before: unknown, after: unknown): { id: string }[] | null {
  const [present, old, changed] = [now, before, after].map(linkedIds) as [string[], string[], string[]];
  const others = present.filter((id) => !changed.includes(id) && !old.includes(id));
  const gone = changed.filter((id) => !present.includes(id));
  const ids = [...old.filter((id) => !gone.includes(id)), ...others];
  return ids.length > 0 ? ids.map((id) => ({ id })) : null;
}

const isLinks = (value: unknown) =>
  Array.isArray(value) && value.some((item) => isRecord(item) && Object.keys(item).join() === "id");

function setLinks(
  record: PastRecord,
  fieldId: string,
  stays: (id: string) => boolean,
  more: readonly string[] = [],
) {
  const before = (record.cells.get(fieldId) ?? []) as readonly LinkedRecord[];
  const links = [...before.filter(({ id }) => stays(id)), ...more.map((id) => ({ id }))];
  if (links.length > 0 || before.length > 0) setCell(record, fieldId, links.length > 0 ? links : null);
}

/** The last first: what became of these records, and of all at once. */
function changesSince(source: Source, tableId: string, at: number, ids: readonly string[]): Change[] {
  const columns = "no, record_id, action, changes, created_at";
  // the plus has the database look for the records, of which there are few, and not for the table
  return source.query<Change>({
    text: `SELECT ${columns} FROM table_history
        WHERE record_id IN (SELECT value FROM json_each(?)) AND +table_id = ? AND no > ?
      UNION ALL SELECT ${columns} FROM table_history
        WHERE table_id = ? AND record_id IS NULL AND no > ? AND action IN ('create', 'schema')
      ORDER BY no DESC`,
    values: [JSON.stringify(ids), tableId, at, tableId, at],
  });
}

/** The table's version at an entry of its history, by which the index finds what came after a change. */
export const VERSION_OF = "coalesce((SELECT version FROM table_history WHERE no = ?), 0)";

/** The table's fields as they were; their names and settings are those of today, or of their last day. */
export function fieldsAt(source: Source, tableId: string, at: number): StoredField[] {
  const all = new Map(everyField(source, tableId).map((field) => [field.id, field]));
  const present = source.query<{ id: string }>({
    text: "SELECT id FROM table_fields WHERE table_id = ? AND deleted_at IS NULL",
    values: [tableId],
  });
  const there = new Set(present.map(({ id }) => id));
  for (const { kind, fields, spare } of fieldChangesSince(source, tableId, at)) {
    if (kind === "created") for (const id of fields) there.delete(id);
    if (kind === "deleted") for (const id of fields) there.add(id);
    if (kind === "converted") for (const id of fields) exchange(id, spare ?? "");
  }
  return [...there]
    .flatMap((id) => all.get(id) ?? [])
    .toSorted((one, other) => one.sort_order - other.sort_order || one.no - other.no)
    .map((field, index) => ({ ...field, sort_order: index }));

  function exchange(id: string, spareId: string) {
    const [field, spare] = [all.get(id), all.get(spareId)];
    if (!field || !spare) return;
    all.set(id, { ...field, ...natureOf(spare) });
    all.set(spareId, { ...spare, ...natureOf(field) });
  }
}

/** What a conversion changes. */
const natureOf = ({ field_type, slot, options, default_value, validation_rules }: StoredField) => ({
  field_type,
  slot,
  options,
  default_value,
  validation_rules,
});

type FieldsStep = FieldsChange & { version: number };

/**
 * The last first. What was done and taken back again isn't among them: each return to an earlier state takes back all that
 * came after it, so that with every further one there would be twice as much.
 */
export function fieldChangesSince(source: Source, tableId: string, at: number): FieldsStep[] {
  const rows = source.query<Pick<HistoryRow, "version" | "changes">>({
    text: `SELECT version, changes FROM table_history
      WHERE table_id = ? AND record_id IS NULL AND no > ? AND action = 'schema' AND group_id <> ''
      ORDER BY no DESC`,
    values: [tableId, at],
  });
  const left: FieldsStep[] = [];
  for (const { version, changes } of rows) {
    const step = { ...(JSON.parse(changes) as FieldsChange), version };
    if (left.length > 0 && takesBack(left.at(-1)!, step)) left.pop();
    else left.push(step);
  }
  return left;
}

const OPPOSITE = { created: "deleted", deleted: "created", converted: "converted" } as const;

const takesBack = (later: FieldsChange, earlier: FieldsChange) =>
  later.kind === OPPOSITE[earlier.kind] &&
  later.spare === earlier.spare &&
  String(later.fields.toSorted()) === String(earlier.fields.toSorted());

export interface ChangedQuestion {
  tableId: string;
  at: number;
}

/** Ids of all records that somebody has made, changed or deleted since. */
export function changedRecords(source: Source, { tableId, at }: ChangedQuestion): string[] {
  const table = findTable(source, tableId)!;
  const since = `FROM table_history WHERE table_id = ? AND version >= ${VERSION_OF} AND no > ?`;
  const rows = source.query<{ id: string }>({
    text: `SELECT record_id AS id ${since} AND record_id IS NOT NULL
      UNION SELECT id FROM ${recordsTable(table.no)}
        WHERE born IN (SELECT version ${since} AND record_id IS NULL AND action = 'create')`,
    values: [tableId, at, at, tableId, at, at],
  });
  return rows.map(({ id }) => id);
}

/**
 * The table's version after an entry of its history. What was done together is one state: the last change of the same
 * write. Undefined where there is no such entry.
 */
export function stateAfter(source: Source, tableId: string, historyId: string): number | undefined {
  const no = Number(historyId);
  if (no === 0) return 0;
  const [row] = source.query<{ last: number | null }>({
    text: `SELECT max(other.no) AS last FROM table_history AS own JOIN table_history AS other
      ON other.table_id = own.table_id AND other.version = own.version AND other.group_id = own.group_id
      WHERE own.no = ? AND own.table_id = ?`,
    values: [Number.isSafeInteger(no) ? no : -1, tableId],
  });
  return row?.last ?? undefined;
}

/** Ids of one length, so that they stand in order as texts, too. */
export const historyId = (no: number) => String(no).padStart(12, "0");
