import { isSameCell } from "#protocol/tables/cells.ts";
import { choicesNamed } from "#protocol/tables/choiceColors.ts";
import { TABLE_LIMITS } from "#protocol/tables/limits.ts";
import type { CellValue, FieldChoice } from "#protocol/tables/model.ts";
import type { Backend } from "../../core/backend.ts";
import type { Database } from "../../core/database.ts";
import type { Actor } from "../../core/resourceDesk.ts";
import { fromColumn } from "../columns.ts";
import { fieldsOf, type StoredField } from "../fields.ts";
import { column, recordsTable } from "../physical.ts";
import type { RecordHistory } from "../records/history.ts";
import type { TableRow } from "../schema.ts";
import { changeSchema } from "./changeSchema.ts";
import { setSettings } from "./fieldRows.ts";

/** How many choices are added at once: more are a text that landed in the wrong column. */
const MOST_NEW = 20;

/**
 * Pasted cells and agents bring values of their own. From then on people can choose them, and filter by them. To be called
 * within the transaction that writes the cells.
 */
export function offerNewChoices(
  backend: Backend,
  who: Actor,
  table: TableRow,
  fields: readonly StoredField[],
  records: readonly (ReadonlyMap<string, CellValue | null> | undefined)[],
  /** The version in which the cells were written. */
  version: number,
) {
  const learned = fields.flatMap((field) => {
    if (!HAS_CHOICES.has(field.field_type)) return [];
    const choices = Array.isArray(field.options.choices) ? field.options.choices : [];
    const known = new Set<unknown>(choices.map(({ value }) => value));
    const written = records.flatMap((cells): unknown => cells?.get(field.id) ?? []);
    const fresh = [...new Set(written)].filter(
      (value): value is string => typeof value === "string" && !known.has(value),
    );
    const fits = fresh.length <= MOST_NEW && choices.length + fresh.length <= TABLE_LIMITS.choices;
    return fresh.length > 0 && fits
      ? [
          {
            field,
            choices: [
              ...choices,
              ...choicesNamed(fresh, choices).map((choice) => ({ ...choice, learned: version })),
            ],
          },
        ]
      : [];
  });
  setChoices(backend, who, table, learned);
}

/**
 * Choices go again with the paste that brought them: once no cell holds them, and all that was written together with them is
 * as it was before. Who only moves the last card out of a column keeps the column. Answers the fields as they are now.
 */
export function takeChoicesBack(
  backend: Backend,
  who: Actor,
  table: TableRow,
  fields: readonly StoredField[],
): readonly StoredField[] {
  const { db } = backend;
  const shorter = fields.flatMap((field) => {
    const choices = Array.isArray(field.options.choices) ? field.options.choices : [];
    const versions = new Set(choices.flatMap(({ learned }) => learned ?? []));
    const undone = new Set([...versions].filter((version) => isTakenBack(db, table, field, version)));
    if (undone.size === 0) return [];
    const left = choices.filter(
      ({ learned, value }) => !undone.has(learned!) || isHeld(db, table, field, value),
    );
    return left.length < choices.length ? [{ field, choices: left }] : [];
  });
  setChoices(backend, who, table, shorter);
  return shorter.length > 0 ? fieldsOf(db, table.id) : fields;
}

function isTakenBack(db: Database, { id, no }: TableRow, field: StoredField, version: number): boolean {
  // what was forgotten since stands
  if (!db.get`SELECT 1 FROM table_history WHERE table_id = ${id} AND version = ${version} LIMIT 1`)
    return false;
  const standing = db.get`SELECT 1 FROM table_history JOIN record_places USING (record_id)
    WHERE table_id = ${id} AND version = ${version} AND action = 'create' LIMIT 1`;
  if (standing) return false;
  const text = `SELECT changes, ${column(field.slot!)} AS cell FROM table_history
    JOIN record_places USING (record_id) JOIN ${recordsTable(no)} AS records USING (n)
    WHERE table_id = ? AND table_history.version = ? AND action = 'update' LIMIT ?`;
  const areAsBefore = (most: number) =>
    db
      .query<{ changes: string; cell: unknown }>({ text, values: [id, version, most] })
      .every(({ changes, cell }) => {
        const own = (JSON.parse(changes) as RecordHistory)[field.id];
        return !own || isSameCell(field.field_type, own[0], fromColumn(field, cell) ?? null);
      });
  // most changes stand, which the first of their cells tell
  return areAsBefore(10) && areAsBefore(-1);
}

function isHeld(db: Database, { no }: TableRow, field: StoredField, value: string): boolean {
  const cell = column(field.slot!);
  const isMultiple = field.field_type === "multi_select";
  const [row] = db.query({
    text: `SELECT 1 FROM ${recordsTable(no)} WHERE ${isMultiple ? `instr(${cell}, ?) > 0` : `${cell} = ?`} LIMIT 1`,
    values: [isMultiple ? JSON.stringify(value) : value],
  });
  return row !== undefined;
}

interface ChangedChoices {
  field: StoredField;
  choices: FieldChoice[];
}

function setChoices(backend: Backend, who: Actor, table: TableRow, changed: readonly ChangedChoices[]) {
  if (changed.length === 0) return;
  changeSchema(backend, who, table, "updated", () =>
    changed.map(({ field, choices }) => {
      setSettings(backend, field.id, { options: { ...field.options, choices } });
      return field.id;
    }),
  );
}

const HAS_CHOICES: ReadonlySet<string> = new Set(["select", "single_select", "multi_select"]);
