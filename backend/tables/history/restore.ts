import { newId } from "#protocol/ids.ts";
import { isSystemField } from "#protocol/tables/fieldTypes.ts";
import type { Backend } from "../../core/backend.ts";
import { inSlices } from "../../core/slices.ts";
import { takeFieldsBack } from "../catalog/fieldsBack.ts";
import { everyField, fieldsOf, maySee } from "../fields.ts";
import { inTurn } from "../../core/inTurn.ts";
import { readPlaced } from "../recordRows.ts";
import { lastDeletion, type RecordHistory } from "../records/history.ts";
import { writeWhole } from "../records/wholeWork.ts";
import { type RecordChanges, writeRecords } from "../records/writeRecords.ts";
import { type Admitted, fieldsFor } from "../rights.ts";
import { findTable } from "../schema.ts";
import { fieldChangesSince, recordsAt } from "./past.ts";
import type { PastLinks } from "./pastLinks.ts";

const RECORDS_AT_ONCE = 100;

/** Found out beforehand, by the thread: after long it takes a while. */
interface PastState {
  at: number;
  links: PastLinks;
}

/**
 * The table as it was at that state, fields and records: as changes of its own, which everybody sees and which can be
 * taken back. What people write into it meanwhile stays. Answers how many records have changed, and how often fields.
 */
export function restoreTable(
  backend: Backend,
  admitted: Admitted,
  state: PastState,
  changedIds: readonly string[],
): Promise<{ changed_records: number; changed_fields: number }> {
  const { db } = backend;
  const { id } = admitted.table;
  return inTurn(`restore ${id}`, async () => {
    let groupId = "";
    await writeWhole(backend, admitted, (id, signal) => {
      groupId = id;
      return inSlices(steps(signal));
    });
    return db.get<{ changed_records: number; changed_fields: number }>`
      SELECT count(DISTINCT record_id) AS changed_records, count(*) FILTER (WHERE record_id IS NULL) AS changed_fields
      FROM table_history WHERE table_id = ${id} AND group_id = ${groupId}`!;

    function* steps(signal: AbortSignal) {
      // fields that aren't for this person stay as they are
      const own = new Set(
        everyField(db, id).flatMap((field) => (maySee(field, admitted.role) ? [field.id] : [])),
      );
      for (const { version, ...change } of fieldChangesSince(db, id, state.at)) {
        const fields = change.fields.filter((fieldId) => own.has(fieldId));
        yield takeFieldsBack(backend, admitted, { ...change, fields }, version, { groupId, via: "restore" });
      }
      // records can only be linked once both of them are back
      const rounds = fieldsOf(db, id).some(({ link }) => link !== null) ? 2 : 1;
      for (let round = 0; round < rounds; round++)
        for (let first = 0; first < changedIds.length; first += RECORDS_AT_ONCE) {
          signal.throwIfAborted();
          const ids = changedIds.slice(first, first + RECORDS_AT_ONCE);
          yield db.transaction(() => restoreRecords(backend, admitted, state, ids, groupId));
        }
    }
  });
}

/**
 * Restores one record as it was, also when it was deleted since. Answers how many cells have changed; nothing if it
 * wasn't there.
 */
export function restoreRecord(
  backend: Backend,
  admitted: Admitted,
  state: PastState,
  recordId: string,
): number | undefined {
  const { db } = backend;
  const { id } = admitted.table;
  if (!recordsAt(db, admitted.table, state.at, [recordId]).has(recordId)) return undefined;
  const groupId = newId(backend.now());
  db.transaction(() => restoreRecords(backend, admitted, state, [recordId], groupId));
  const row = db.get<{ action: string; changes: string }>`SELECT action, changes FROM table_history
    WHERE table_id = ${id} AND group_id = ${groupId} AND record_id = ${recordId}`;
  const cells =
    row?.action === "create"
      ? (readPlaced(db, admitted.table, fieldsFor(backend, admitted), [recordId]).get(recordId)?.cells ?? {})
      : (JSON.parse(row?.changes ?? "{}") as RecordHistory);
  return Object.keys(cells).filter((key) => !key.startsWith("__")).length;
}

function restoreRecords(
  backend: Backend,
  admitted: Admitted,
  { at, links }: PastState,
  ids: readonly string[],
  groupId: string,
) {
  const { db } = backend;
  const table = findTable(db, admitted.table.id);
  if (!table) return;
  const past = recordsAt(db, table, at, ids, links);
  const present = readPlaced(db, table, [], ids);
  const all = fieldsOf(db, table.id).filter(({ field_type }) => !isSystemField(field_type));
  const visible = new Set(fieldsFor(backend, admitted).map(({ id }) => id));
  const changes = { create: [], update: [], remove: [] } as {
    [Key in "create" | "update" | "remove"]: NonNullable<RecordChanges[Key]>[number][];
  };
  for (const id of ids) {
    const record = past.get(id);
    if (!record) {
      if (present.has(id)) changes.remove.push(id);
      continue;
    }
    const { position, cells } = record;
    const isThere = present.has(id);
    const fields = Object.fromEntries(
      all
        .filter((field) => !isThere || visible.has(field.id))
        .map((field) => [field.id, cells.get(field.id) ?? null]),
    );
    const returning = isThere ? undefined : lastDeletion(db, table.id, id);
    if (isThere) changes.update.push({ id, fields, position });
    else if (returning) changes.create.push({ id, fields, position, returning });
  }
  writeRecords(backend, table, changes, { who: admitted.who, groupId, via: "restore" });
}
