import type { Cells, TableField, TableRecord } from "#protocol/tables/model.ts";
import { writeTsv } from "#src/services/pastedRows.ts";
import { listOf } from "#src/tables/data/listValues.ts";

/** What a copied cell says as text: `readCellText` reads it back. */
type CopiedText = (field: TableField, record: TableRecord) => string;

interface CopiedCells {
  fields: readonly TableField[];
  records: readonly TableRecord[];
  /** Whether the columns' names come along, as they do with whole columns. */
  hasHeader: boolean;
  /** Whether the cells were cut: they are emptied where they stand now. */
  isCut?: boolean;
  textOf: CopiedText;
}

/** Cells for other programs as text and as a table; other tables here find the values themselves in it. */
export function copiedCells({ fields, records, hasHeader, isCut = false, textOf }: CopiedCells): {
  text: string;
  html: string;
} {
  const rows = records.map((record) => fields.map((field) => textOf(field, record)));
  const lines = hasHeader ? [fields.map(({ name }) => name), ...rows] : rows;
  const values = records.flatMap((record) =>
    fields.map((field) => ({ f: field.name, v: copiedValue(field, record) })),
  );
  const data = escaped(JSON.stringify(values)).replaceAll('"', "&quot;");
  const body = rows.map(
    (row) => `<tr>${row.map((cell) => `<td>${escaped(cell).replaceAll(">", "&gt;")}</td>`).join("")}</tr>`,
  );
  return {
    text: writeTsv(lines),
    html: `<table data-norvane-cells="${data}"${isCut ? ` ${CUT}` : ""}>${body.join("")}</table>`,
  };
}

const CUT = "data-norvane-cut";
/** Whether the cells were cut, so that nobody else has what they held. */
export const wasCut = (html: string): boolean => html.includes(CUT);

/** Files and links tell their table: elsewhere files have to be copied, and links may lead nowhere. */
function copiedValue({ id, field_type, options }: TableField, { fields, table_id }: TableRecord): unknown {
  const value = (fields as Partial<Cells>)[id];
  const table = { attachment: table_id, link: options.foreignTableId }[field_type as string];
  return value && table ? (listOf(value) as object[]).map((item) => ({ ...item, table_id: table })) : value;
}

const escaped = (text: string) => text.replaceAll("&", "&amp;").replaceAll("<", "&lt;");

/** Several choices in one cell: those with a comma of their own stand in quotation marks. */
export const joinedChoices = (labels: readonly string[]): string =>
  labels.map((label) => (/[,，"]/.test(label) ? `"${label.replaceAll('"', '""')}"` : label)).join(", ");
