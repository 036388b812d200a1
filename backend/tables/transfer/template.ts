/*
 * Builds the text of a sample import file, as CSV or JSON, from a table's importable fields.
 */
import { canBeImported, classOfField } from "#protocol/tables/fieldTypes.ts";
import { CSV_BEGIN, csvLine } from "../../core/csv.ts";
import type { StoredField } from "../fields.ts";

/** An empty file to fill in and import: the names of the fields, and two records to show what goes where. */
export function importTemplate(all: readonly StoredField[], format: "csv" | "json"): string {
  const fields = all.filter(canBeImported);
  // Each record has one cell per field, in the order of `fields`: the header line and the JSON
  // names below rely on matching positions.
  const records = [0, 1].map((row) => fields.map((field) => sampleFor(field, row)));
  if (format === "csv") return CSV_BEGIN + [fields.map(({ name }) => name), ...records].map(csvLine).join("");
  const objects = records.map((cells) =>
    Object.fromEntries(fields.map(({ name }, index) => [name, cells[index]])),
  );
  return `${JSON.stringify(objects, null, 2)}\n`;
}

/**
 * `row` must be 0 or 1, as each sample list has two entries.
 */
function sampleFor({ field_type, options }: StoredField, row: number): string | number | boolean {
  switch (classOfField(field_type)) {
    case "number":
      return [123, 456][row]!;
    case "date":
      return ["2025-01-01", "2025-01-02"][row]!;
    case "checkbox":
      return row === 0;
    case "select":
    case "multi_select":
      // Takes the field's own choices where it has them; with a single choice, the second record
      // falls back to "选项2".
      return options.choices?.[row]?.value ?? ["选项1", "选项2"][row]!;
    default:
      return field_type === "text" ? ["示例文本1", "示例文本2"][row]! : "";
  }
}
