import type { CellValue } from "./model.ts";

/** The column of a board for records without a value, in `group_offsets`. */
export const UNGROUPED = "__ungrouped__";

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
