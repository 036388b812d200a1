import { isSameCell, normalizeCell } from "#protocol/tables/cells.ts";
import { copiedCell } from "#protocol/tables/copiedCell.ts";
import { readInstant } from "#protocol/tables/dates.ts";
import { classOfField, isSystemField, takesFromOthers } from "#protocol/tables/fieldTypes.ts";
import type { CellValue, TableField, TableRecord } from "#protocol/tables/model.ts";
import { decimalSignOf } from "#protocol/tables/numberText.ts";
import { dayWritingIn, dayWritingOf } from "#protocol/tables/writtenDays.ts";
import type { CellEdit } from "#src/tables/data/types.ts";
import { type PersonNamed, readCellText, type Writing } from "#src/tables/data/readCellText.ts";
import type { PastedCell, PastedRows } from "#src/services/pastedRows.ts";

export interface PastePlan {
  updates: CellEdit[];
  /** The cells of new records, one below the other. */
  creates: Record<string, CellValue | null>[];
  skipped: {
    /** How many cells were left out, as the table fills them by itself. */
    readonly: number;
    /** The number of cells that the field can't hold, or for which there is none. */
    invalid: number;
    /** How many rows had no place. */
    rows: number;
  };
}

interface PasteTarget {
  rows: PastedRows;
  /** The fields from the column of the active cell on. */
  fields: readonly TableField[];
  /** The records from the row of the active cell on. */
  records: readonly TableRecord[];
  /** How many new ones may be made. */
  maxCreates: number;
  /** Records that belong to one record come from wherever they are. Else they stay there. */
  mayTakeLinks?: boolean;
  personNamed: PersonNamed;
}

/** What a paste changes: the rows that show first, then new ones below. */
export function planPaste({
  rows,
  fields,
  records,
  maxCreates,
  mayTakeLinks = false,
  personNamed,
}: PasteTarget): PastePlan {
  const plan: PastePlan = { updates: [], creates: [], skipped: { readonly: 0, invalid: 0, rows: 0 } };
  const known = new Map<string, CellValue | null | undefined>();
  const writings = new Map(
    fields.map((field, column) => [
      field.id,
      writingIn(
        field,
        rows.map((row) => row[column]?.text ?? ""),
      ),
    ]),
  );
  const read = (field: TableField, cell: PastedCell): CellValue | null | undefined => {
    if (isSystemField(field.field_type)) {
      plan.skipped.readonly++;
      return undefined;
    }
    if (!mayTakeLinks && takesFromOthers(field)) {
      if (cell.text !== "") plan.skipped.invalid++;
      return undefined;
    }
    // choices and dates come again and again in a long column
    const key = cell.value === undefined ? `${field.id} ${cell.text}` : null;
    const value =
      key !== null && known.has(key)
        ? known.get(key)
        : valueFor(field, cell, personNamed, writings.get(field.id));
    if (key !== null) known.set(key, value);
    if (value === undefined) plan.skipped.invalid++;
    return value;
  };

  for (const [at, row] of rows.entries()) {
    const record = records[at];
    if (!record && plan.creates.length >= maxCreates) {
      plan.skipped.rows += rows.length - at;
      break;
    }
    const cells: Record<string, CellValue | null> = {};
    for (const [column, cell] of row.entries()) {
      const field = fields[column];
      // the table ends before what was pasted does
      if (!field && cell.text !== "") plan.skipped.invalid++;
      const value = field && read(field, cell);
      if (value === undefined) continue;
      const { id: fieldId, field_type } = field!;
      const base = record?.fields[fieldId] ?? null;
      if (!record) cells[fieldId] = copiedCell(field!, value);
      else if (!isSameCell(field_type, base, value))
        plan.updates.push({ recordId: record.id, fieldId, value: copiedCell(field!, value), base });
    }
    if (record) continue;
    const isEmpty = Object.values(cells).every((value) => value === null);
    if (isEmpty) plan.skipped.rows++;
    else plan.creates.push(cells);
  }
  return plan;
}

/** A column may come from where people write otherwise than here. */
function writingIn({ field_type }: TableField, texts: readonly string[]): Writing | undefined {
  const kind = classOfField(field_type);
  if (kind === "number") return { decimal: decimalSignOf(texts) };
  return kind === "date" ? { days: dayWritingOf(texts, dayWritingIn(navigator.language)) } : undefined;
}

/** The value of a pasted cell; undefined for what the field can't hold. */
function valueFor(
  field: TableField,
  cell: PastedCell,
  personNamed: PersonNamed,
  writing: Writing | undefined,
): CellValue | null | undefined {
  // anybody can write such a value: it counts only where the field would take it from its own editor
  const own = isOfField(field, cell) ? normalizeCell(field, cell.value) : undefined;
  if (own?.valid && own.value !== null) return own.value;
  const read = readCellText(field, cell.text, personNamed, writing);
  return read.valid ? read.value : undefined;
}

/** Whether the copied value is one of such a field; else its text tells more. */
function isOfField({ field_type, options }: TableField, { value, text }: PastedCell): boolean {
  switch (field_type) {
    case "number":
    case "currency":
      return typeof value === "number";
    case "percent":
      return typeof value === "number" && text.endsWith("%");
    case "date":
      return (
        typeof value === "string" && readInstant(value, "UTC") !== undefined && /^\d{4}-\d\d-\d\d/.test(value)
      );
    case "user":
      return Array.isArray(value)
        ? value.every((id) => typeof id === "string")
        : typeof value === "string" && value !== text;
    case "link":
      return (
        Array.isArray(value) &&
        value.every((item: { table_id?: unknown } | null) => item?.table_id === options.foreignTableId)
      );
    case "attachment":
      return (
        Array.isArray(value) &&
        value.every((item) => typeof item === "object" && item !== null && "file_id" in item)
      );
    default:
      return false;
  }
}
