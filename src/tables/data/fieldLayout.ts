import { type FieldLayout, resolveDisplayedFields } from "#protocol/tables/displayedFields.ts";
import type { TableField, TableView } from "#protocol/tables/model.ts";
import { keepEntries } from "#src/services/byId.ts";

export { orderFieldsByColumnMeta, resolveDisplayedFields } from "#protocol/tables/displayedFields.ts";

const DEFAULT_WIDTH = 150;
/** Titles are sentences, and the number of comments stands behind them. */
const TITLE_WIDTH = 208;

/** Settings name fields by their ids; agents and other programs also by their names. */
export function fieldNamed(fields: readonly TableField[], key: unknown): TableField | undefined {
  return fields.find(({ id }) => id === key) ?? fields.findLast(({ name }) => name === key);
}

/** Some views have a list of their own for their cards, which counts before the fields that they show. */
export function fieldsOnCards(fields: readonly TableField[], view: TableView): TableField[] {
  const own: unknown = view.config["visible_fields"];
  const listed = Array.isArray(own) ? own.flatMap((key: unknown) => fieldNamed(fields, key) ?? []) : [];
  return listed.length > 0 ? [...new Set(listed)] : resolveDisplayedFields(fields, view);
}

/** Fields of a view in another order. Places that agents or older views gave single columns would win over it. */
export const layoutInOrder = ({ column_meta }: Pick<FieldLayout, "column_meta">, field_order: string[]) => ({
  field_order,
  ...columnsWithout(column_meta, ["order"]),
});

/**
 * Shows these fields and no others. All of them is an empty list: then those that are made later show, too. What agents
 * or other programs said of single columns would win over it.
 */
export const buildFieldLayoutPatch = (
  { column_meta }: Pick<FieldLayout, "column_meta">,
  fields: readonly Pick<TableField, "id">[],
  shown: ReadonlySet<string>,
) => ({
  visible_fields: fields.every(({ id }) => shown.has(id))
    ? []
    : fields.flatMap(({ id }) => (shown.has(id) ? id : [])),
  ...columnsWithout(column_meta, ["hidden", "visible"]),
});

/**
 * The columns without these settings; nothing where none of them has any: others may be changing their widths at this
 * moment.
 */
function columnsWithout(
  column_meta: FieldLayout["column_meta"],
  names: readonly string[],
): Partial<Pick<FieldLayout, "column_meta">> {
  const columns = Object.entries(column_meta);
  if (!columns.some(([, meta]) => names.some((name) => name in meta))) return {};
  const left = columns.map(([id, meta]) => [id, keepEntries(meta, (name) => !names.includes(name))] as const);
  return { column_meta: Object.fromEntries(left) };
}

export function resolveColumnWidth(
  { column_meta, config }: Pick<TableView, "column_meta" | "config">,
  field: TableField,
) {
  const ofView = (config["column_widths"] as Record<string, unknown> | undefined)?.[field.id];
  const width = [column_meta[field.id]?.width, ofView, field.width].find(
    (one): one is number => typeof one === "number" && Number.isFinite(one) && one > 0,
  );
  return Math.round(width ?? (field.is_primary ? TITLE_WIDTH : DEFAULT_WIDTH));
}

/** The whole order after the visible ones have changed places: hidden fields stay where they are. */
export function mergeVisibleFieldOrder(
  order: readonly string[],
  visible: readonly string[],
  newVisible: readonly string[],
): string[] {
  const next = [...newVisible];
  const isVisible = new Set(visible);
  return order.map((id) => (isVisible.has(id) ? next.shift()! : id));
}
