import type { AttachmentReference, TableField } from "#protocol/tables/model.ts";
import { copyFileInto } from "#src/tables/records/cellFiles.ts";
import type { PastedCell, PastedRows } from "#src/services/pastedRows.ts";

const isForeign = (value: unknown, tableId: string): boolean =>
  Array.isArray(value) &&
  value.some((file: Partial<AttachmentReference> | null) => file?.file_id && file.table_id !== tableId);

/** Files belong to one table: those that were copied in another one get a copy here first, each only once. */
export async function withOwnFiles(
  rows: PastedRows,
  /** The fields from the column on in which the paste begins. */
  fields: readonly TableField[],
): Promise<PastedRows> {
  const needsCopies = ({ value }: PastedCell, field: TableField | undefined) =>
    field?.field_type === "attachment" && isForeign(value, field.table_id);
  if (!rows.some((row) => row.some((cell, column) => needsCopies(cell, fields[column])))) return rows;
  const copies = new Map<string, Promise<AttachmentReference>>();
  const copyOf = (fileId: string, field: TableField) => {
    const copy = copies.get(fileId) ?? copyFileInto({ tableId: field.table_id, fieldId: field.id }, fileId);
    copies.set(fileId, copy);
    return copy;
  };
  const read: (readonly PastedCell[])[] = [];
  for (const row of rows)
    read.push(
      await Promise.all(
        row.map(async (cell, column) => {
          const field = fields[column];
          if (!field || !needsCopies(cell, field)) return cell;
          const files = (cell.value as Partial<AttachmentReference>[]).flatMap(
            ({ file_id }) => file_id ?? [],
          );
          const copied = await Promise.allSettled(files.map((id) => copyOf(id, field)));
          const own = copied.flatMap((one) => (one.status === "fulfilled" ? one.value : []));
          // one that is gone or secret has only its name left
          return own.length > 0 ? { ...cell, value: own } : { text: cell.text };
        }),
      ),
    );
  return read;
}
