/*
 * Turns stored rows of a table into records with cells. A cell comes from one of three sources: a
 * column of the record's row, the rows of `record_links`, or what the row says about its own
 * making and last change. `readRecords` brings them together for records given by number, and
 * `readPlaced` builds on it for records given by id, adding their positions. Link cells need the
 * other table's primary field, which `findTitles` looks up to name the linked records.
 */
import { addressIn, type FileAddresses } from "#protocol/fileAddresses.ts";
import type {
  AttachmentReference,
  Cells,
  CellValue,
  LinkedRecord,
  TableRecord,
} from "#protocol/tables/model.ts";
import { cellText } from "#protocol/tables/cellText.ts";
import { fromColumn } from "./columns.ts";
import { type StoredField, toField } from "./fields.ts";
import { column, type RecordRow, recordsTable } from "./physical.ts";
import type { FieldRow, Source, TableRow } from "./schema.ts";

/**
 * These records, in this order, with the cells of these fields: those that whoever asks may see. Works on the main
 * thread and in a reader. Numbers that stand for no record are passed over. `files` says where those in cells are.
 */
export function readRecords(
  db: Source,
  table: Pick<TableRow, "id" | "no">,
  fields: readonly StoredField[],
  ns: readonly number[],
  files?: FileAddresses,
): TableRecord[] {
  // A field without a slot has no column to select; naming one would break the query.
  const columns = fields.filter(({ slot }) => slot !== null);
  // The numbers travel as one JSON value, so the statement has a single parameter however many
  // records are asked for.
  const rows = db.query<RecordRow & Record<string, unknown>>({
    text: `SELECT n, id, version, created_at, created_by, updated_at, updated_by
      ${columns.map(({ slot }) => `, ${column(slot!)}`).join("")}
      FROM ${recordsTable(table.no)} WHERE n IN (SELECT value FROM json_each(?))`,
    values: [JSON.stringify(ns)],
  });
  // The query promises no order, so rows are looked up by number and put in the caller's order
  // below.
  const byNumber = new Map(rows.map((row) => [row.n, row]));
  // One query per link field covers all the records, instead of one per record.
  const links = fields
    .filter(({ link }) => link !== null)
    .map((field) => ({ field, of: readLinks(db, field, ns) }));

  return ns
    .flatMap((n) => {
      const row = byNumber.get(n);
      // Missing rows drop out before `order` is given, so it has no gaps: for 5, 9, 7 without a
      // row 9, record 7 gets order 1. A number given twice yields its record twice.
      return row ? [row] : [];
    })
    .map((row, order) => {
      const cells: Record<string, CellValue> = {};
      for (const field of columns) {
        const value = fromColumn(field, row[column(field.slot!)]);
        if (value === undefined) continue;
        const isOfFiles = files && field.field_type === "attachment";
        cells[field.id] = isOfFiles ? withAddresses(value as AttachmentReference[], files) : value;
      }
      for (const { field, of } of links) {
        const linked = of.get(row.n);
        // A record without links gets no cell here, not an empty list.
        if (linked) cells[field.id] = linked;
      }
      for (const field of fields) {
        const value = ownValue(field, row);
        if (value !== undefined) cells[field.id] = value;
      }
      return {
        id: row.id,
        table_id: table.id,
        fields: cells,
        order,
        version: row.version,
        created_at: row.created_at,
        updated_at: row.updated_at,
        created_by_id: row.created_by,
        updated_by_id: row.updated_by,
      };
    });
}

export interface PlacedCells {
  position: string;
  created_at: string;
  created_by: string;
  cells: Cells;
}

