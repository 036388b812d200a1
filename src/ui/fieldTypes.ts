/** What the kit knows of the fields of smart tables: how a value is tested, and how a default is stored. */

export interface ValidationRules {
  /** Of a text, counted as JavaScript does; of a list, its entries. */
  min_length?: number;
  max_length?: number;
  max_items?: number;
  /** A regular expression that a text must match. */
  pattern?: string;
  /** The rule author's own words for a failure. */
  message?: string;
}

export type RuleErrorCode = "min_length" | "max_length" | "max_items" | "pattern";

export interface RuleErrorParams {
  minLength?: number;
  maxLength?: number;
  maxItems?: number;
  message?: string;
}

export type RuleCheck =
  | { valid: true }
  | { valid: false; errorCode: RuleErrorCode; params?: RuleErrorParams };

/** Whether a value is required is asked elsewhere: an empty one passes every rule. */
export function validateFieldRules(value: unknown, rules?: ValidationRules | null): RuleCheck {
  if (!rules || isEmptyValue(value)) return { valid: true };
  const message = typeof rules.message === "string" && rules.message ? { message: rules.message } : undefined;
  const fail = (errorCode: RuleErrorCode, limit?: RuleErrorParams): RuleCheck => {
    const params = limit || message ? { ...limit, ...message } : undefined;
    return { valid: false, errorCode, ...(params && { params }) };
  };

  const measured = typeof value === "number" && Number.isFinite(value) ? String(value) : value;
  const minLength = coerceRuleNumber(rules.min_length);
  const maxLength = coerceRuleNumber(rules.max_length);
  const maxItems = coerceRuleNumber(rules.max_items);
  const isList = Array.isArray(measured);

  if (isList || typeof measured === "string") {
    if (minLength !== undefined && measured.length < minLength) return fail("min_length", { minLength });
    if (maxLength !== undefined && measured.length > maxLength) return fail("max_length", { maxLength });
  }
  if (isList && maxItems !== undefined && measured.length > maxItems) return fail("max_items", { maxItems });
  if (typeof measured === "string" && normalizeValidationPattern(rules.pattern)?.test(measured) === false)
    return fail("pattern");
  return { valid: true };
}

export function isEmptyValue(value: unknown): boolean {
  return (
    value === undefined || value === null || value === "" || (Array.isArray(value) && value.length === 0)
  );
}

/** A rule's number, which older records keep as text; nothing for what is no number. */
export function coerceRuleNumber(value: unknown): number | undefined {
  const number = typeof value === "string" && value.trim() ? Number(value) : value;
  return typeof number === "number" && Number.isFinite(number) ? number : undefined;
}

/** Nothing for a pattern that cannot be compiled: it must not make a field impossible to fill in. */
export function normalizeValidationPattern(pattern: unknown): RegExp | undefined {
  if (typeof pattern !== "string" || !pattern) return undefined;
  try {
    return new RegExp(pattern);
  } catch {
    return undefined;
  }
}

export interface DefaultValueSettings {
  fieldType: string;
  /** "none", "literal", or what the table fills in when it creates a record. */
  defaultMode: string;
  defaultLiteral: string;
  /** A person field that takes several people. */
  userMultiple?: boolean;
}

export type FieldDefaultValue = { mode: "literal"; value: unknown } | { mode: string };

/** The stored default of a field; nothing when it gets none. */
export function buildFieldDefaultValue(settings: DefaultValueSettings): FieldDefaultValue | undefined {
  const { fieldType, defaultMode } = settings;
  if (defaultMode === "none" || !TYPES_WITH_DEFAULT.has(fieldType)) return undefined;
  return defaultMode === "literal"
    ? { mode: "literal", value: literalValue(settings) }
    : { mode: defaultMode };
}

function literalValue({ fieldType, defaultLiteral, userMultiple }: DefaultValueSettings): unknown {
  if (fieldType === "checkbox") return defaultLiteral === "true";
  if (fieldType === "number") return Number(defaultLiteral);
  if (fieldType === "multi_select" || (fieldType === "user" && userMultiple))
    return defaultLiteral
      .split(",")
      .map((part) => part.trim())
      .filter(Boolean);
  return defaultLiteral;
}

/** The others are filled by the server, or hold what cannot be typed. */
const TYPES_WITH_DEFAULT = new Set([
  "text",
  "long_text",
  "number",
  "rating",
  "select",
  "single_select",
  "multi_select",
  "date",
  "checkbox",
  "url",
  "email",
  "phone",
  "user",
]);
