/*
 * Rewrites a view's settings into a copy in which field names are replaced by ids, walking nested
 * objects and arrays and letting the key decide what names a field.
 */
import type { StoredField } from "../fields.ts";
import type { ViewSettings } from "./viewRows.ts";

/** Other programs may name a view's fields as people see them. It keeps their ids, since names change. */
export function withFieldIds<Settings extends Partial<ViewSettings>>(
  settings: Settings,
  fields: readonly Pick<StoredField, "id" | "name">[],
): Settings {
  const isId = new Set(fields.map(({ id }) => id));
  const byName = new Map(fields.map(({ id, name }) => [name, id]));
  // An id wins over an equal name, and unknown text stays as it is.
  const idOf = (key: string) => (isId.has(key) ? key : (byName.get(key) ?? key));
  const read = (key: string, value: unknown): unknown => {
    if (Array.isArray(value)) return value.map((item: unknown) => read(key, item));
    // Array items keep their array's key, so each entry of field_order is translated.
    if (typeof value === "string") return /_fields?$|^field_(order|id)$/.test(key) ? idOf(value) : value;
    if (typeof value !== "object" || value === null) return value;
    const isByField = key === "column_meta" || key === "column_widths";
    return Object.fromEntries(
      Object.entries(value).map(([own, item]) =>
        isByField
          ? [idOf(own), item as unknown]
          : [own, own === "value" ? (item as unknown) : read(own, item)],
      ),
    );
  };
  return read("", settings) as Settings;
}
