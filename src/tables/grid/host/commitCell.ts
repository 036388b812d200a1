import { type CellRefusal, normalizeCell } from "#protocol/tables/cells.ts";
import type { CellValue, TableField } from "#protocol/tables/model.ts";
import { editCells } from "#src/tables/data/changes.ts";
import type { TableSession } from "#src/tables/data/types.ts";
import { tellChange } from "./notices.ts";
import { readCellText } from "#src/tables/data/readCellText.ts";

interface CellChange {
  recordId: string;
  field: TableField;
  /** A text as it was typed, or what a list or panel has given. */
  value: unknown;
  /** What the cell held when the person began. */
  base: CellValue | null;
}

/** Brings a change on its way. Answers why not, where the field can't hold it. */
export function commitCell(
  session: TableSession,
  { recordId, field, value, base }: CellChange,
): CellRefusal | undefined {
  const isTyped = typeof value === "string" && !LISTED.has(field.field_type);
  const read = isTyped ? readCellText(field, value) : normalizeCell(field, value);
  if (!read.valid) return read;
  const next = field.field_type === "rating" && read.value === 0 ? null : read.value;
  if (JSON.stringify(next) !== JSON.stringify(base))
    tellChange(editCells(session, [{ recordId, fieldId: field.id, value: next, base }]));
  return undefined;
}

/** Their editors give values, not what was typed. */
const LISTED: ReadonlySet<string> = new Set([
  "select",
  "single_select",
  "multi_select",
  "user",
  "link",
  "attachment",
]);
