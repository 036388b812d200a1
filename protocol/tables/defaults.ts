import { dayKeyInZone } from "./dates.ts";
import { isSystemField } from "./fieldTypes.ts";
import type { TableField } from "./model.ts";

type Field = Pick<TableField, "id" | "field_type" | "options" | "default_value">;

/**
 * The cells of a new record, with the defaults of those fields of which nothing was said. An empty cell that was
 * given stays empty. `creatorId` is who makes it, if anybody knows.
 */
export function applyFieldDefaultValues(
  cells: Readonly<Record<string, unknown>>,
  fields: readonly Field[],
  creatorId?: string,
  now = Date.now(),
): Record<string, unknown> {
  const filled: Record<string, unknown> = { ...cells };
  for (const field of fields)
    if (!Object.hasOwn(filled, field.id) && !isSystemField(field.field_type)) {
      const value = defaultOf(field, creatorId, now);
      if (value !== undefined) filled[field.id] = value;
    }
  return filled;
}

function defaultOf(
  { field_type, options, default_value }: Field,
  creatorId: string | undefined,
  now: number,
) {
  switch (default_value?.mode) {
    case "literal":
      return default_value.value;
    case "created_time":
    case "last_modified_time": {
      const { time, timeZone } = options.formatting ?? {};
      const isDay = field_type === "date" && (typeof time !== "string" || time === "None");
      return isDay ? dayKeyInZone(now, timeZone ?? "") : new Date(now).toISOString();
    }
    case "creator":
      return creatorId && options.multiple ? [creatorId] : creatorId;
    default:
      return undefined;
  }
}
