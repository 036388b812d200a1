import { newId } from "#protocol/ids.ts";
import type { FieldOptions, Relationship } from "#protocol/tables/model.ts";
import { requireOn } from "../../access/roles.ts";
import type { Backend } from "../../core/backend.ts";
import { invalid } from "../../core/failure.ts";
import { fieldsOf, type StoredField, toField } from "../fields.ts";
import { type Admitted, placeOf, requireReach, roleFor } from "../rights.ts";
import { type FieldRow, findTable } from "../schema.ts";
import { addField, freeName, type NewField, removeFields, setSettings } from "./fieldRows.ts";
import { changeSchema } from "./changeSchema.ts";
import { noteFields } from "./fieldHistory.ts";

const REVERSED: Record<Relationship, Relationship> = {
  OneOne: "OneOne",
  OneMany: "ManyOne",
  ManyOne: "OneMany",
  ManyMany: "ManyMany",
};

/**
 * A field whose cells are links to records of a table, and, unless it goes one way, its counterpart there. Both read
 * the same links from their own end. Within the caller's transaction; answers the fields that this table got.
 */
export function addLinkField(backend: Backend, { who, table }: Admitted, field: NewField): StoredField[] {
  const { db } = backend;
  const { foreignTableId, relationship, isOneWay, ...rest } = field.options ?? {};
  const other = typeof foreignTableId === "string" ? findTable(db, foreignTableId) : undefined;
  if (!other || other.organization_id !== table.organization_id)
    throw invalid("options.foreignTableId", "no table of this organization");
  requireReach(who, other);
  requireOn(backend, who.userId, placeOf(other), isOneWay ? "viewer" : "editor");

  const kind = Object.hasOwn(REVERSED, String(relationship)) ? (relationship as Relationship) : "ManyMany";
  const options: FieldOptions = {
    ...rest,
    foreignTableId: other.id,
    relationship: kind,
    isOneWay: !!isOneWay,
  };
  delete options.symmetricFieldId;
  const first = addField(backend, table, { ...field, options });
  if (isOneWay) return [first];

  let counterpart: StoredField;
  const add = () => {
    counterpart = addField(backend, other, {
      name: freeName(fieldsOf(db, other.id), table.name || field.name),
      field_type: "link",
      link: first.no,
      options: {
        foreignTableId: table.id,
        relationship: REVERSED[kind],
        isOneWay: false,
        symmetricFieldId: first.id,
      },
    });
    return [counterpart.id];
  };
  if (other.id === table.id) add();
  else changeSchema(backend, who, other, "created", add);
  setSettings(backend, first.id, { options: { ...options, symmetricFieldId: counterpart!.id } });
  return other.id === table.id ? [first, counterpart!] : [first];
}

/**
 * The link field has gone, and so does its counterpart. Where that lies in a table that this person may not change, it
 * stays there with its links, and goes one way from now on.
 */
export function releaseCounterpart(backend: Backend, { who, table }: Admitted, field: StoredField): string[] {
  const { db } = backend;
  const other = findTable(db, field.options.foreignTableId ?? "");
  const counterpart = other && fieldsOf(db, other.id).find(({ id }) => id === field.options.symmetricFieldId);
  if (!counterpart) return [];
  if (other.id === table.id) return [counterpart.id];

  const role = roleFor(backend, who, other);
  if (role === "editor" || role === "manager")
    // nobody takes it back there by a key, but whoever returns to an earlier state of that table finds it again
    changeSchema(backend, who, other, "deleted", () => {
      const fields = removeFields(backend, other.id, [counterpart.id]);
      const step = { groupId: newId(backend.now()), via: "schema" } as const;
      return noteFields(backend, { who, table: other }, { kind: "deleted", fields }, step);
    });
  else
    changeSchema(backend, who, other, "updated", () => {
      const { symmetricFieldId: _, ...options } = counterpart.options;
      setSettings(backend, counterpart.id, { options: { ...options, isOneWay: true } });
      return [counterpart.id];
    });
  return [];
}

/**
 * The link field is back, and so is its counterpart. Where this person may not change the other table, or nothing is left
 * there, the field goes one way from now on.
 */
export function reconnectCounterpart(backend: Backend, { who, table }: Admitted, field: StoredField) {
  const { db } = backend;
  const { foreignTableId = "", symmetricFieldId, isOneWay } = field.options;
  // of the same table: it comes back by itself
  if (isOneWay || foreignTableId === table.id) return;
  const other = findTable(db, foreignTableId);
  const row = db.get<FieldRow>`SELECT * FROM table_fields WHERE id = ${symmetricFieldId ?? ""}`;
  const role = other && roleFor(backend, who, other);
  if (!other || !row || (row.deleted_at !== null && role !== "editor" && role !== "manager")) {
    const { symmetricFieldId: _, ...options } = field.options;
    setSettings(backend, field.id, { options: { ...options, isOneWay: true } });
    return;
  }
  changeSchema(backend, who, other, row.deleted_at === null ? "updated" : "created", () => {
    const { options } = toField(row, row.place);
    if (row.deleted_at !== null)
      db.run`UPDATE table_fields SET deleted_at = NULL, name = ${freeName(fieldsOf(db, other.id), row.name)}
        WHERE id = ${row.id}`;
    setSettings(backend, row.id, { options: { ...options, isOneWay: false, symmetricFieldId: field.id } });
    return [row.id];
  });
}

/** Options that say which links are the field's own: whoever edits a field can't change them. */
export const linkIdentity = ({
  foreignTableId,
  relationship,
  isOneWay,
  symmetricFieldId,
}: FieldOptions): FieldOptions => ({
  ...(foreignTableId && { foreignTableId }),
  ...(relationship && { relationship }),
  ...(isOneWay !== undefined && { isOneWay }),
  ...(symmetricFieldId && { symmetricFieldId }),
});
