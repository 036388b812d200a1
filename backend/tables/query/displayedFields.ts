/*
 * Drops the fields that a view hides by its list or its column settings, and sorts the rest into
 * the view's order.
 */
import { TABLE_LIMITS } from "#protocol/tables/limits.ts";
import type { TableView } from "#protocol/tables/model.ts";
import type { StoredField } from "../fields.ts";

/** Those that the view shows, in its order. */
export function resolveDisplayedFields(
  fields: readonly StoredField[],
  {
    visible_fields,
    field_order,
    column_meta,
  }: Pick<TableView, "visible_fields" | "field_order" | "column_meta">,
): StoredField[] {
  const placeOf = ({ id, sort_order }: StoredField) => {
    // An order set on the column beats the list; fields in neither come after, by their own
    // sort_order.
    const place = column_meta[id]?.order ?? field_order.indexOf(id);
    return place >= 0 ? place : TABLE_LIMITS.fields + sort_order;
  };
  return fields
    .filter(({ id }) => visible_fields.length === 0 || visible_fields.includes(id))
    .filter(({ id }) => column_meta[id]?.hidden !== true && column_meta[id]?.visible !== false)
    .sort((one, other) => placeOf(one) - placeOf(other));
}
