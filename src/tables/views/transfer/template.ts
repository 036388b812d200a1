/*
 * Builds the sample file that a person can fill in and import again. Fields that cannot be
 * imported are dropped first, then two rows of sample values are made in the order of the
 * remaining columns, and these are written as JSON, CSV or a workbook. Names and values travel as
 * parallel arrays, so a value's place in its row tells its column.
 */
import { canBeImported, classOfField } from "#protocol/tables/fieldTypes.ts";
import type { TableField } from "#protocol/tables/model.ts";
import i18n from "#src/services/i18n.ts";
import { ownDecimalSign } from "./exportState.ts";

export type TemplateFormat = "csv" | "xlsx" | "json";
type TemplateField = Pick<TableField, "name" | "field_type" | "options">;
type Sample = string | number | boolean;

const TYPES: Record<TemplateFormat, string> = {
  xlsx: "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet",
  csv: "text/csv;charset=utf-8",
  json: "application/json;charset=utf-8",
};

/** A file with the table's columns and two rows that show what goes where, to be filled in by other programs. */
export async function buildTemplateFromFields(
  fields: readonly TemplateField[],
  format: TemplateFormat,
): Promise<Blob> {
  // A name of blanks alone is no usable heading. Names that pass are written as they are, not
  // trimmed.
  const named = fields.filter((field) => field.name.trim() !== "" && canBeImported(field));
  if (named.length === 0)
    throw new Error(i18n.t("import:template.noFields", "表格没有可用字段，无法生成导入模板"));
  const names = named.map(({ name }) => name);
  const rows = [1, 2].map((row) => named.map((field) => sampleValue(field, row)));
  return new Blob([await write(names, rows, format)], { type: TYPES[format] });
}

/**
 * JSON returns before the spreadsheet library is loaded. CSV and the workbook share one sheet; CSV
 * parts its columns by semicolons where the comma is the decimal sign, so "1,5" stays one cell.
 */
async function write(names: string[], rows: Sample[][], format: TemplateFormat): Promise<BlobPart> {
  if (format === "json") {
    const records = rows.map((row) =>
      Object.fromEntries(row.map((value, column) => [names[column]!, value])),
    );
    return `${JSON.stringify(records, null, 2)}\n`;
  }
  const { utils, write: writeBook } = await import("@e965/xlsx");
  const sheet = utils.aoa_to_sheet([names, ...rows]);
  // spreadsheet programs take a text without the mark for one in the system's old alphabet
  if (format === "csv")
    return `\uFEFF${utils.sheet_to_csv(sheet, { FS: ownDecimalSign() === "," ? ";" : "," })}\n`;
  // Widths follow the names within 12 and 32 characters: a name of 4 gives 8 and is raised to 12,
  // one of 20 gives 24, one of 40 is cut to 32.
  sheet["!cols"] = names.map((name) => ({ wch: Math.min(32, Math.max(12, name.length + 4)) }));
  const book = utils.book_new();
  utils.book_append_sheet(book, sheet, i18n.t("import:template.sheetName", "导入模板"));
  return writeBook(book, { type: "array", bookType: "xlsx" }) as ArrayBuffer;
}

/**
 * `row` counts from 1. An empty string leaves the cell blank for types that have no sample here.
 */
function sampleValue({ field_type, options }: TemplateField, row: number): Sample {
  switch (classOfField(field_type)) {
    case "text":
      return field_type === "text" || field_type === "long_text"
        ? i18n.t("import:template.sampleText", "示例文本{{number}}", { number: row })
        : "";
    case "number":
      // Ratings take the row number, 1 or 2, as 123 would be far beyond a usual scale.
      if (field_type === "rating") return row;
      return row === 1 ? 123 : 456;
    case "date":
      // The row number is the last digit of the day, which holds for rows 1 to 9.
      return `2025-01-0${row}`;
    case "checkbox":
      return row === 1;
    case "select":
    case "multi_select": {
      // With a single choice the second row finds nothing at index 1 and takes the first again.
      // Without choices, or with an empty label, a numbered text stands in.
      const choice = options.choices?.[row - 1] ?? options.choices?.[0];
      return choice?.label || i18n.t("import:template.sampleChoice", "选项{{number}}", { number: row });
    }
    default:
      return "";
  }
}
