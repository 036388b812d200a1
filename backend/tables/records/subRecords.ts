import type { Language } from "#protocol/language.ts";
import type { Backend } from "../../core/backend.ts";
import { invalid } from "../../core/failure.ts";
import { changeSchema } from "../catalog/changeSchema.ts";
import { freeName } from "../catalog/fieldRows.ts";
import { addLinkField } from "../catalog/linkFields.ts";
import { STARTING_TEXTS } from "../catalog/startingTexts.ts";
import type { StoredField } from "../fields.ts";
import { type Admitted, fieldsFor } from "../rights.ts";
import { isParentField, parentFieldsOf } from "./parents.ts";

/** The field by which records hang below others: the given one, else the one in use; undefined when there is none. */
export function findParentField(
  backend: Backend,
  admitted: Admitted,
  fieldId: string | undefined,
): StoredField | undefined {
  const fields = fieldsFor(backend, admitted);
  if (fieldId !== undefined) {
    const field = fields.find(({ id }) => id === fieldId);
    if (!field || !isParentField(field))
      throw invalid("parent_field_id", "no field that links records of this table to each other");
    return field;
  }
  const [named] = parentFieldsOf(backend.db, admitted.table.id, fields);
  // until a view names it, the one that the table got for it
  return named ?? fields.find((field) => isParentField(field) && field.options.isForSubRecords);
}

/** Adds the field by which records hang below each other, within the caller's transaction. */
export function addParentField(backend: Backend, admitted: Admitted, language: Language): StoredField {
  const { who, table } = admitted;
  let added: StoredField | undefined;
  changeSchema(backend, who, table, "created", () => {
    [added] = addLinkField(backend, admitted, {
      name: freeName(fieldsFor(backend, { table, role: "manager" }), STARTING_TEXTS[language].parent),
      field_type: "link",
      options: { foreignTableId: table.id, relationship: "ManyOne", isOneWay: true, isForSubRecords: true },
    });
    return [added!.id];
  });
  return added!;
}
