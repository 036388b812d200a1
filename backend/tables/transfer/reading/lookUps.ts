/*
 * Matches what a file's cells say with what the tables already hold while an import is planned.
 * Two lookups map names to lists of ids, so that a caller can tell an unknown name, without ids,
 * from an ambiguous one with several. The other two keep state from row to row: one gathers values
 * that select fields don't offer, the other pairs key values with stored records.
 */
import type { CellValue } from "#protocol/tables/model.ts";
import { classOfField } from "#protocol/tables/fieldTypes.ts";
import { TABLE_LIMITS } from "#protocol/tables/limits.ts";
import { toColumn } from "../../columns.ts";
import type { StoredField } from "../../fields.ts";
import { column, recordsTable } from "../../physical.ts";
import type { ReadingSource } from "../../query/source.ts";
import { findTitles } from "../../recordRows.ts";
import type { CheckedCells } from "../../records/checkCells.ts";
import type { TableRow } from "../../schema.ts";
import type { Names } from "./readCells.ts";

/** Records of a field's other table by their titles and ids, read with the first cell that names one. */
export function recordNames(source: ReadingSource, field: StoredField): () => Names {
  let names: Map<string, string[]> | undefined;
  // The query runs at most once, and not at all when no cell asks for a name.
  return () => (names ??= read());

  function read() {
    const found = new Map<string, string[]>();
    const titles = findTitles(source, field.options.foreignTableId);
    if (!titles) return found;
    const rows = source.lists<[string, unknown]>({
      text: `SELECT id, ${titles.column} FROM ${recordsTable(titles.no)}`,
    });
    for (const [id, stored] of rows) {
      // The id is a key too, so a cell may hold an id in place of a title.
      found.set(id, [id]);
      const title = titles.titleOf(stored).trim();
      if (!title) continue;
      // Two records titled "Plan" share one entry with both ids, which `named` reports as
      // ambiguous.
      const ids = found.get(title);
      if (ids) ids.push(id);
      else found.set(title, [id]);
    }
    return found;
  }
}

export function peopleNames(people: readonly (readonly [id: string, name: string])[]): () => Names {
  const names = new Map<string, string[]>();
  for (const [id, name] of people) {
    names.set(id, [id]);
    // As with titles, people of the same name gather under it.
    names.set(name, [...(names.get(name) ?? []), id]);
  }
  return () => names;
}

/** Which values these fields don't offer yet, as long as there is room for them. */
export function newChoicesOf(fields: readonly StoredField[]) {
  const offering = fields
    .filter(({ field_type }) => ["select", "multi_select"].includes(classOfField(field_type)))
    .map(({ id, options }) => {
      const known = new Set(options.choices?.map(({ value }) => value));
      return { id, known, found: new Set<string>() };
    });
  return {
    note(cells: CheckedCells) {
      for (const { id, known, found } of offering) {
        const values = [cells.get(id) ?? []].flat() as string[];
        // The check lets one value too many in, by which `found` knows that the field overflows.
        // With a limit of 100 and 98 known choices, three new ones are noted, and 98 + 3 leaves
        // the field out.
        for (const value of values)
          if (!known.has(value) && known.size + found.size <= TABLE_LIMITS.choices) found.add(value);
      }
    },
    /** The new choices by field id. A field that would offer too much stays as it is. */
    found: (): Record<string, string[]> =>
      Object.fromEntries(
        offering
          .filter(({ known, found }) => found.size > 0 && known.size + found.size <= TABLE_LIMITS.choices)
          .map(({ id, found }) => [id, [...found]]),
      ),
  };
}

export type KeyProblem = { problem: "missing_key" | "duplicate_key"; name: string };

/** Finds the record with the same value in this field. Each value may occur once in the file. */
export function recordFinder(source: ReadingSource, { no }: Pick<TableRow, "no">, field: StoredField) {
  // Null marks a value that several records hold, so none can be picked. A value that isn't here
  // yields an undefined id, which means a new record.
  const known = new Map<unknown, string | null>();
  const name = column(field.slot!);
  for (const [id, value] of source.lists<[string, unknown]>({
    text: `SELECT id, ${name} FROM ${recordsTable(no)} WHERE ${name} IS NOT NULL`,
  }))
    known.set(value, known.has(value) ? null : id);
  const seen = new Set<unknown>();

  return (value: CellValue | null): { id: string | undefined } | KeyProblem => {
    if (value === null) return { problem: "missing_key", name: "" };
    const stored = toColumn(field, value);
    const id = known.get(stored);
    if (id === null || seen.has(stored)) return { problem: "duplicate_key", name: String(value) };
    // Also noted when no record was found, so that a second row can't create the same key again.
    seen.add(stored);
    return { id };
  };
}
