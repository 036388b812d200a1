import { type Doc, Map as SharedMap, type Transaction } from "yjs";
import { LIVE_POSITION, liveKey } from "#protocol/tables/liveTable.ts";
import { isPosition } from "#protocol/tables/positions.ts";
import type { Database } from "../../core/database.ts";
import { fieldsOf } from "../fields.ts";
import { lastDeletion } from "../records/history.ts";
import type { ChangedRecord, NewRecord } from "../records/writeRecords.ts";
import type { TableRow } from "../schema.ts";
import { recordsIn, standingOf } from "./fill.ts";

export interface LiveEdits {
  create: NewRecord[];
  update: ChangedRecord[];
  remove: string[];
  /** Every record that was touched, also where nothing of it can be written. */
  touched: string[];
  /** Records into which somebody wrote although they had been deleted: these stay so. */
  late: string[];
}

/** The keys that have changed in each record, or undefined when it was put there as a whole, or taken out. */
type TouchedRecords = ReadonlyMap<string, ReadonlySet<string> | undefined>;

const RECORD_ID = /^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/;

/** What people have changed in the document. They can have written anything at all into it. */
export function editsIn(db: Database, table: TableRow, document: Doc, touched: TouchedRecords): LiveEdits {
  const records = recordsIn(document);
  const standing = standingOf(db, table, [...touched.keys()]);
  const fieldIds = new Map(fieldsOf(db, table.id).map(({ id }) => [liveKey(id), id]));
  const edits: LiveEdits = { create: [], update: [], remove: [], touched: [...touched.keys()], late: [] };

  for (const [id, keys] of touched) {
    const record = records.get(id);
    if (!(record instanceof SharedMap)) {
      if (standing.has(id)) edits.remove.push(id);
      continue;
    }
    const position = record.get(LIVE_POSITION);
    const place = isPosition(position) ? position : undefined;
    if (standing.has(id)) {
      const changed = keys ?? [...fieldIds.keys(), LIVE_POSITION];
      edits.update.push({
        id,
        fields: cellsOf(record, changed),
        position: [...changed].includes(LIVE_POSITION) ? place : undefined,
      });
    } else if (RECORD_ID.test(id)) {
      const fields = cellsOf(record, record.keys());
      const returning = lastDeletion(db, table.id, id);
      // whoever takes back a deletion brings the whole record; a single cell comes from somebody who hasn't heard of it
      if (returning && !place) edits.late.push(id);
      else edits.create.push({ id, fields, position: place, ...(returning && { returning }) });
    }
  }
  return edits;

  function cellsOf(record: SharedMap<unknown>, keys: Iterable<string>): Record<string, unknown> {
    // those of a field that was just deleted keep their key, and are refused like any that don't exist
    return Object.fromEntries(
      [...keys].flatMap((key) =>
        key === LIVE_POSITION ? [] : [[fieldIds.get(key) ?? key, record.get(key) ?? null]],
      ),
    );
  }
}

export function touchedBy(document: Doc, { changed }: Transaction): TouchedRecords {
  const records = recordsIn(document);
  const touched = new Map<string, ReadonlySet<string> | undefined>();
  for (const [type, keys] of changed) {
    const own = type._item;
    if (type.parent === (records as unknown) && own?.parentSub && !touched.has(own.parentSub))
      touched.set(own.parentSub, keys as ReadonlySet<string>);
  }
  for (const id of changed.get(records as never) ?? []) if (id !== null) touched.set(id, undefined);
  return touched;
}
