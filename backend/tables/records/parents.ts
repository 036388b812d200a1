import { TABLE_LIMITS } from "#protocol/tables/limits.ts";
import type { LinkedRecord } from "#protocol/tables/model.ts";
import type { StoredField } from "../fields.ts";
import { recordsTable } from "../physical.ts";
import { endsOf } from "../recordRows.ts";
import type { Source, TableRow } from "../schema.ts";
import type { CheckedCells, Refusal } from "./checkCells.ts";

/** Whether records can hang below others by this field: each below one of the same table. */
export const isParentField = ({ field_type, table_id, options }: StoredField) =>
  field_type === "link" &&
  options.foreignTableId === table_id &&
  options.isOneWay === true &&
  options.relationship === "ManyOne";

/** The fields by which a table's records stand below each other: its views name them. */
export function parentFieldsOf(db: Source, tableId: string, fields: readonly StoredField[]): StoredField[] {
  const possible = fields.filter(isParentField);
  if (possible.length === 0) return [];
  const named = db.query<{ id: string | null }>({
    text: `SELECT DISTINCT settings ->> '$.config.subRecordParentFieldId' AS id FROM table_views WHERE table_id = ?`,
    values: [tableId],
  });
  const ids = new Set(named.map(({ id }) => id));
  return possible.filter(({ id }) => ids.has(id));
}

/** The last one that hangs below the record. */
export function lastBelow(db: Source, { no }: TableRow, field: StoredField, parentId: string) {
  const [here, there] = endsOf(field);
  const [row] = db.query<{ id: string }>({
    text: `SELECT child.id FROM record_places
      JOIN record_links ON link = ? AND ${there} = record_places.n
      JOIN ${recordsTable(no)} AS child ON child.n = ${here}
      WHERE record_id = ? ORDER BY child.position DESC LIMIT 1`,
    values: [field.link, parentId],
  });
  return row?.id;
}

/**
 * Keeps records from hanging below themselves, and deeper than a table shows them. `also` is a field by which records
 * hang below others although no view says so yet.
 */
export function createParentJudge(
  db: Source,
  { id: tableId, no }: Pick<TableRow, "id" | "no">,
  fields: readonly StoredField[],
  also?: string,
) {
  const named = parentFieldsOf(db, tableId, fields);
  const parentFields = fields.filter((field) => named.includes(field) || field.id === also);
  /** The parents of records that are being made, by field and record. */
  const coming = new Map<string, string>();
  const keyOf = (field: StoredField, recordId: string) => `${field.id} ${recordId}`;

  return {
    /** Told of new records before any of them is judged: they may hang below each other. */
    expect(recordId: string, cells: CheckedCells) {
      for (const field of parentFields) {
        const parent = parentIn(cells, field);
        if (parent) coming.set(keyOf(field, recordId), parent);
      }
    },

    refusalOf(
      recordId: string,
      cells: CheckedCells,
    ): (Pick<Refusal, "code"> & { field_id: string }) | undefined {
      for (const field of parentFields) {
        const parent = parentIn(cells, field);
        if (!parent) continue;
        const levels = levelsAbove(field, recordId, parent);
        if (levels === undefined) return { field_id: field.id, code: "PARENT_CYCLE" };
        if (levels + 1 + levelsBelow(field, recordId) > TABLE_LIMITS.depth)
          return { field_id: field.id, code: "PARENT_DEPTH" };
      }
      return undefined;
    },
  };

  /** The levels above a record; undefined when it would hang below itself. */
  function levelsAbove(field: StoredField, recordId: string, parent: string): number | undefined {
    let levels = 0;
    for (let above: string | undefined = parent; above && levels <= TABLE_LIMITS.depth; levels++) {
      if (above === recordId) return undefined;
      above = coming.get(keyOf(field, above)) ?? parentOf(field, above);
    }
    return levels;
  }

  function parentOf(field: StoredField, recordId: string): string | undefined {
    const [here, there] = endsOf(field);
    const [row] = db.query<{ id: string }>({
      text: `SELECT parent.id FROM record_places
        JOIN record_links ON link = ? AND ${here} = record_places.n
        JOIN ${recordsTable(no)} AS parent ON parent.n = ${there}
        WHERE record_id = ?`,
      values: [field.link, recordId],
    });
    return row?.id;
  }

  function levelsBelow(field: StoredField, recordId: string): number {
    const [here, there] = endsOf(field);
    const [row] = db.query<{ levels: number | null }>({
      text: `WITH RECURSIVE below (n, level) AS (
          SELECT n, 0 FROM record_places WHERE record_id = ?
          UNION SELECT ${here}, level + 1 FROM below JOIN record_links ON link = ? AND ${there} = n
            WHERE level < ${TABLE_LIMITS.depth})
        SELECT max(level) AS levels FROM below`,
      values: [recordId, field.link],
    });
    return row?.levels ?? 0;
  }
}

const parentIn = (cells: CheckedCells, { id }: StoredField) =>
  (cells.get(id) as readonly LinkedRecord[] | null | undefined)?.[0]?.id;
