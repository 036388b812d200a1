/** What the author of a table demands of the values of a field. */
export interface ValidationRules {
  /** The least length of a text, counted as JavaScript does; for a list, the least number of entries. */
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

/**
 * Whether a value is required is asked elsewhere: an empty one passes every rule. Patterns come from people, and some
 * take for ever on some texts: who serves others tests them apart, by a `matches` of its own.
 */
export function validateFieldRules(
  value: unknown,
  rules?: ValidationRules | null,
  matches: (text: string, pattern: unknown) => boolean = matchesPattern,
): RuleCheck {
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
  if (typeof measured === "string" && !matches(measured, rules.pattern)) return fail("pattern");
  return { valid: true };
}

const matchesPattern = (text: string, pattern: unknown) =>
  normalizeValidationPattern(pattern)?.test(text) !== false;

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

/**
 * A pattern for a field's values; nothing for one that can't be compiled: it must not make a field impossible to fill
 * in.
 */
export function normalizeValidationPattern(pattern: unknown): RegExp | undefined {
  if (typeof pattern !== "string" || !pattern) return undefined;
  try {
    return new RegExp(pattern);
  } catch {
    return undefined;
  }
}
