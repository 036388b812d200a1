import { dayOf, isDay, zonedDateParts, zoneOffsetMs } from "./dates.ts";
import type { CellValue, TableField } from "./model.ts";

/** A record's title, out of its primary cell; "" for an empty one. */
export function recordTitle(
  { field_type, options }: Pick<TableField, "field_type" | "options">,
  value: CellValue | null | undefined,
): string {
  if (value === null || value === undefined) return "";
  const text = String(value);
  if (field_type === "select" || field_type === "single_select")
    return options.choices?.find((choice) => choice.value === text)?.label || text;
  return field_type === "date" && !isDay(text) ? timeText(text, options.formatting?.timeZone) : text;
}

/** As the clocks of the field's zone showed it, such as "2027-01-31 09:30". */
function timeText(text: string, zone = "UTC"): string {
  const instant = Date.parse(text);
  if (Number.isNaN(instant)) return text;
  const time = new Date(instant + zoneOffsetMs(instant, zone)).toISOString().slice(11, 16);
  return `${dayOf(zonedDateParts(instant, zone))} ${time}`;
}
