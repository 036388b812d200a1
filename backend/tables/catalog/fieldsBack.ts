import { isSameCell } from "#protocol/tables/cells.ts";
import { classOfField, isPrimaryFieldAllowedType, isSystemField } from "#protocol/tables/fieldTypes.ts";
import { TABLE_LIMITS } from "#protocol/tables/limits.ts";
import type { Backend } from "../../core/backend.ts";
import { toColumn } from "../columns.ts";
import { fieldsOf, type StoredField, toField } from "../fields.ts";
import { column, recordsTable } from "../physical.ts";
import { cellOf } from "../query/where.ts";
import { endsOf } from "../recordRows.ts";
import type { Admitted } from "../rights.ts";
import type { FieldRow } from "../schema.ts";
import { changeSchema } from "./changeSchema.ts";
import { converter, readCells } from "./convertField.ts";
import { type FieldsChange, noteFields } from "./fieldHistory.ts";
import { freeName, removeFields, setSettings } from "./fieldRows.ts";
import { reconnectCounterpart, releaseCounterpart } from "./linkFields.ts";
import { forgetFilters, showInGrids } from "./viewRows.ts";

type Step = Parameters<typeof noteFields>[3];

/**
 * Takes back what was done to fields as a whole: new ones go, deleted ones come back with their cells, converted ones
 * get their old type. `version` is the table's at that time. Answers the fields that could be.
 */
export function takeFieldsBack(
  backend: Backend,
  admitted: Admitted,
  change: FieldsChange,
  version: number,
  step: Step,
): string[] {
  const { db } = backend;
  const { who, table } = admitted;
  let done: string[] = [];
  const kept: NonNullable<FieldsChange["kept"]> = {};
  const note = (kind: FieldsChange["kind"], fields: string[]) =>
    (done = noteFields(backend, admitted, { ...change, kind, fields, kept }, step));
  switch (change.kind) {
    case "created":
      changeSchema(backend, who, table, "deleted", () => {
        const own = fieldsOf(db, table.id).filter(
          (field) => change.fields.includes(field.id) && !field.is_primary,
        );
        // both ends of a link stay, or none
        const filled = new Set(own.filter(isFilledByOthers).map(({ link, id }) => link ?? id));
        const going = own.filter(({ link, id }) => !filled.has(link ?? id));
        for (const field of going)
          if (field.field_type === "link") releaseCounterpart(backend, admitted, field);
        const ids = going.map(({ id }) => id);
        return note("deleted", removeFields(backend, table.id, ids));
      });
      break;
    case "deleted":
      changeSchema(backend, who, table, "created", () => note("created", change.fields.filter(bringBack)));
      break;
    case "converted":
      changeSchema(backend, who, table, "converted", () =>
        note(
          "converted",
          change.fields.filter((id) => convertBack(id, change.spare ?? "", version)),
        ),
      );
  }
  return done;

  /**
   * Whether others have written into an agent's field. Then it stays: taking back one's own field takes away nobody's
   * words.
   */
  function isFilledByOthers(field: StoredField): boolean {
    // unless the whole table goes back; and what a record knows of itself nobody writes
    if (step?.via === "restore" || isSystemField(field.field_type)) return false;
    const isFilled =
      field.link === null
        ? `${cellOf(field)} IS NOT NULL`
        : `n IN (SELECT ${endsOf(field)[0]} FROM record_links WHERE link = ${field.link})`;
    const [row] = db.query({
      text: `SELECT 1 FROM ${recordsTable(table.no)} WHERE ${isFilled}
        AND (updated_by <> ? OR (created_by <> ? AND born > ?) OR id IN (${WRITTEN_BY_OTHERS})) LIMIT 1`,
      values: [who.userId, who.userId, version, table.id, who.userId, `$."${field.id}"`],
    });
    return row !== undefined;
  }

  function bringBack(id: string): boolean {
    const row = db.get<FieldRow>`SELECT * FROM table_fields
      WHERE id = ${id} AND table_id = ${table.id} AND deleted_at IS NOT NULL`;
    const others = fieldsOf(db, table.id);
    if (!row || others.length >= TABLE_LIMITS.fields) return false;
    db.run`UPDATE table_fields SET deleted_at = NULL, is_primary = 0, name = ${freeName(others, row.name)}
      WHERE id = ${id}`;
    showInGrids(db, table.id, id, others.length);
    if (row.type === "link") reconnectCounterpart(backend, admitted, toField(row, row.place));
    return true;
  }

  /** The field and the one that keeps its old cells change places, so that also this can be taken back. */
  function convertBack(id: string, spareId: string, since: number): boolean {
    const field = fieldsOf(db, table.id).find((one) => one.id === id);
    const row = db.get<FieldRow>`SELECT * FROM table_fields
      WHERE id = ${spareId} AND table_id = ${table.id} AND deleted_at IS NOT NULL`;
    if (!field || !row) return false;
    const spare = toField(row, row.place);
    if (field.is_primary && !isPrimaryFieldAllowedType(spare.field_type)) return false;

    if (spare.slot !== null) keepLaterCells(field, spare, since);
    db.run`UPDATE table_fields SET type = ${spare.field_type}, slot = ${spare.slot} WHERE id = ${id}`;
    db.run`UPDATE table_fields SET type = ${field.field_type}, slot = ${field.slot} WHERE id = ${spareId}`;
    setSettings(backend, id, settingsOf(spare));
    setSettings(backend, spareId, settingsOf(field));
    if (classOfField(field.field_type) !== classOfField(spare.field_type)) forgetFilters(db, table.id, id);
    return true;
  }

  /** Keeps what people have written since a field was converted, in the old type as far as it fits. */
  function keepLaterCells(field: StoredField, spare: StoredField, since: number) {
    const asNow = converter(backend, table, spare, {
      target_type: field.field_type,
      target_options: field.options,
    });
    const asBefore = converter(backend, table, field, {
      target_type: spare.field_type,
      target_options: spare.options,
    });
    const old = new Map(
      readCells(backend, table, spare, "version > ?", since).map(({ n, value }) => [n, value]),
    );
    for (const { n, id, value } of readCells(backend, table, field, "version > ?", since)) {
      const before = old.get(n) ?? null;
      if (isSameCell(field.field_type, before === null ? null : asNow(before), value)) continue;
      const after = value === null ? null : asBefore(value);
      kept[id] = [before, after];
      db.query({
        text: `UPDATE ${recordsTable(table.no)} SET ${column(spare.slot!)} = ? WHERE n = ?`,
        values: [toColumn(spare, after), n],
      });
    }
  }
}

/** Records in whose cell of a field somebody else has written, whoever changed the rest of them later. */
const WRITTEN_BY_OTHERS = `SELECT record_id FROM table_history
  WHERE table_id = ? AND user_id <> ? AND json_type(changes, ?) IS NOT NULL`;

const settingsOf = ({ options, default_value, validation_rules }: StoredField) => ({
  options,
  default_value,
  validation_rules: validation_rules && { ...validation_rules },
});
