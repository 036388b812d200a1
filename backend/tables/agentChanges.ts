import type { LeftReason } from "#protocol/agent/timeline.ts";
import { newId } from "#protocol/ids.ts";
import { isAtLeast, roleOn, standingOn } from "../access/roles.ts";
import type { Backend } from "../core/backend.ts";
import type { Actor, RecordImpact, ResourceKind } from "../core/resourceDesk.ts";
import { inSlices } from "../core/slices.ts";
import { isoTime } from "../core/time.ts";
import type { FieldsChange } from "./catalog/fieldHistory.ts";
import { takeFieldsBack } from "./catalog/fieldsBack.ts";
import type { StoredField } from "./fields.ts";
import { recordsTable } from "./physical.ts";
import { cellOf } from "./query/where.ts";
import { type HistoryRow, noteChange, type WrittenVia } from "./records/history.ts";
import { planRecordsBack } from "./records/takeBack.ts";
import { writeRecords } from "./records/writeRecords.ts";
import { type Admitted, fieldsFor, placeOf } from "./rights.ts";
import { findTable } from "./schema.ts";

type Change = HistoryRow & { table_id: string; via: WrittenVia };

/** What runs of agents did to one table, in its order, and has not been taken back. */
interface Work {
  admitted: Admitted;
  changes: readonly Change[];
  /** The table itself was made, or put into the trash: it goes or comes back as a whole. */
  whole?: "made" | "trashed";
  /** Why a table stays that would go. */
  reason?: LeftReason;
}

/**
 * What agents did to tables, and taking it back: records, fields, and tables that they have made. All of it stands in the
 * tables' history, also what was taken back, so that this can be taken back itself.
 */
