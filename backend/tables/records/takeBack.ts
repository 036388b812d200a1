import { isSameCell } from "#protocol/tables/cells.ts";
import type { LinkedRecord } from "#protocol/tables/model.ts";
import { type PieceStep, planTakeBack } from "#protocol/takeBack.ts";
import type { Database } from "../../core/database.ts";
import { fieldsOf, type StoredField } from "../fields.ts";
import { recordsTable } from "../physical.ts";
import { type PlacedCells, readPlaced } from "../recordRows.ts";
import type { TableRow } from "../schema.ts";
import { type DeletedRecord, type HistoryRow, POSITION, RECORD, type RecordHistory } from "./history.ts";
import { takenLinks } from "./links.ts";
import { planLinksBack, type Steps } from "./linksBack.ts";
import type { ChangedRecord, NewRecord, RecordChanges } from "./writeRecords.ts";

export interface RecordsBack {
  changes: RecordChanges;
  /** Cells that stay, since somebody else has changed them meanwhile. */
  skipped: { record_id: string; field_id: string }[];
}

/**
 * How these changes are taken back, given in their order: what to write so that the records are as
 * before. Whatever somebody else has changed since stays as it is. `fields` are those that the person may see; all
 * without it.
 */
export function planRecordsBack(
  db: Database,
  table: TableRow,
  rows: readonly HistoryRow[],
  fields: readonly StoredField[] = fieldsOf(db, table.id),
): RecordsBack {
  const create: NewRecord[] = [];
  const update: ChangedRecord[] = [];
  const remove: string[] = [];
  const skipped: RecordsBack["skipped"] = [];

  const all = fieldsOf(db, table.id);
  const byRecord = stepsOf(db, table, rows);
  const links = planLinksBack(all, byRecord);
  const isTakenBack = judgeTakenBack(db, table.id, rows[0]?.no ?? 0);
  const present = readPlaced(db, table, all, [...byRecord.keys()]);
  for (const [id, steps] of byRecord) {
    const now = present.get(id);
    const wasThere = steps[0]!.action !== "create";
    const isThere = steps.at(-1)!.action !== "delete";
    if (wasThere && isThere) changeBack(id, steps, now);
    else if (wasThere && !now) create.push(returning(id, steps));
    else if (!wasThere && isThere && now) {
      const changed = changedSince(db, id, steps, all, isTakenBack);
      if (changed.length === 0) remove.push(id);
      else skipped.push(...changed.map((field_id) => ({ record_id: id, field_id })));
    }
  }
  return { changes: { create, update, remove }, skipped };

  function changeBack(id: string, steps: Steps, now: PlacedCells | undefined) {
    const cells: Record<string, unknown> = {};
    let position: string | undefined;
    for (const key of new Set(steps.flatMap(({ changes }) => Object.keys(changes)))) {
      const own = steps.flatMap(({ changes }) => (changes[key] ? [stepOf(changes[key])] : []));
      const field = fields.find((one) => one.id === key);
      if (key === POSITION) {
        const plan = planTakeBack(own, now?.position);
        if ("to" in plan) position = plan.to as string;
      } else if (!now || !field) skipped.push({ record_id: id, field_id: key });
      else if (field.link !== null) {
        const { ids, hasOthers } = links.standing(field, id, now.cells[key]);
        cells[key] = free(field, id, ids);
        if (hasOthers) skipped.push({ record_id: id, field_id: key });
      } else {
        const plan = planTakeBack(own, now.cells[key] ?? null, (one, other) => isSame(field, one, other));
        if ("to" in plan) cells[key] = plan.to;
        else skipped.push({ record_id: id, field_id: key });
      }
    }
    if (now && (position !== undefined || Object.keys(cells).length > 0))
      update.push({ id, fields: cells, position });
  }

  /** The links that can be freed: nobody loses one that they have made since. */
  function free(field: StoredField, recordId: string, ids: readonly string[]): string[] {
    const taken = takenLinks(db, field, recordId, ids)
      // those that give it up in the same step don't count
      .filter(
        ({ id, holder }) =>
          !links.wasAdded(field, holder, id) &&
          !byRecord.get(holder)?.some(({ action }) => action === "create"),
      )
      .map(({ id }) => id);
    if (taken.length > 0) skipped.push({ record_id: recordId, field_id: field.id });
    return ids.filter((id) => !taken.includes(id));
  }

  /** A record as it was before the first of the steps. */
  function returning(id: string, steps: Steps): NewRecord {
    const cells: Record<string, unknown> = {};
    for (const { changes } of steps.toReversed())
      for (const [key, [before]] of Object.entries(changes)) cells[key] = before;
    const { [RECORD]: record, [POSITION]: position, ...values } = cells;
    const own = record as DeletedRecord;
    const known = all.filter((field) => Object.hasOwn(values, field.id));
    return {
      id,
      fields: Object.fromEntries(
        known.map((field) => [
          field.id,
          field.link === null
            ? values[field.id]
            : free(field, id, links.returning(field, id, values[field.id])),
        ]),
      ),
      position: (position as string | undefined) ?? own.position,
      returning: own,
    };
  }
}

