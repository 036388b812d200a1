import { classOfField } from "./fieldTypes.ts";
import type { AttachmentReference, CellValue, LinkedRecord, TableField } from "./model.ts";
import { isEmptyValue } from "./rules.ts";
import { sortKey } from "./sortKey.ts";

/** What a cell is sorted by: all of a field are of one kind. Null for an empty one, which stands last both ways. */
export type CellKey = string | number | null;

type ReadKey = (cell: CellValue) => CellKey;

/**
 * Makes the keys of a field's cells. With `asGroup` only equal cells are alike, however alike their texts are to people.
 */
export function createCellKeys(
  field: Pick<TableField, "field_type" | "options">,
  nameOf: (userId: string) => string | undefined,
  asGroup = false,
): (cell: CellValue | null | undefined) => CellKey {
  // what was never filled counts as unchecked
  if (classOfField(field.field_type) === "checkbox") return (cell) => (cell === true ? 1 : 0);
  const whole = (text: string, cell: string) => (asGroup ? `${sortKey(text)}\0${cell}` : sortKey(text));
  const keyOf = readerOf(field, nameOf, whole);
  return (cell) => (isEmptyValue(cell) ? null : keyOf(cell!));
}

function readerOf(
  { field_type, options }: Pick<TableField, "field_type" | "options">,
  nameOf: (userId: string) => string | undefined,
  whole: (text: string, cell: string) => string,
): ReadKey {
  switch (classOfField(field_type)) {
    case "number":
      return (cell) => (typeof cell === "number" ? cell : null);
    case "date":
      return String;
    case "attachment":
      return (cell) => {
        const items = [cell].flat() as Partial<LinkedRecord & AttachmentReference>[];
        const texts = items.map(({ name, title }) => name ?? title ?? "");
        const ids = items.map(({ id, reference_id }) => id ?? reference_id).sort();
        return whole(texts.join(", "), ids.join(","));
      };
    case "select":
    case "multi_select": {
      // as their author has put them; those that aren't offered any more come behind
      const places = new Map((options.choices ?? []).map(({ value }, place) => [value, place]));
      return ofItems((value) =>
        places.has(value) ? String(places.get(value)).padStart(4, "0") : `~${whole(value, value)}`,
      );
    }
    case "user":
      return ofItems((id) => whole(nameOf(id) ?? id, id));
    default:
      return (cell) => whole(String(cell), String(cell));
  }
}

/** The order within a cell doesn't count. */
const ofItems =
  (keyOf: (item: string) => string): ReadKey =>
  (cell) =>
    Array.isArray(cell) ? (cell as readonly string[]).map(keyOf).sort().join(",") : keyOf(String(cell));
