import { classOfField } from "./fieldTypes.ts";
import type { CellValue, TableField } from "./model.ts";
import { sortKey } from "./sortKey.ts";

/** The column of a board for records without a value, in `group_offsets`. */
export const UNGROUPED = "__ungrouped__";

/** The columns of a board that no choice names. People stand by their names: the order of their ids would say nothing. */
export function inColumnOrder(
  values: readonly string[],
  { field_type }: Pick<TableField, "field_type">,
  nameOf: (value: string) => string,
): string[] {
  const keyOf = classOfField(field_type) === "user" ? (value: string) => sortKey(nameOf(value)) : String;
  const keys = new Map(values.map((value) => [value, keyOf(value)]));
  return values.toSorted((one, other) => (keys.get(one)! < keys.get(other)! ? -1 : 1));
}

/**
 * The name of a group below its outer ones, by the values that these have in common. The order within a list doesn't
 * count: the same people in another order are the same group.
 */
export function groupPath(values: readonly (CellValue | null | undefined)[]): string {
  return JSON.stringify(values.map(groupValue));
}

function groupValue(value: CellValue | null | undefined): unknown {
  if (!Array.isArray(value)) return value === undefined || value === "" ? null : value;
  const items = value.map((item: unknown) =>
    typeof item === "object" && item !== null && "id" in item ? item.id : item,
  );
  return items.length === 0 ? null : [...new Set(items)].sort();
}
