import type { CellRefusal } from "#protocol/tables/cells.ts";
import type { CellValue, TableField } from "#protocol/tables/model.ts";
import { editCells } from "#src/tables/data/changes.ts";
import type { TableSession } from "#src/tables/data/types.ts";
import { tellChange } from "#src/tables/data/notices.ts";
import { readEntered } from "#src/tables/data/readCellText.ts";

interface CellChange {
  recordId: string;
  field: TableField;
  /** A text as it was typed, or what a list or panel has given. */
  value: unknown;
  /** What the cell held when the person began. */
  base: CellValue | null;
}

/** Brings a change on its way. Answers why not, where the field can't hold it. */
export function commitCellValue(
  session: TableSession,
  { recordId, field, value, base }: CellChange,
): CellRefusal | undefined {
  const read = readEntered(field, value);
  if (!read.valid) return read;
  if (JSON.stringify(read.value) !== JSON.stringify(base))
    tellChange(
      editCells(session, [{ recordId, fieldId: field.id, value: read.value, base }]),
      typeof value === "string" ? value : "",
      [field],
    );
  return undefined;
}
