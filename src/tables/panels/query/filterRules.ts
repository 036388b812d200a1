import { zoneOfField } from "#protocol/tables/dates.ts";
import { classOfField, type FieldType } from "#protocol/tables/fieldTypes.ts";
import type { FilterRule, TableField } from "#protocol/tables/model.ts";
import { FILTER_OPERATORS, takesList, takesNoValue } from "#protocol/tables/operators.ts";
import { getCurrentLanguage } from "#src/services/i18n.ts";
import { exactNumber } from "#src/tables/data/cellDisplay.ts";
import { readCellText } from "#src/tables/data/readCellText.ts";

type FilteredField = Pick<TableField, "id" | "field_type"> & Partial<Pick<TableField, "options">>;

/** Comparisons of dates that a period replaces: it says as much as these two, and more plainly. */
const REPLACED_BY_PERIODS = new Set(["greater_than_or_equals", "less_than_or_equals"]);

/** The operators of a field in the order in which they are offered. One that a rule has stays among them. */
export function operatorsOf(field: FilteredField | undefined, current?: string): string[] {
  const fieldClass = field ? classOfField(field.field_type) : "text";
  const offered: string[] = FILTER_OPERATORS[fieldClass].filter(
    (operator) => fieldClass !== "date" || operator === current || !REPLACED_BY_PERIODS.has(operator),
  );
  return current && !offered.includes(current) ? [...offered, current] : offered;
}

/** What a new condition compares with. */
function defaultFilterValue(field: FilteredField | undefined, operator: string): unknown {
  const fieldClass = field ? classOfField(field.field_type) : "text";
  if (takesNoValue(operator) || fieldClass === "checkbox") return null;
  // the day on which cells show a time is that of their field's clocks
  if (field && fieldClass === "date")
    return { mode: "exactDate", exactDate: "", timeZone: zoneOfField(field) };
  const hasList = fieldClass === "select" || fieldClass === "multi_select" || fieldClass === "user";
  return hasList && takesList(operator) ? [] : "";
}

/** A new condition. It hides nothing until somebody has said what to compare with. */
export function ruleFor(id: string, field: FilteredField): FilterRule {
  const operator = classOfField(field.field_type) === "select" ? "is_any_of" : operatorsOf(field)[0]!;
  return { id, field_id: field.id, operator, value: defaultFilterValue(field, operator), enabled: true };
}

/** The value stays as long as the new operator has a use for it. */
export function withOperator(
  rule: FilterRule,
  field: FilteredField | undefined,
  operator: string,
): FilterRule {
  const isSameShape = shapeOf(field, rule.operator) === shapeOf(field, operator);
  return { ...rule, operator, value: isSameShape ? rule.value : defaultFilterValue(field, operator) };
}

function shapeOf(field: FilteredField | undefined, operator: string): string {
  const value = defaultFilterValue(field, operator);
  return value === null ? "none" : Array.isArray(value) ? "list" : typeof value;
}

/** What people read and type for the number of a condition: 40 % is 0.4. */
export function textOfNumber(type: FieldType, value: unknown): string {
  return typeof value === "number" ? exactNumber(type, value, getCurrentLanguage()) : String(value ?? "");
}

/** The number in a text; the text itself as long as it is none. */
export function numberIn(type: FieldType, text: string): number | string {
  const field_type = type === "percent" ? type : "number";
  const read = readCellText({ field_type, options: {}, validation_rules: null }, text);
  return read.valid && typeof read.value === "number" ? read.value : text;
}