/** Those of these records that are there, by their ids, with their places. */
export function readPlaced(
  db: Source,
  table: Pick<TableRow, "id" | "no">,
  fields: readonly StoredField[],
  ids: readonly string[],
): Map<string, PlacedCells> {
  // `record_places` leads from ids to numbers within this table, so unknown ids and those of other
  // tables fall away here.
  const rows = db.query<{ n: number; id: string; position: string }>({
    text: `SELECT n, id, position FROM ${recordsTable(table.no)} WHERE n IN (SELECT n FROM record_places
      WHERE table_no = ? AND record_id IN (SELECT value FROM json_each(?)))`,
    values: [table.no, JSON.stringify(ids)],
  });
  // `readRecords` doesn't return positions, so they are kept by id and joined again below. Every
  // number passed on comes from these rows, so each record finds its position.
  const positions = new Map(rows.map(({ id, position }) => [id, position]));
  const records = readRecords(
    db,
    table,
    fields,
    rows.map(({ n }) => n),
  );
  return new Map(
    records.map(({ id, fields: cells, created_at, created_by_id: created_by }) => [
      id,
      { position: positions.get(id)!, created_at, created_by, cells },
    ]),
  );
}

/**
 * Makes new objects with the address added and leaves the given references as they are.
 */
const withAddresses = (references: readonly AttachmentReference[], files: FileAddresses) =>
  references.map((file) => ({ ...file, url: addressIn(files, file.file_id, file.name) }));

/** What a record knows of itself, for fields that show it. */
export function ownValue(
  { field_type }: StoredField,
  row: Pick<RecordRow, "created_at" | "updated_at" | "created_by" | "updated_by">,
): string | undefined {
  switch (field_type) {
    case "created_time":
      return row.created_at;
    case "last_modified_time":
      return row.updated_at;
    case "created_by":
      return row.created_by;
    case "last_modified_by":
      return row.updated_by;
    default:
      // Tells `readRecords` to leave alone the cell it may already have filled from a column or
      // from links.
      return undefined;
  }
}

/** What a link field shows for these records, by their number. */
export function readLinks(
  db: Source,
  field: StoredField,
  ns: readonly number[],
): Map<number, LinkedRecord[]> {
  const found = new Map<number, LinkedRecord[]>();
  const other = findTitles(db, field.options.foreignTableId);
  // Without a live primary field on the other side there are no titles to show, so no record gets
  // links.
  if (!other) return found;
  // Both ends of a link share the rows of `record_links`. With link 4, field 4 finds its own
  // records under `source`, while a field 9 with the same link finds them under `target`.
  const [here, there] = endsOf(field);
  // Seen from the source, links keep the place they were given; seen from the target, they follow
  // the order of records in the other table. The join drops links whose other record has no row.
  const rows = db.query<{ here: number; id: string; title: unknown }>({
    text: `SELECT ${here} AS here, other.id, ${other.column} AS title
      FROM record_links JOIN ${recordsTable(other.no)} AS other ON other.n = ${there}
      WHERE link = ? AND ${here} IN (SELECT value FROM json_each(?))
      ORDER BY ${here}, ${here === "source" ? "record_links.place" : "other.position"}`,
    values: [field.link, JSON.stringify(ns)],
  });
  for (const { here: n, id, title } of rows) {
    const linked = found.get(n) ?? [];
    linked.push({ id, title: other.titleOf(title) });
    found.set(n, linked);
  }
  return found;
}

/** The columns of `record_links` that stand for this field's own records and for the other ones. */
export const endsOf = ({ no, link }: Pick<StoredField, "no" | "link">) =>
  no === link ? (["source", "target"] as const) : (["target", "source"] as const);

/** Where the titles of a table's records are. */
export function findTitles(db: Source, tableId: string | undefined) {
  // A deleted primary field doesn't count, and an unknown table gives no row either.
  const [row] = db.query<FieldRow & { table_no: number }>({
    text: `SELECT table_fields.*, tables.no AS table_no FROM table_fields JOIN tables ON tables.id = table_id
      WHERE table_id = ? AND is_primary AND deleted_at IS NULL`,
    values: [tableId ?? ""],
  });
  if (!row) return undefined;
  const field = toField(row, 0);
  return {
    no: row.table_no,
    field,
    column: column(field.slot!),
    // The stored value is first read as the primary field's type, then written as text, so titles
    // that aren't text can be shown too.
    titleOf: (stored: unknown) => cellText(field, fromColumn(field, stored)),
  };
}
