import { TABLE_LIMITS } from "./limits.ts";
import type { TableField, TableView } from "./model.ts";

type Field = Pick<TableField, "id" | "sort_order" | "is_primary">;
export type FieldLayout = Pick<TableView, "visible_fields" | "field_order" | "column_meta">;

/** All fields in the order of the view; those of which it says nothing come last, as the table has them. */
export function orderFieldsByColumnMeta<Known extends Field>(
  fields: readonly Known[],
  { field_order, column_meta }: Pick<FieldLayout, "field_order" | "column_meta">,
): Known[] {
  const placeOf = ({ id, sort_order }: Known) => {
    const place = column_meta[id]?.order ?? field_order.indexOf(id);
    return place >= 0 ? place : TABLE_LIMITS.fields + sort_order;
  };
  return fields.toSorted((one, other) => placeOf(one) - placeOf(other));
}

/**
 * The fields that a view shows. The records' titles are always among them, whatever was hidden before it became those.
 */
export function resolveDisplayedFields<Known extends Field>(
  fields: readonly Known[],
  view: FieldLayout,
): Known[] {
  const { visible_fields, column_meta } = view;
  const ordered = orderFieldsByColumnMeta(fields, view);
  const shown = ordered.filter(
    ({ id, is_primary }) =>
      is_primary ||
      ((visible_fields.length === 0 || visible_fields.includes(id)) &&
        column_meta[id]?.hidden !== true &&
        column_meta[id]?.visible !== false),
  );
  return shown.length > 0 ? shown : ordered;
}
