import type { OrderContext } from "#protocol/api/table.ts";
import { newId } from "#protocol/ids.ts";
import { allocatePositionIds } from "#protocol/tables/positions.ts";
import { recordsTable } from "../physical.ts";
import type { Source, TableRow } from "../schema.ts";
import type { NewRecord, Placed } from "./writeRecords.ts";

/** How many neighbours on each side get new keys when a gap is used up. */
const NEIGHBOURS = 500;

interface Gap {
  left: string | null;
  right: string | null;
}

/** New records with their places beside the anchor, and with the values of the group in which they are made. */
export function placeNew(
  db: Source,
  table: TableRow,
  records: readonly NewRecord[],
  { anchor_record_id, position = "after", group_values = {} }: OrderContext = {},
): { create: NewRecord[]; spread: Placed[] } {
  const create = records.map((record) => ({
    ...record,
    id: record.id ?? newId(),
    fields: { ...group_values, ...record.fields },
  }));
  const gap = anchor_record_id === undefined ? undefined : findGap(db, table, anchor_record_id, position);
  if (!gap) return { create, spread: [] };
  const { placed, spread } = placeIn(
    db,
    table,
    gap,
    create.map(({ id }) => id),
  );
  return {
    create: create.map((record, index) => ({ ...record, position: placed[index]!.position })),
    spread,
  };
}

/**
 * The keys between which something stands beside the anchor; undefined when that has gone. Records that are `moving`
 * don't count, as if they had left already.
 */
export function findGap(
  db: Source,
  { no }: Pick<TableRow, "no">,
  anchorId: string,
  side: "before" | "after",
  moving: readonly string[] = [],
): Gap | undefined {
  const name = recordsTable(no);
  const [anchor] = db.query<{ position: string }>({
    text: `SELECT position FROM ${name} WHERE n = (SELECT n FROM record_places WHERE record_id = ? AND table_no = ?)`,
    values: [anchorId, no],
  });
  if (!anchor) return undefined;
  const next = (sign: "<" | ">") =>
    db.query<{ position: string }>({
      text: `SELECT position FROM ${name} WHERE position ${sign} ? AND id NOT IN (SELECT value FROM json_each(?))
        ORDER BY position ${sign === "<" ? "DESC" : "ASC"} LIMIT 1`,
      values: [anchor.position, JSON.stringify(moving)],
    })[0]?.position ?? null;
  const own = moving.includes(anchorId) ? undefined : anchor.position;
  return side === "after"
    ? { left: own ?? next("<"), right: next(">") }
    : { left: next("<"), right: own ?? next(">") };
}

/**
 * Places for these records, one after another in the gap. Where no more keys fit in, the records around it get new ones,
 * too, in the order in which they stand.
 */
export function placeIn(
  db: Source,
  { no }: Pick<TableRow, "no">,
  { left, right }: Gap,
  ids: readonly string[],
): { placed: Placed[]; spread: Placed[] } {
  try {
    return { placed: withKeys(ids, allocatePositionIds(left, right, ids)), spread: [] };
  } catch {
    const before = left === null ? [] : around("<=", left).reverse();
    const after = right === null ? [] : around(">=", right);
    const [first, last] = [before.length > NEIGHBOURS ? before.shift() : null, after[NEIGHBOURS] ?? null];
    const own = new Set(ids);
    const standing = (rows: typeof after) =>
      rows.slice(0, NEIGHBOURS).flatMap(({ id }) => (own.has(id) ? [] : [id]));
    const all = [...standing(before), ...ids, ...standing(after)];
    const keyed = withKeys(all, allocatePositionIds(first?.position ?? null, last?.position ?? null, all));
    return {
      placed: keyed.filter(({ id }) => own.has(id)),
      spread: keyed.filter(({ id }) => !own.has(id)),
    };
  }

  function around(sign: "<=" | ">=", position: string) {
    return db.query<{ id: string; position: string }>({
      text: `SELECT id, position FROM ${recordsTable(no)} WHERE position ${sign} ?
        ORDER BY position ${sign === "<=" ? "DESC" : "ASC"} LIMIT ${NEIGHBOURS + 1}`,
      values: [position],
    });
  }
}

const withKeys = (ids: readonly string[], keys: readonly string[]): Placed[] =>
  ids.map((id, index) => ({ id, position: keys[index]! }));
