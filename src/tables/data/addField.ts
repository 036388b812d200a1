import type { TableField, TableView } from "#protocol/tables/model.ts";
import { createLogger } from "#src/services/log.ts";
import { layoutInOrder, orderFieldsByColumnMeta } from "./fieldLayout.ts";
import { createField, type FieldSettings } from "./fields.ts";
import type { TableSurface } from "./types.ts";
import { changeLayout, shownView, viewOf } from "./views.ts";

type Layout = Pick<TableView, "visible_fields" | "field_order" | "column_meta">;

const log = createLogger("TableFields");

/** A new field, which shows where it was made: a view with its own choice of fields would leave it out. */
export async function addField(surface: TableSurface, settings: FieldSettings): Promise<TableField> {
  const { session, store } = surface;
  const made = await createField(session, settings);
  const view = viewOf(surface);
  const layout =
    view &&
    insertFieldIntoViewLayout(shownView(view, store.getState()), session.store.getState().fields, {
      fieldId: made.id,
      referenceFieldId: settings.reference_field_id,
      position: settings.insert_position,
    });
  // the field is there in any case
  if (layout)
    await changeLayout(surface, layout).catch((error: unknown) => log.warn("it has no place:", error));
  return made;
}

interface InsertedField {
  fieldId: string;
  referenceFieldId?: string | undefined;
  position?: "before" | "after" | undefined;
}

/** What has to change for a field to show beside another one; nothing where the table's own order does it. */
function insertFieldIntoViewLayout(
  view: Layout,
  fields: readonly TableField[],
  { fieldId, referenceFieldId, position }: InsertedField,
): Partial<Layout> | undefined {
  const { visible_fields, column_meta } = view;
  const hasOrder =
    view.field_order.length > 0 || Object.values(column_meta).some(({ order }) => order !== undefined);
  const patch: Partial<Layout> = {};
  if (visible_fields.length > 0 && !visible_fields.includes(fieldId))
    patch.visible_fields = [...visible_fields, fieldId];
  if (hasOrder && referenceFieldId) {
    const others = orderFieldsByColumnMeta(fields, view).flatMap(({ id }) => (id === fieldId ? [] : id));
    const beside = others.indexOf(referenceFieldId);
    const place = beside < 0 ? others.length : beside + (position === "before" ? 0 : 1);
    Object.assign(patch, layoutInOrder(view, others.toSpliced(place, 0, fieldId)));
  }
  return Object.keys(patch).length > 0 ? patch : undefined;
}
