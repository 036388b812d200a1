/*
 * Builds the small preview of a table that hover cards and conversations show. It looks up the
 * table, takes the fields that the person's role lets through, reads the first rows by position,
 * and turns their cells into text. Columns and rows are made from the same list of fields, so the
 * key of a column finds its cell in a row.
 */
import type { ResourceCard } from "#protocol/api/resource.ts";
import { cellText } from "#protocol/tables/cellText.ts";
import { classOfField } from "#protocol/tables/fieldTypes.ts";
import { roleOn } from "../../access/roles.ts";
import type { Backend } from "../../core/backend.ts";
import type { Actor } from "../../core/resourceDesk.ts";
import { recordsTable } from "../physical.ts";
import { readRecords } from "../recordRows.ts";
import { fieldsFor, placeOf } from "../rights.ts";
import { findTable } from "../schema.ts";

const ROWS = 5;
const COLUMNS = 6;

/** The first records, for hover cards and conversations. */
export function cardFor(backend: Backend, who: Actor, id: string): ResourceCard {
  const { db } = backend;
  const table = findTable(db, id)!;
  // Somebody without a role here is given a viewer's fields and not refused.
  const role = roleOn(backend, who.userId, placeOf(table)) ?? "viewer";
  const fields = fieldsFor(backend, { table, role })
    // names of people and files would have to be looked up elsewhere
    .filter(({ field_type }) => !["user", "attachment"].includes(classOfField(field_type)))
    .slice(0, COLUMNS);
  const first = db.query<{ n: number }>({
    text: `SELECT n FROM ${recordsTable(table.no)} ORDER BY position LIMIT ${ROWS}`,
  });
  const records = readRecords(
    db,
    table,
    fields,
    first.map(({ n }) => n),
  );
  // A column carries only those choices that occur in the rows shown; flat() lets a single value
  // and a list be searched alike.
  return {
    name: table.name,
    description: table.description,
    preview_table: {
      columns: fields.map(({ id: key, name: label, options }) => ({
        key,
        label,
        ...(options.choices && {
          choices: options.choices.filter(({ value }) =>
            records.some(({ fields: cells }) => [cells[key]].flat().includes(value)),
          ),
        }),
      })),
      rows: records.map(({ fields: cells }) =>
        Object.fromEntries(fields.map((field) => [field.id, cellText(field, cells[field.id])])),
      ),
      total_rows: table.record_count,
    },
  };
}
