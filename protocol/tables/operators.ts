import { classOfField, type FieldClass, type FieldType } from "./fieldTypes.ts";

/** What rules of a filter can ask, in the order in which the editor offers it. */
export const FILTER_OPERATORS = {
  text: ["contains", "not_contains", "equals", "not_equals", "is_empty", "is_not_empty"],
  number: [
    "equals",
    "not_equals",
    "greater_than",
    "greater_than_or_equals",
    "less_than",
    "less_than_or_equals",
    "is_empty",
    "is_not_empty",
  ],
  date: [
    "equals",
    "not_equals",
    "greater_than",
    "greater_than_or_equals",
    "less_than",
    "less_than_or_equals",
    "is_within",
    "is_empty",
    "is_not_empty",
  ],
  select: ["equals", "not_equals", "is_any_of", "is_none_of", "is_empty", "is_not_empty"],
  multi_select: [
    "has_any_of",
    "has_all_of",
    "is_exactly",
    "is_not_exactly",
    "has_none_of",
    "is_empty",
    "is_not_empty",
  ],
  checkbox: ["is"],
  attachment: ["is_empty", "is_not_empty"],
  user: ["is_any_of", "is_none_of", "equals", "not_equals", "is_empty", "is_not_empty"],
} as const satisfies Record<FieldClass, readonly string[]>;

/** The one name by which an operator is judged. */
type CanonicalOperator =
  | "contains"
  | "not_contains"
  | "equals"
  | "not_equals"
  | "greater_than"
  | "greater_than_or_equals"
  | "less_than"
  | "less_than_or_equals"
  | "is_within"
  | "in"
  | "not_in"
  | "has_any_of"
  | "has_all_of"
  | "has_none_of"
  | "is_exactly"
  | "is_not_exactly"
  | "is_empty"
  | "is_not_empty";

const ALIASES: Readonly<Record<string, CanonicalOperator>> = {
  is: "equals",
  eq: "equals",
  is_not: "not_equals",
  isnot: "not_equals",
  neq: "not_equals",
  does_not_contain: "not_contains",
  doesnotcontain: "not_contains",
  gt: "greater_than",
  greater_than_or_equal: "greater_than_or_equals",
  gte: "greater_than_or_equals",
  lt: "less_than",
  less_than_or_equal: "less_than_or_equals",
  lte: "less_than_or_equals",
  is_any_of: "in",
  isanyof: "in",
  is_none_of: "not_in",
  isnoneof: "not_in",
  hasanyof: "has_any_of",
  hasallof: "has_all_of",
  hasnoneof: "has_none_of",
  isexactly: "is_exactly",
  isnotexactly: "is_not_exactly",
};

/** "Is Any Of", "is-any-of" and "isAnyOf" are all "in". A name that nobody knows comes back as it is. */
export function normalizeFilterOperator(operator: string | null | undefined): string {
  const name = (operator ?? "").trim().replace(/[-\s]/g, "_").toLowerCase();
  return aliasOf(name) ?? aliasOf(name.replaceAll("_", "")) ?? name;
}

const aliasOf = (name: string) => (Object.hasOwn(ALIASES, name) ? ALIASES[name] : undefined);

export function takesNoValue(operator: string): boolean {
  const name = normalizeFilterOperator(operator);
  return name === "is_empty" || name === "is_not_empty";
}

const WITH_LISTS = new Set([
  "in",
  "not_in",
  "has_any_of",
  "has_all_of",
  "has_none_of",
  "is_exactly",
  "is_not_exactly",
]);
export const takesList = (operator: string) => WITH_LISTS.has(normalizeFilterOperator(operator));

/** What a rule asks of a field. Other programs may ask cells that hold a single value as if they held lists. */
export function operatorFor(type: FieldType, operator: string): string {
  const name = normalizeFilterOperator(operator);
  const fieldClass = classOfField(type);
  if (fieldClass === "multi_select" || fieldClass === "user" || fieldClass === "attachment") return name;
  return name === "has_any_of" ? "in" : name === "has_none_of" ? "not_in" : name;
}

/** Whether a number or day is one of several. */
export function asksOneByOne(type: FieldType, operator: string): boolean {
  const fieldClass = classOfField(type);
  return (fieldClass === "number" || fieldClass === "date") && (operator === "in" || operator === "not_in");
}
