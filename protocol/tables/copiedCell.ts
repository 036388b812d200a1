import { newId } from "../ids.ts";
import type { AttachmentReference, CellValue, TableField } from "./model.ts";

/** Several cells can name one file. Each reference begins with the file's id, by which it is found again. */
export const anotherReference = (fileId: string) => `${fileId}.${newId()}`;

/** What another record gets of a cell: files by references of its own, so that each can be removed alone. */
export const copiedCell = <Value extends CellValue | null>(
  { field_type }: Pick<TableField, "field_type">,
  value: Value,
): Value | AttachmentReference[] =>
  field_type === "attachment" && Array.isArray(value)
    ? (value as AttachmentReference[]).map((file) => ({
        ...file,
        reference_id: anotherReference(file.file_id),
      }))
    : value;
