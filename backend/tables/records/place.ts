import type { OrderContext } from "#protocol/api/table.ts";
import { allocatePositionIds } from "#protocol/tables/positions.ts";
import { newId } from "#protocol/ids.ts";
import { recordsTable } from "../physical.ts";
import type { Source, TableRow } from "../schema.ts";
import type { NewRecord } from "./writeRecords.ts";

/** New records with their places beside the anchor, and with the values of the group in which they are made. */
export function placeNew(
  db: Source,
  table: TableRow,
  records: readonly NewRecord[],
  { anchor_record_id, position = "after", group_values = {} }: OrderContext = {},
): NewRecord[] {
  const named = records.map((record) => ({
    ...record,
    id: record.id ?? newId(),
    fields: { ...group_values, ...record.fields },
  }));
  const gap = anchor_record_id === undefined ? undefined : findGap(db, table, anchor_record_id, position);
  if (!gap) return named;
  const ids = named.map(({ id }) => id);
  const keys = allocatePositionIds(gap.left, gap.right, ids);
  return named.map((record, index) => ({ ...record, position: keys[index] }));
}

/** The keys beside the anchor; undefined when it has gone. */
export function findGap(
  db: Source,
  { no }: Pick<TableRow, "no">,
  anchorId: string,
  side: "before" | "after",
): { left: string | null; right: string | null } | undefined {
  const name = recordsTable(no);
  const [anchor] = db.query<{ position: string }>({
    text: `SELECT position FROM ${name} WHERE n = (SELECT n FROM record_places WHERE record_id = ? AND table_no = ?)`,
    values: [anchorId, no],
  });
  if (!anchor) return undefined;
  const [next] = db.query<{ position: string | null }>({
    text:
      side === "after"
        ? `SELECT min(position) AS position FROM ${name} WHERE position > ?`
        : `SELECT max(position) AS position FROM ${name} WHERE position < ?`,
    values: [anchor.position],
  });
  const other = next?.position ?? null;
  return side === "after" ? { left: anchor.position, right: other } : { left: other, right: anchor.position };
}
