import { shorten } from "#protocol/shorten.ts";
/** How linked records and their values read in one line. */

export const UNNAMED_RECORD_DISPLAY_NAME = "未命名记录";

/** Records without a title carry the end of their id, or nobody could tell two of them apart. */
export function formatLinkRecordLabel(id: string, title: string | null | undefined, unnamed: string): string {
  const name = title?.trim();
  if (name && name !== id) return name;
  return id ? `${unnamed} #${id.slice(-4)}` : unnamed;
}

/** A cell's value as text: lists joined by commas, records and people by their names. */
export function compactCellText(value: unknown): string {
  if (value == null) return "";
  if (typeof value === "string") return value.trim();
  if (typeof value === "boolean") return value ? "✓" : "";
  if (Array.isArray(value)) return value.map(compactCellText).filter(Boolean).join(", ");
  if (typeof value === "object") return compactCellText(nameIn(value as Record<string, unknown>));
  return String(value);
}

/** More than any column is wide; a long text would only make the list slow. */
const CELL_TEXT_LENGTH = 200;

export function shortCellText(value: unknown): string {
  return shorten(compactCellText(value).replace(/\s+/g, " "), CELL_TEXT_LENGTH);
}

const NAME_KEYS = ["title", "name", "label", "text", "file_name", "value"];

function nameIn(record: Record<string, unknown>): unknown {
  return record[NAME_KEYS.find((key) => record[key] != null) ?? ""];
}