export function agentChanges(backend: Backend): NonNullable<ResourceKind["agents"]> {
  const { db, resources, now } = backend;

  return {
    impactOf: (who, runIds) => worksOf(who, runIds).flatMap((work) => impactOf(work) ?? []),

    async takeBack(who, runIds, leave = []) {
      const works = worksOf(who, runIds).filter(
        ({ admitted, reason }) => !reason && !leave.includes(admitted.table.id),
      );
      await inSlices(takeBack(works));
    },
  };

  function worksOf(who: Actor, runIds: readonly string[]): Work[] {
    const runs = JSON.stringify(runIds);
    const rows = db.all<Change>`SELECT no, table_id, version, group_id, record_id, action, changes, via
      FROM table_history
      WHERE agent_run_id IN (SELECT value FROM json_each(${runs})) AND undone_by IS NULL AND via <> 'schema'
      ORDER BY no`;
    return [...Map.groupBy(rows, ({ table_id }) => table_id)].flatMap(([id, changes]): Work[] => {
      const table = findTable(db, id)!;
      const whole = changes.map(({ action }) => action).find(isOfWhole);
      if (whole) {
        const isDone = (table.trashed_at !== null) === (whole === "made");
        const role = standingOn(backend, who.userId, placeOf(table));
        if (isDone || role !== "manager") return [];
        const reason = whole === "made" && isChangedByOthers(id, runs) ? "changed_since" : undefined;
        return [{ admitted: { who, table, role }, changes, whole, ...(reason && { reason }) }];
      }
      const role = roleOn(backend, who.userId, placeOf(table));
      return isAtLeast(role, "editor") ? [{ admitted: { who, table, role }, changes }] : [];
    });
  }

  /** What was taken back is nobody's work any more. */
  function isChangedByOthers(tableId: string, runs: string): boolean {
    const row = db.get`SELECT 1 FROM table_history
      WHERE table_id = ${tableId} AND undone_by IS NULL AND via NOT IN ('undo', 'schema')
        AND (agent_run_id IS NULL OR agent_run_id NOT IN (SELECT value FROM json_each(${runs}))) LIMIT 1`;
    return row !== undefined;
  }

  function impactOf({ admitted, changes, whole, reason }: Work): RecordImpact | undefined {
    const { id, name: title } = admitted.table;
    if (whole) {
      const isRemoved = whole === "made" && !reason;
      return {
        id,
        title,
        changes: changes.length,
        ...(isRemoved && { isRemoved }),
        ...(reason && { reason }),
      };
    }
    const [ofFields, ofRecords] = [changes.filter(isOfFields), changes.filter((row) => !isOfFields(row))];
    const imported = countImported(admitted.table.no, ofRecords.filter(isImport));
    const others = ofRecords.filter((row) => !isImport(row) || !imported.has(row.version));
    const back = planRecordsBack(db, admitted.table, others, fieldsFor(backend, admitted));
    const { create = [], update = [], remove = [] } = back.changes;
    const removed = [...imported.values()].reduce((sum, some) => sum + some, remove.length);
    const count = create.length + update.length + removed + ofFields.length;
    if (count === 0)
      return back.skipped.length > 0
        ? {
            id,
            title,
            changes: new Set(back.skipped.map(({ record_id }) => record_id)).size,
            reason: "changed_since",
          }
        : undefined;
    const details = {
      records_inserted: removed,
      records_updated: update.length,
      records_deleted: create.length,
    };
    return { id, title, changes: count, ...(ofFields.length === 0 && { details }) };
  }

  /** How many records a piece of an import made, by version. Those of which some were changed since are missing. */
  function countImported(tableNo: number, pieces: readonly Change[]): Map<number, number> {
    if (pieces.length === 0) return new Map();
    const rows = db.query<{ born: number; count: number }>({
      text: `SELECT born, count(*) AS count FROM ${recordsTable(tableNo)}
        WHERE version >= ? AND born IN (SELECT value FROM json_each(?)) GROUP BY born HAVING max(version) = born`,
      values: [pieces[0]!.version, JSON.stringify(pieces.map(({ version }) => version))],
    });
    return new Map(rows.map(({ born, count }) => [born, count]));
  }

  /**
   * Takes work back, for `inSlices`. The last thing first, in whichever table it was: records are back before others
   * link to them again. Whoever takes the same back once more, since a crash came in between, goes on where it was.
   */
  function* takeBack(works: readonly Work[]) {
    for (const work of works) if (work.whole) yield db.transaction(() => takeWholeBack(work));
    const others = works.filter(({ whole }) => !whole);
    const steps = new Map(
      others.map(({ admitted }) => [admitted.table.id, { admitted, groupId: newId(now()) }]),
    );
    const changes = others.flatMap((work) => work.changes).sort((one, other) => one.no - other.no);
    for (const piece of piecesOf(changes)) {
      const { admitted, groupId } = steps.get(piece[0]!.table_id)!;
      yield db.transaction(() => {
        takePieceBack(admitted, piece, groupId);
        noteTaken(piece, groupId);
      });
    }
  }

  function takeWholeBack({ admitted: { who, table }, changes, whole }: Work) {
    const groupId = newId(now());
    if (whole === "made") {
      const moment = { tableId: table.id, version: table.version, groupId, who, time: isoTime(now()) };
      noteChange(db, { ...moment, via: "undo" }, null, "trashed");
      resources.trash(who, "kivdata", table.id);
    } else resources.restore(who, "kivdata", table.id);
    noteTaken(changes, groupId);
  }

  /** Notes what was taken back in one table. */
  function noteTaken(taken: readonly Change[], groupId: string) {
    db.run`UPDATE table_history SET undone_by = ${groupId}
      WHERE no IN (SELECT value FROM json_each(${JSON.stringify(taken.map(({ no }) => no))}))`;
    // what these had taken back stands again
    const groups = new Set(taken.flatMap(({ via, group_id }) => (via === "undo" ? [group_id] : [])));
    if (groups.size > 0)
      db.run`UPDATE table_history SET undone_by = NULL WHERE table_id = ${taken[0]!.table_id}
        AND undone_by IN (SELECT value FROM json_each(${JSON.stringify([...groups])}))`;
  }

  function takePieceBack({ who, table: { id }, role }: Admitted, piece: readonly Change[], groupId: string) {
    const admitted = { who, table: findTable(db, id)!, role };
    const fields = fieldsFor(backend, admitted);
    if (!isOfFields(piece[0]!)) {
      const { changes } = planRecordsBack(db, admitted.table, piece, fields);
      writeRecords(backend, admitted.table, changes, { who, fields, groupId, via: "undo" });
      return;
    }
    const change = JSON.parse(piece[0]!.changes) as FieldsChange;
    // the agent's own cells are gone by now: what a new field still holds is somebody else's
    const isFree = (fieldId: string) =>
      !fields.some((field) => field.id === fieldId && isFilled(admitted.table.no, field));
    const going = change.kind === "created" ? change.fields.filter(isFree) : change.fields;
    const step = { groupId, via: "undo" } as const;
    takeFieldsBack(backend, admitted, { ...change, fields: going }, piece[0]!.version, step);
  }

  function isFilled(tableNo: number, field: StoredField): boolean {
    if (field.link !== null)
      return db.get`SELECT 1 FROM record_links WHERE link = ${field.link} LIMIT 1` !== undefined;
    if (field.slot === null) return false;
    const text = `SELECT 1 FROM ${recordsTable(tableNo)} WHERE ${cellOf(field)} IS NOT NULL LIMIT 1`;
    return db.query({ text }).length > 0;
  }
}

const isOfWhole = (action: HistoryRow["action"]) => action === "made" || action === "trashed";
const isOfFields = ({ action }: HistoryRow) => action === "schema";

/** A piece of an import, with all records that it made. */
const isImport = ({ record_id, action }: HistoryRow) => record_id === null && action === "create";
const standsAlone = (row: HistoryRow) => isOfFields(row) || isImport(row);

/** How many changes are taken back at once; more would hold people up. */
const MANY = 500;

/**
 * The last first: each change of fields and each piece of an import by itself, and all changes of a table's records
 * between two others together, as long as these are few.
 */
function* piecesOf(changes: readonly Change[]): Generator<readonly Change[]> {
  for (let end = changes.length; end > 0;) {
    let start = end - 1;
    const belongs = (before: Change | undefined) =>
      before !== undefined &&
      !standsAlone(before) &&
      before.table_id === changes[start]!.table_id &&
      (end - start < MANY || before.version === changes[start]!.version);
    if (!standsAlone(changes[start]!)) while (belongs(changes[start - 1])) start--;
    yield changes.slice(start, end);
    end = start;
  }
}
