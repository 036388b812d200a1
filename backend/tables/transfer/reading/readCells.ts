import type { CellWriting } from "#protocol/api/table.ts";
import { classOfField } from "#protocol/tables/fieldTypes.ts";
import { dayIn } from "#protocol/tables/writtenDays.ts";
import { isDash, markIn, numberIn } from "#protocol/tables/writtenValues.ts";
import type { StoredField } from "../../fields.ts";
import type { FileCell } from "./rows.ts";

/** Somebody or something that the file names, and that nobody or several are called. */
export class UnknownName {
  readonly name: string;
  readonly isAmbiguous: boolean;
  constructor(name: string, isAmbiguous: boolean) {
    this.name = name;
    this.isAmbiguous = isAmbiguous;
  }
}

/** Ids by name: of people, or of the records that a link field can show. */
export type Names = ReadonlyMap<string, readonly string[]>;

/** Makes of what a file says what `normalizeCell` takes, or an `UnknownName`. An empty cell never comes here. */
export type ReadCell = (cell: NonNullable<FileCell>) => unknown;

export function createCellReader(
  field: Pick<StoredField, "field_type" | "options">,
  writing: CellWriting | undefined,
  namesOf: () => Names,
): ReadCell {
  const hasComma = writing === "decimal_comma";
  const order = writing === "decimal_comma" ? undefined : writing;
  const { field_type, options } = field;
  if (field_type === "link") return (cell) => named(cell, namesOf(), true);
  switch (classOfField(field_type)) {
    case "number":
      return ofText((text) => numberIn(text, hasComma) ?? text);
    case "date":
      return ofText((text) => (order && dayIn(text, order)) ?? text);
    case "checkbox":
      return (cell) => (typeof cell === "string" ? (markIn(cell) ?? cell) : cell);
    case "multi_select": {
      const choices = options.choices?.flatMap(({ value, label }) => [value, label]) ?? [];
      return (cell) =>
        typeof cell === "string"
          ? split(cell, (text) => choices.includes(text))
          : Array.isArray(cell)
            ? cell.map((item) => (typeof item === "number" ? String(item) : (item as unknown)))
            : cell;
    }
    case "user":
      return (cell) => named(cell, namesOf(), options.multiple === true);
    case "select":
      return (cell) => cell;
    default:
      return (cell) => (typeof cell === "object" || typeof cell === "number" ? textOfCell(cell) : cell);
  }
}

const ofText =
  (read: (text: string) => unknown): ReadCell =>
  (cell) =>
    typeof cell !== "string" ? cell : isDash(cell) ? null : read(cell);

/** Lists and objects of other programs stay readable. */
export function textOfCell(cell: FileCell): string {
  // a sum of 0.1 and 0.2 shows as 0.3 there
  if (typeof cell === "number" && !Number.isInteger(cell)) return String(Number(cell.toPrecision(15)));
  if (typeof cell !== "object" || cell === null) return String(cell ?? "");
  const isPlain = Array.isArray(cell) && cell.every((item) => typeof item !== "object" || item === null);
  return isPlain ? cell.filter((item) => item !== null).join(", ") : JSON.stringify(cell);
}

function named(cell: NonNullable<FileCell>, names: Names, takesMany: boolean): unknown {
  if (typeof cell === "object" && !Array.isArray(cell)) return cell;
  const isKnown = (text: string) => names.has(text);
  const items: unknown[] = Array.isArray(cell)
    ? cell
    : takesMany
      ? split(String(cell), isKnown)
      : [String(cell).trim()];
  const ids: unknown[] = [];
  for (const item of items) {
    if (typeof item !== "string") ids.push(item);
    else {
      const found = names.get(item) ?? [];
      if (found.length !== 1) return new UnknownName(item, found.length > 1);
      ids.push(found[0]);
    }
  }
  return takesMany ? ids : ids[0];
}

/** Splits a text at its commas, but for those that belong to a known name: the longest one counts. */
export function split(text: string, isKnown: (text: string) => boolean): string[] {
  const parts = text.split(/[,，]/);
  const found: string[] = [];
  for (let from = 0; from < parts.length;) {
    let to = Math.min(parts.length, from + MOST_COMMAS);
    while (to > from + 1 && !isKnown(parts.slice(from, to).join(",").trim())) to--;
    const name = parts.slice(from, to).join(",").trim();
    if (name) found.push(name);
    from = to;
  }
  return found;
}

const MOST_COMMAS = 10;
