import type { CreateFieldRequest, FieldReferences, UpdateFieldRequest } from "#protocol/api/table.ts";
import { withColors } from "#protocol/tables/choiceColors.ts";
import { isPrimaryFieldAllowedType, normalizeFieldType } from "#protocol/tables/fieldTypes.ts";
import type { FieldOptions } from "#protocol/tables/model.ts";
import type { Backend } from "../../core/backend.ts";
import { failure, invalid } from "../../core/failure.ts";
import { tableFailure } from "../failures.ts";
import { fieldsOf, type StoredField } from "../fields.ts";
import { type Admitted, fieldsFor } from "../rights.ts";
import { findTable } from "../schema.ts";
import { changeSchema, renewRecords } from "./changeSchema.ts";
import { renameChoices } from "./choices.ts";
import { type FieldsStep, noteFields } from "./fieldHistory.ts";
import type { FieldSettingsInput } from "./fieldSettings.ts";
import { addField, orderFields, removeFields, requireFreeName, setSettings } from "./fieldRows.ts";
import { addLinkField, linkIdentity, releaseCounterpart } from "./linkFields.ts";
import { usageOf, viewsOf } from "./viewRows.ts";

export type FieldRequest = Omit<CreateFieldRequest, "table_id" | keyof FieldSettingsInput> &
  FieldSettingsInput;

/** Creates all of these fields or none. One that stands already, since it was sent before, is answered as it is. */
export function createFields(
  backend: Backend,
  admitted: Admitted,
  requests: readonly FieldRequest[],
  /** The change to which the new fields belong, where they aren't one of their own. */
  step?: FieldsStep,
): StoredField[] {
  const { db } = backend;
  const { who, table } = admitted;
  const created: string[] = [];
  changeSchema(backend, who, table, "created", () => {
    let withChoices = fieldsOf(db, table.id).filter(({ options }) => options.choices).length;
    const fields = requests.flatMap(({ insert_position = "after", reference_field_id, ...request }) => {
      const field = request.options
        ? { ...request, options: colored(request.options, undefined, withChoices) }
        : request;
      if (request.options?.choices) withChoices++;
      const standing =
        field.id && db.get<{ table_id: string }>`SELECT table_id FROM table_fields WHERE id = ${field.id}`;
      if (standing) {
        if (standing.table_id !== table.id) throw invalid("id", "another table has this field");
        created.push(field.id!);
        return [];
      }
      const beside = reference_field_id
        ? { fieldId: reference_field_id, position: insert_position }
        : undefined;
      const added =
        normalizeFieldType(field.field_type) === "link"
          ? addLinkField(backend, admitted, { ...field, beside })
          : [addField(backend, table, { ...field, beside })];
      created.push(added[0]!.id);
      return added.map(({ id }) => id);
    });
    return noteFields(backend, admitted, { kind: "created", fields }, step);
  });
  const fields = new Map(fieldsOf(db, table.id).map((field) => [field.id, field]));
  return created.flatMap((id) => fields.get(id) ?? []);
}

export type FieldChanges = Pick<UpdateFieldRequest, "name" | "is_primary" | "expected_schema_version"> &
  FieldSettingsInput;

/** Agents and other programs name choices without thinking of colours, and people tell them apart by these. */
const colored = (options: FieldOptions, before?: FieldOptions, fieldsBefore?: number): FieldOptions =>
  options.choices
    ? { ...options, choices: withColors(options.choices, before?.choices, fieldsBefore) }
    : options;

/** Resolves when also the cells of renamed choices have their new values. */
export async function updateField(
  backend: Backend,
  { who, table }: Admitted,
  field: StoredField,
  changes: FieldChanges,
): Promise<void> {
  const { db } = backend;
  const { name = field.name, is_primary, expected_schema_version, options, ...settings } = changes;
  changeSchema(backend, who, table, "updated", () => {
    const { schema_version } = findTable(db, table.id)!;
    if (expected_schema_version !== undefined && expected_schema_version !== schema_version)
      throw tableFailure("SCHEMA_VERSION_CONFLICT", { data: { schema_version } });
    const others = fieldsOf(db, table.id).filter(({ id }) => id !== field.id);
    if (name !== field.name) requireFreeName(others, name);

    if (is_primary && !field.is_primary) {
      if (!isPrimaryFieldAllowedType(field.field_type)) throw tableFailure("FIELD_CANNOT_BE_PRIMARY");
      db.run`UPDATE table_fields SET is_primary = (id = ${field.id}) WHERE table_id = ${table.id}`;
      // links show the records' titles
      const linking = db.all<{ table_id: string }>`SELECT DISTINCT table_id FROM table_fields
        WHERE type = 'link' AND deleted_at IS NULL AND settings ->> '$.options.foreignTableId' = ${table.id}`;
      for (const { table_id } of linking) renewRecords(backend, who, table_id, []);
    }
    db.run`UPDATE table_fields SET name = ${name} WHERE id = ${field.id}`;
    setSettings(backend, field.id, {
      ...settings,
      ...(options && {
        options: { ...colored(options, field.options), ...linkIdentity(field.options) },
      }),
    });
    return [field.id];
  });
  await renameChoices(backend, who, field.id);
}

export function deleteField(backend: Backend, admitted: Admitted, field: StoredField) {
  const { who, table } = admitted;
  if (field.is_primary) throw tableFailure("FIELD_IS_PRIMARY");
  changeSchema(backend, who, table, "deleted", () => {
    const counterparts = field.field_type === "link" ? releaseCounterpart(backend, admitted, field) : [];
    const fields = removeFields(backend, table.id, [field.id, ...counterparts]);
    return noteFields(backend, admitted, { kind: "deleted", fields });
  });
}

/** Puts fields in order. Those that aren't named stand behind the others, as before. */
export function reorderFields(backend: Backend, { who, table }: Admitted, fieldIds: readonly string[]) {
  changeSchema(backend, who, table, "reordered", () => {
    const before = fieldsOf(backend.db, table.id).map(({ id }) => id);
    const first = [...new Set(fieldIds)].filter((id) => before.includes(id));
    const after = [...first, ...before.filter((id) => !first.includes(id))];
    if (after.every((id, place) => before[place] === id)) return [];
    orderFields(backend.db, after);
    return first;
  });
}

/** What else a change of the field concerns. */
export function referencesOf(backend: Backend, admitted: Admitted, field: StoredField): FieldReferences {
  const { db } = backend;
  const other = field.field_type === "link" ? findTable(db, field.options.foreignTableId ?? "") : undefined;
  const counterpart = other && fieldsOf(db, other.id).find(({ id }) => id === field.options.symmetricFieldId);
  const views = viewsOf(db, admitted.table.id).flatMap((view) => {
    const usage = usageOf(view, field.id);
    return usage.length > 0 ? [{ id: view.id, name: view.name, usage }] : [];
  });
  return {
    is_primary: field.is_primary,
    symmetric_link: counterpart
      ? {
          table_id: other!.id,
          table_name: other!.name,
          field_id: counterpart.id,
          field_name: counterpart.name,
        }
      : null,
    dependent_fields: [],
    affected_views: views,
    undo: counterpart || views.length > 0 ? "complex" : "simple",
  };
}

/** A field that whoever asks may see. */
export function findField(backend: Backend, admitted: Admitted, fieldId: string): StoredField {
  const field = fieldsFor(backend, admitted).find(({ id }) => id === fieldId);
  if (!field) throw failure("NOT_FOUND");
  return field;
}
