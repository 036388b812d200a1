import { newId } from "#protocol/ids.ts";
import { isPrimaryFieldAllowedType, isSystemField, normalizeFieldType } from "#protocol/tables/fieldTypes.ts";
import { TABLE_LIMITS } from "#protocol/tables/limits.ts";
import type { Backend } from "../../core/backend.ts";
import type { Database } from "../../core/database.ts";
import { isoTime } from "../../core/time.ts";
import { tableFailure } from "../failures.ts";
import { fieldsOf, NO_SETTINGS, type StoredField } from "../fields.ts";
import { takeSlot } from "../physical.ts";
import type { TableRow } from "../schema.ts";
import type { FieldSettingsInput } from "./fieldSettings.ts";
import { forgetFields, showInGrids } from "./viewRows.ts";

export interface NewField extends FieldSettingsInput {
  id?: string | undefined;
  name: string;
  field_type: string;
  is_primary?: boolean;
  /** Where the field goes; at the end without this. */
  beside?: { fieldId: string; position: "before" | "after" } | undefined;
  /** The number of the link field whose other end this one shows. */
  link?: number;
}

/** Adds a field to a table, within the caller's transaction. */
export function addField(
  { db, now }: Pick<Backend, "db" | "now">,
  table: TableRow,
  field: NewField,
): StoredField {
  const { id = newId(now()), name, beside, is_primary = false, link, field_type, ...settings } = field;
  const type = normalizeFieldType(field_type);
  if (!type) throw tableFailure("FIELD_TYPE_UNSUPPORTED");
  if (is_primary && !isPrimaryFieldAllowedType(type)) throw tableFailure("FIELD_CANNOT_BE_PRIMARY");
  const others = fieldsOf(db, table.id);
  if (others.length >= TABLE_LIMITS.fields)
    throw tableFailure("TABLE_LIMIT", { values: { limit: TABLE_LIMITS.fields } });
  requireFreeName(others, name);

  const hasColumn = type !== "link" && !isSystemField(type);
  const slot = hasColumn ? takeSlot(db, table) : null;
  const last = db.get<{ place: number | null }>`SELECT max(place) AS place FROM table_fields
    WHERE table_id = ${table.id}`;
  db.run`INSERT INTO table_fields (id, table_id, name, type, slot, link, place, is_primary, settings)
    VALUES (${id}, ${table.id}, ${name}, ${type}, ${slot}, ${link ?? null}, ${(last?.place ?? -1) + 1}, ${Number(is_primary)},
      ${JSON.stringify({ ...NO_SETTINGS, ...settings })})`;
  if (type === "link" && link === undefined) db.run`UPDATE table_fields SET link = no WHERE id = ${id}`;

  showInGrids(db, table.id, id, others.length);
  const at = others.findIndex((other) => other.id === beside?.fieldId);
  if (at >= 0) {
    const ids = others.map((other) => other.id);
    ids.splice(beside!.position === "before" ? at : at + 1, 0, id);
    orderFields(db, ids);
  }
  return fieldsOf(db, table.id).find((stored) => stored.id === id)!;
}

/** Removes fields. Their columns stay as they are: the fields can come back. The views forget them. */
export function removeFields(backend: Pick<Backend, "db" | "now">, tableId: string, ids: string[]): string[] {
  for (const id of ids)
    backend.db.run`UPDATE table_fields SET deleted_at = ${isoTime(backend.now())} WHERE id = ${id}`;
  forgetFields(backend.db, tableId, ids);
  return ids;
}

/** Changes a field's settings. What isn't given stays as it is. */
export function setSettings({ db }: Pick<Backend, "db">, fieldId: string, changes: FieldSettingsInput) {
  const { settings } = db.get<{ settings: string }>`SELECT settings FROM table_fields WHERE id = ${fieldId}`!;
  const after = JSON.stringify({ ...(JSON.parse(settings) as object), ...changes });
  db.run`UPDATE table_fields SET settings = ${after} WHERE id = ${fieldId}`;
}

/** All of a table's fields. Deleted ones, which may come back, stay behind those that they stood behind. */
export function orderFields(db: Database, ids: readonly string[]) {
  const before = db.all<{ id: string }>`SELECT id FROM table_fields WHERE table_id =
    (SELECT table_id FROM table_fields WHERE id = ${ids[0] ?? ""}) ORDER BY place, no`;
  const isThere = new Set(ids);
  const behind = new Map<string, string[]>();
  let last = "";
  for (const { id } of before)
    if (isThere.has(id)) last = id;
    else behind.set(last, [...(behind.get(last) ?? []), id]);
  const all = ["", ...ids].flatMap((id) => [id, ...(behind.get(id) ?? [])]);
  for (const [place, id] of all.entries()) db.run`UPDATE table_fields SET place = ${place} WHERE id = ${id}`;
}

/** Refuses a name that another field has: agents, files and pasted cells go by the names. */
export function requireFreeName(others: readonly StoredField[], name: string) {
  if (others.some((other) => other.name === name))
    throw tableFailure("FIELD_NAME_TAKEN", { values: { name } });
}

/** "Orders", "Orders 2" … */
export function freeName(others: readonly StoredField[], name: string): string {
  const taken = new Set(others.map((other) => other.name));
  for (let count = 2, wanted = name; ; wanted = `${name} ${count++}`) if (!taken.has(wanted)) return wanted;
}
