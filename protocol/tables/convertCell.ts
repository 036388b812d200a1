import { type CellField, normalizeCell } from "./cells.ts";
import { cellText } from "./cellText.ts";
import { classOfField, isPrimaryFieldAllowedType, isSystemField, normalizeFieldType } from "./fieldTypes.ts";
import type { CellValue, TableField } from "./model.ts";
import { type DecimalSign, withDecimalPoints } from "./numberText.ts";
import { dayIn } from "./writtenDays.ts";
import { numberIn } from "./writtenValues.ts";

type Field = Pick<TableField, "field_type" | "options">;

/**
 * Whether a field can get this type. Links are made anew, since they belong to two tables; what a record knows of
 * itself nobody can write. No value becomes a file, but an empty field can well take files from then on.
 */
export function isConvertible(
  { field_type, is_primary }: Pick<TableField, "field_type" | "is_primary">,
  target: string,
): boolean {
  const type = normalizeFieldType(target);
  if (!type || type === "link" || isSystemField(type)) return false;
  if (field_type === "link" || field_type === "attachment") return false;
  return !is_primary || isPrimaryFieldAllowedType(type);
}

/** What a filled cell holds once its field has another type; null when nothing of it fits. `names` are people's, by id. */
export function convertCell(
  from: Field,
  to: Field,
  value: CellValue,
  names: ReadonlyMap<string, string> = new Map(),
): CellValue | null {
  const target: CellField = { field_type: to.field_type, options: to.options };
  const fit = (wanted: unknown): CellValue | null => {
    const check = normalizeCell(target, wanted);
    return check.valid ? check.value : null;
  };
  const [before, after] = [classOfField(from.field_type), classOfField(to.field_type)];
  if (before === after && before !== "select") return fit(value);

  const people =
    before === "user" ? [value].flat().map((id) => names.get(id as string) ?? String(id)) : undefined;
  const text = people?.join(", ") ?? cellText(from, value);
  switch (after) {
    case "number":
      return typeof value === "boolean"
        ? Number(value)
        : before === "date"
          ? null
          : fit(readNumber(text, to.options.decimal));
    case "date":
      return fit((to.options.writing && dayIn(text, to.options.writing)) ?? text);
    case "checkbox":
      return typeof value === "number" ? value !== 0 : fit(value);
    case "select":
      // two values can't become one
      return Array.isArray(value) && value.length > 1 ? null : fit(text);
    case "multi_select":
      return fit(people ?? text);
    case "user": {
      const wanted = text.split(/[,，]/).map((name) => name.trim());
      const ids = wanted.flatMap((name) => [...names].find(([, known]) => known === name)?.[0] ?? []);
      return ids.length === wanted.length && (ids.length === 1 || to.options.multiple) ? fit(ids) : null;
    }
    default:
      return fit(text);
  }
}

/** "¥1,234.50", "(5)", "12 %" and "3 kg", as people write numbers into texts. */
function readNumber(text: string, decimal?: DecimalSign): unknown {
  const withoutUnit = text
    .trim()
    .replace(/^([-+]?)\s*[^\d\s.,()+-]{1,4}/, "$1")
    .replace(/[^\d%)]{1,4}$/, "");
  return numberIn(withDecimalPoints(withoutUnit, decimal)) ?? text;
}