const stepOf = ([before, after]: readonly [unknown, unknown]): PieceStep<unknown> => ({ before, after });

function stepsOf(db: Database, { no }: TableRow, rows: readonly HistoryRow[]): Map<string, Steps> {
  const all = rows.flatMap(({ record_id, version, action, changes, no: at }) => {
    const step = { action, changes: JSON.parse(changes) as RecordHistory, no: at };
    if (record_id !== null) return [{ id: record_id, step }];
    if (action !== "create") return [];
    const born = db.query<{ id: string }>({
      text: `SELECT id FROM ${recordsTable(no)} WHERE version >= ? AND born = ?`,
      values: [version, version],
    });
    return born.map(({ id }) => ({ id, step }));
  });
  const byRecord = Map.groupBy(all, ({ id }) => id);
  return new Map([...byRecord].map(([id, steps]) => [id, steps.map(({ step }) => step)]));
}

/** Fields of a new record into which somebody else has written since, and in which these words still differ. */
function changedSince(
  db: Database,
  recordId: string,
  steps: Steps,
  fields: readonly StoredField[],
  isTakenBack: (change: Change, since: number) => boolean,
): string[] {
  const [own, since] = [new Set(steps.map(({ no }) => no)), steps[0]!.no];
  const rows = db.all<Change>`SELECT no, group_id, action, changes, undone_by FROM table_history
    WHERE record_id = ${recordId} AND no > ${since} ORDER BY no`;
  const others: RecordHistory[] = [];
  for (const row of rows) {
    if (own.has(row.no) || isTakenBack(row, since)) continue;
    // deleted and brought back, it holds what it held
    if (row.action === "create") others.pop();
    else others.push(JSON.parse(row.changes) as RecordHistory);
  }
  return fields
    .filter((field) => {
      const changes = others.flatMap(({ [field.id]: change }) => (change ? [change] : []));
      // what was taken back again changes nothing
      return changes.length > 0 && !isSame(field, changes[0]![0], changes.at(-1)![1]);
    })
    .map(({ id }) => id);
}

type Change = Pick<HistoryRow, "no" | "group_id" | "action" | "changes"> & { undone_by: string | null };

/** Whether a change and what took it back both came after a moment: together they did nothing, at whichever end of a link. */
function judgeTakenBack(db: Database, tableId: string, first: number) {
  let firstOf: ReadonlyMap<string, number> | undefined;
  return ({ group_id, undone_by }: Change, since: number): boolean => {
    if (undone_by !== null) return true;
    firstOf ??= new Map(readFirst().map(({ id, no }) => [id, no]));
    return (firstOf.get(group_id) ?? 0) > since;
  };

  /** The plus has the database begin there, and not with all that ever happened to the table. */
  function readFirst() {
    return db.all<{ id: string; no: number }>`SELECT undone_by AS id, min(no) AS no FROM table_history
      WHERE +table_id = ${tableId} AND no >= ${first} AND undone_by IS NOT NULL GROUP BY undone_by`;
  }
}

/** The order of links changes when linked records go and come back: it is nobody's word. */
function isSame({ field_type, link }: StoredField, one: unknown, other: unknown): boolean {
  if (link === null) return isSameCell(field_type, one, other);
  const [ids, otherIds] = [one, other].map((links) =>
    ((links ?? []) as readonly LinkedRecord[]).map(({ id }) => id).toSorted(),
  );
  return String(ids) === String(otherIds);
}
