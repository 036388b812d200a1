/*
 * Decides whether a record passes a view's filters, reading its cells through a callback. Each
 * rule that counts has its operator normalized for the field's type, settles emptiness first, and
 * then goes to the matcher for the field's class. The matchers bring cells and rule values to
 * common forms with `textOf` and `itemsOf`, so a person or linked record given as an object can be
 * compared with a bare id. Resolved date spans are the one thing kept between calls.
 */
import {
  type DateFilterValue,
  type DateSpans,
  isDateFilterValue,
  resolveDateSpans,
} from "#protocol/tables/dateFilter.ts";
import { isDay, zoneOfField } from "#protocol/tables/dates.ts";
import { classOfField } from "#protocol/tables/fieldTypes.ts";
import type { CellValue, FilterRule, TableField, ViewRules } from "#protocol/tables/model.ts";
import { asksOneByOne, operatorFor } from "#protocol/tables/operators.ts";
import { isEmptyValue } from "#protocol/tables/rules.ts";

/** Rules as the server judges them, for tables whose records are all here. */

export type RuledField = Pick<TableField, "id" | "field_type" | "options">;
/**
 * Answers one record's cell by field id; null and undefined both stand for no value.
 */
export type ReadCell = (fieldId: string) => CellValue | null | undefined;

/** Rules that are switched off, or that ask about a field that isn't there, don't count. */
export function recordMatchesViewFilter(
  cell: ReadCell,
  { filters, filter_logic }: Pick<ViewRules, "filters" | "filter_logic">,
  fields: ReadonlyMap<string, RuledField>,
  now = Date.now(),
): boolean {
  // Only an explicit `false` switches a rule off; a missing `enabled` counts as on. The check for
  // the field also makes the assertion below hold.
  const rules = filters.filter(({ field_id, enabled }) => enabled !== false && fields.has(field_id));
  const passes = ({ field_id, operator, value }: FilterRule) =>
    evaluateFilterRule(cell(field_id), operator, value, fields.get(field_id)!, now);
  // With no rule left a record passes, also under "or", where `some` on an empty list would refuse
  // it.
  return rules.length === 0 || (filter_logic === "or" ? rules.some(passes) : rules.every(passes));
}

/** An empty cell is nothing: it passes no comparison, equals an empty value, and differs from all others. */
function evaluateFilterRule(
  cell: CellValue | null | undefined,
  given: string,
  value: unknown,
  field: RuledField,
  now = Date.now(),
): boolean {
  const operator = operatorFor(field.field_type, given);
  const isEmpty = isEmptyValue(cell);
  if (operator === "is_empty") return isEmpty;
  if (operator === "is_not_empty") return !isEmpty;
  // From here on emptiness is only null, so the matchers needn't know the other empty forms.
  const known = isEmpty ? null : cell!;
  // Each item is judged as an "equals" rule of its own, by the field's own comparison. For "in"
  // one hit must be found; for the opposite operator none may be.
  if (asksOneByOne(field.field_type, operator)) {
    const isAmong = itemsOf(value).some((one) => evaluateFilterRule(known, "equals", one, field, now));
    return isAmong === (operator === "in");
  }
  if (field.field_type === "link") return matchesLinks(known, operator, value);
  switch (classOfField(field.field_type)) {
    case "number":
      return matchesNumber(known, operator, value);
    case "date":
      return evaluateDateRule(known, operator, value, field, now);
    case "checkbox": {
      const wants = value === true || value === 1 || value === "true";
      // Anything but `true` counts as unchecked, so an empty cell passes a rule that asks for
      // `false`.
      return (known === true) === (operator === "not_equals" ? !wants : wants);
    }
    case "multi_select":
    case "user":
      return matchesList(known, operator, value);
    default:
      return matchesText(known, operator, value);
  }
}

const isNegative = (operator: string) => operator === "not_equals" || operator === "not_equal";

function matchesText(cell: CellValue | null, operator: string, value: unknown): boolean {
  const text = textOf(value);
  const own = cell === null ? null : textOf(cell);
  switch (operator) {
    case "contains":
      // An empty search text is contained in everything, even in an empty cell; "not_contains"
      // mirrors that and passes nothing.
      return !text || (own !== null && contains(own, text));
    case "not_contains":
      return text !== "" && (own === null || !contains(own, text));
    case "in":
      return own !== null && itemsOf(value).includes(own);
    case "not_in":
      return own === null || !itemsOf(value).includes(own);
    default:
      // An empty value is turned into null to equal an empty cell. Unlike `contains`, this
      // comparison heeds upper and lower case.
      return (own === (text || null)) !== isNegative(operator);
  }
}

export const contains = (text: string, words: string) => text.toLowerCase().includes(words.toLowerCase());

function matchesNumber(cell: CellValue | null, operator: string, value: unknown): boolean {
  if (operator === "contains" || operator === "not_contains") return matchesText(cell, operator, value);
  const text = textOf(value).trim();
  const number = Number(text);
  const compare = COMPARISONS[operator];
  // Has to come before the number is used, because `Number("")` is 0 and an empty value would
  // match cells holding 0.
  if (!text && !compare) return (cell === null) !== isNegative(operator);
  // A value that is no number, such as "abc", equals no cell: "equals" fails and "not_equals"
  // passes.
  if (!text || !Number.isFinite(number)) return isNegative(operator);
  if (isNegative(operator)) return cell !== number;
  return typeof cell === "number" && (compare ? compare(cell, number) : cell === number);
}

