import type { FormMeta } from "#protocol/api/form.ts";
import { isSystemField } from "#protocol/tables/fieldTypes.ts";
import { type FormConfig, isOnForm } from "#protocol/tables/form.ts";
import type { TableField, TableView } from "#protocol/tables/model.ts";
import {
  layoutInOrder,
  mergeVisibleFieldOrder,
  orderFieldsByColumnMeta,
  resolveDisplayedFields,
} from "#src/tables/data/fieldLayout.ts";

export interface FormFields {
  /** The fields in the order in which the form asks for them. */
  onForm: TableField[];
  /** The fields that could be added. */
  hiddenFields: TableField[];
  /** The table fills them in itself, or not everybody may see them. */
  unavailableFields: TableField[];
}

const canBeOnForm = ({ field_type, visibility_roles }: TableField) =>
  !isSystemField(field_type) && visibility_roles.length === 0;

export function splitFormFields(view: TableView, fields: readonly TableField[]): FormFields {
  const able = fields.filter(canBeOnForm);
  const onForm = resolveDisplayedFields(fields, view).filter(
    (field) => able.includes(field) && isOnForm(field, view),
  );
  return {
    onForm,
    hiddenFields: able.filter((field) => !onForm.includes(field)),
    unavailableFields: fields.filter((field) => !able.includes(field)),
  };
}

export type FormLayout = Pick<TableView, "visible_fields" | "field_order" | "column_meta">;

/** The ids of the fields on the form with these among them, each where the view has its place. */
export const withFieldsAdded = (
  view: TableView,
  fields: readonly TableField[],
  added: readonly string[],
): string[] => {
  const ids = new Set([...splitFormFields(view, fields).onForm.map(({ id }) => id), ...added]);
  return orderFieldsByColumnMeta(fields, view).flatMap(({ id }) => (ids.has(id) ? [id] : []));
};

/** The view with exactly these fields on its form, in their order; all others keep their places for when they return. */
export function layoutOfForm(
  view: TableView,
  fields: readonly TableField[],
  onForm: readonly string[],
): FormLayout {
  const order = orderFieldsByColumnMeta(fields, view).map(({ id }) => id);
  const { field_order, column_meta = view.column_meta } = layoutInOrder(
    view,
    mergeVisibleFieldOrder(order, onForm, onForm),
  );
  const shown = onForm.flatMap((id) => {
    if (!column_meta[id]) return [];
    // marks of single columns would win over the list
    const { hidden: _hidden, visible: _visible, ...meta } = column_meta[id];
    return [[id, meta]];
  });
  return {
    visible_fields: [...onForm],
    field_order,
    column_meta: { ...column_meta, ...(Object.fromEntries(shown) as TableView["column_meta"]) },
  };
}

/** What those see who fill it in, as the server tells it to strangers. */
export function formMetaOf(
  view: TableView,
  fields: readonly TableField[],
  pictures: Pick<FormMeta, "cover_url" | "logo_url">,
): FormMeta {
  const config = view.config as FormConfig;
  return {
    title: config.title || view.name,
    config,
    fields: splitFormFields(view, fields).onForm,
    ...pictures,
  };
}
