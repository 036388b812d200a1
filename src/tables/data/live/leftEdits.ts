/*
 * Finds what a kept copy holds beyond the state its server is known to have, and turns it into
 * requests. The copy's updates are replayed into a document of their own, where each record is
 * compared with the snapshot `copy.known`. The differences then become creates, updates and
 * removals that share one operation group.
 */
import { applyUpdate, Doc, Map as SharedMap, typeMapGetSnapshot } from "yjs";
import type { OrderContext } from "#protocol/api/table.ts";
import { isSystemField } from "#protocol/tables/fieldTypes.ts";
import { TABLE_LIMITS } from "#protocol/tables/limits.ts";
import { LIVE_POSITION, LIVE_RECORDS, liveKey } from "#protocol/tables/liveTable.ts";
import type { CellValue, TableField } from "#protocol/tables/model.ts";
import { type CopyContent, holdsUnsentEdits } from "#src/realtime/collabDocument.ts";
import { inParts, type LiveWrite } from "./unsentEdits.ts";

/** What an earlier window has left in the copy of a table on this computer, and no server has. */

interface LeftCell {
  /** `liveKey` of its field. */
  key: string;
  /** What the person wrote; undefined for none. */
  value: unknown;
  /** The cell's value as the server had it. */
  base: unknown;
}

interface LeftRecord {
  id: string;
  /**
   * True when the known snapshot has no such record, so it has to be created rather than updated.
   */
  isNew: boolean;
  cells: LeftCell[];
}

interface LeftEdits {
  changed: LeftRecord[];
  removed: string[];
  /** The ids of all records that stand, as they follow each other. */
  order: string[];
}

const NOTHING_LEFT: LeftEdits = { changed: [], removed: [], order: [] };

/**
 * Compares each record now with the same record in the snapshot. The document is built for this
 * alone and destroyed before returning; a copy without unsent edits never gets that far.
 */
function leftIn(copy: CopyContent): LeftEdits {
  if (!holdsUnsentEdits(copy)) return NOTHING_LEFT;
  // with what was written over
  const document = new Doc({ gc: false });
  document.transact(() => copy.updates.forEach((update) => applyUpdate(document, update)));
  const records = document.getMap(LIVE_RECORDS);
  // Reads a key as it stood in the snapshot, which needs the overwritten content that `gc: false`
  // keeps.
  const known = (of: SharedMap<unknown>, key: string): unknown => typeMapGetSnapshot(of, key, copy.known);
  const left: LeftEdits = { changed: [], removed: [], order: [] };
  const places = new Map<string, string>();
  // `_map` also has the keys of deleted entries, which the public `keys()` skips; removed records
  // would go unnoticed with that.
  for (const id of records._map.keys()) {
    const [record, before] = [records.get(id), known(records, id)];
    const wasThere = before instanceof SharedMap;
    if (!(record instanceof SharedMap)) {
      // A record both made and removed since the snapshot leaves nothing to send.
      if (wasThere) left.removed.push(id);
      continue;
    }
    places.set(id, String(record.get(LIVE_POSITION)));
    const keys = new Set([...record._map.keys(), ...(wasThere ? before._map.keys() : [])]);
    keys.delete(LIVE_POSITION);
    const cells = [...keys]
      .map((key) => ({ key, value: record.get(key), base: wasThere ? known(before, key) : undefined }))
      .filter(({ value, base }) => JSON.stringify(value) !== JSON.stringify(base));
    // A new record counts even without cells, while a known one needs a changed cell; a different
    // position alone doesn't list it.
    if (cells.length > 0 || !wasThere) left.changed.push({ id, isNew: !wasThere, cells });
  }
  left.order = [...places.keys()].sort((one, other) => (places.get(one)! < places.get(other)! ? -1 : 1));
  document.destroy();
  return left;
}

/** The cells that hold something, record by record. */
export const unsentRecords = (copy: CopyContent): [key: string, value: unknown][][] =>
  leftIn(copy)
    .changed.map(({ cells }) =>
      cells.flatMap(({ key, value }): [string, unknown][] => (value === undefined ? [] : [[key, value]])),
    )
    .filter((cells) => cells.length > 0);

/** What a copy of the table holds as a window would have asked for it, in one step to undo. */
export function writtenIn(copy: CopyContent, fields: readonly TableField[]): LiveWrite[] {
  const { changed, removed, order } = leftIn(copy);
  const operation_group_id = crypto.randomUUID();
  const fieldIds = new Map(
    fields.filter(({ field_type }) => !isSystemField(field_type)).map(({ id }) => [liveKey(id), id]),
  );
  const cellsOf = ({ cells }: LeftRecord, side: "value" | "base") =>
    Object.fromEntries(
      cells.flatMap((cell) => {
        const fieldId = fieldIds.get(cell.key);
        // An emptied cell goes as null, because undefined would vanish from the JSON. Cells of
        // system fields or of fields not in `fields` are dropped.
        return fieldId ? [[fieldId, (cell[side] ?? null) as CellValue | null]] : [];
      }),
    );

  const made = new Map(changed.filter(({ isNew }) => isNew).map((record) => [record.id, record]));
  const updates = changed
    .filter(({ isNew }) => !isNew)
    .map((record) => ({
      record_id: record.id,
      fields: cellsOf(record, "value"),
      base_snapshot: cellsOf(record, "base"),
    }))
    .filter((update) => Object.keys(update.fields).length > 0);
  // Runs keep their order, since a later one may be anchored to a record that an earlier one
  // creates.
  return [
    ...runsOf(order, made).map((run): LiveWrite => {
      const records = run.record_ids.map((id) => cellsOf(made.get(id)!, "value"));
      return { kind: "create", request: { ...run, records, operation_group_id } };
    }),
    ...inParts(updates, (part) => ({ kind: "update", request: { updates: part, operation_group_id } })),
    ...inParts(removed, (record_ids) => ({ kind: "remove", request: { record_ids, operation_group_id } })),
  ];
}

/** New records as they follow each other, beside what stood there before. */
function runsOf(order: readonly string[], made: ReadonlyMap<string, unknown>) {
  // With the order a, n1, n2, b, n3 and the n's new, this gives n1 and n2 after a, then n3 after
  // b.
  const runs: { record_ids: string[]; order_context: OrderContext }[] = [];
  for (const [index, id] of order.entries()) {
    if (!made.has(id)) continue;
    const before = order[index - 1];
    const last = runs.at(-1)?.record_ids ?? [];
    // Without the check for undefined, a new record in first place would match the empty fallback
    // list and be lost in it. A full run ends here, and the next is anchored to its last record.
    if (before !== undefined && last.at(-1) === before && last.length < TABLE_LIMITS.write) last.push(id);
    else runs.push({ record_ids: [id], order_context: placeAfter(before) });
  }
  return runs;

  function placeAfter(before: string | undefined): OrderContext {
    if (before !== undefined) return { anchor_record_id: before };
    // Nothing stands before the first record, so it goes before the nearest one that isn't new; if
    // all are new, no anchor is given.
    const next = order.find((id) => !made.has(id));
    return next === undefined ? {} : { anchor_record_id: next, position: "before" };
  }
}