type Compare = (one: number | string, other: number | string) => boolean;
/**
 * Also tells ordering operators from equality: for those without an entry, `matchesNumber`
 * compares for equality.
 */
const COMPARISONS: Readonly<Partial<Record<string, Compare>>> = {
  greater_than: (one, other) => one > other,
  greater_than_or_equals: (one, other) => one >= other,
  less_than: (one, other) => one < other,
  less_than_or_equals: (one, other) => one <= other,
};

/** Days that were stored without a time are compared as days, all others as instants. */
function evaluateDateRule(
  cell: CellValue | null,
  operator: string,
  value: unknown,
  field: RuledField,
  now = Date.now(),
): boolean {
  if (operator === "contains" || operator === "not_contains") return matchesText(cell, operator, value);
  const spans = spansOf(value, zoneOfField(field), now);
  // With no usable date or no cell there is nothing to compare, and only the negated operators
  // pass.
  if (!spans || cell === null) return isNegative(operator);

  const { days, instants } = spans;
  const text = String(cell as string);
  // Both sides are either day strings, whose text order is that of the calendar, or milliseconds;
  // the two kinds never mix.
  const [own, first, last] = isDay(text)
    ? [text, days.first, days.last]
    : [Date.parse(text), instants.start, instants.end];
  // A value can span several days. For 2024-03-04 to 2024-03-10, "greater_than" starts at 03-11,
  // "greater_than_or_equals" at 03-04, "less_than" ends at 03-03 and "less_than_or_equals" at
  // 03-10; equality means lying within.
  switch (operator) {
    case "greater_than":
      return own > last;
    case "greater_than_or_equals":
      return own >= first;
    case "less_than":
      return own < first;
    case "less_than_or_equals":
      return own <= last;
    default:
      return (own >= first && own <= last) !== isNegative(operator);
  }
}

/** The days for the value of a rule: every record asks for the same ones, which take long to find in time zones. */
const known = new WeakMap<DateFilterValue, { zone: string; now: number; spans: DateSpans | null }>();

/**
 * Only object values are remembered, as a WeakMap takes no strings for keys. Each keeps its latest
 * result, which is reused only for the same zone and `now`; callers going through many records
 * should therefore pass one fixed `now`.
 */
function spansOf(value: unknown, zone: string, now: number): DateSpans | null {
  if (!isDateFilterValue(value)) return resolveDateSpans(textOf(value), zone, now);
  const last = known.get(value);
  if (last?.zone === zone && last.now === now) return last.spans;
  const spans = resolveDateSpans(value, zone, now);
  known.set(value, { zone, now, spans });
  return spans;
}

/** Whether a cell with choices or people fits a condition. */
function matchesList(cell: CellValue | null, operator: string, value: unknown): boolean {
  if (operator === "contains" || operator === "not_contains") return matchesText(cell, operator, value);
  const [own, wanted] = [itemsOf(cell), itemsOf(value)];
  const hasAny = wanted.some((item) => own.includes(item));
  const hasAll = wanted.every((item) => own.includes(item));
  // Comparing lengths suffices because `itemsOf` drops duplicates. Wanted [a, b] against own [b,
  // a, c] has all, but 3 is not 2; order doesn't matter.
  const isExactly = hasAll && own.length === wanted.length;
  switch (operator) {
    case "has_all_of":
      return hasAll;
    case "is_exactly":
      return isExactly;
    case "is_not_exactly":
      return !isExactly;
    case "has_none_of":
    case "not_in":
      return !hasAny;
    case "in":
    case "has_any_of":
      return hasAny;
    default:
      // Equality here means sharing at least one item; an empty value equals only an empty cell.
      return (wanted.length === 0 ? own.length === 0 : hasAny) !== isNegative(operator);
  }
}

const NEGATIVE_LISTS = new Set(["not_equals", "not_equal", "not_in", "has_none_of"]);

function matchesLinks(cell: CellValue | null, operator: string, value: unknown): boolean {
  const [own, wanted] = [itemsOf(cell), itemsOf(value)];
  if (wanted.length === 0) return own.length > 0;
  // One shared id is enough. Without one, only the negative operators pass, which lets an empty
  // cell pass "not_in".
  return wanted.some((id) => own.includes(id)) !== NEGATIVE_LISTS.has(operator);
}

/**
 * A list of one reads like its item, longer ones are joined with commas. Objects give their `id`,
 * or their `value` if the id is missing or empty.
 */
function textOf(value: unknown): string {
  if (Array.isArray(value)) return value.length === 1 ? textOf(value[0]) : value.map(textOf).join(",");
  if (typeof value === "object" && value !== null)
    return textOf(("id" in value && value.id) || ("value" in value ? value.value : ""));
  return value === null || value === undefined ? "" : String(value as string | number);
}

/**
 * Unique, non-empty texts in their first order: [{ id: "u1" }, "u1", ""] gives ["u1"], and null
 * gives an empty list.
 */
export const itemsOf = (value: unknown): string[] => [
  ...new Set((Array.isArray(value) ? value : [value]).map(textOf).filter(Boolean)),
];
