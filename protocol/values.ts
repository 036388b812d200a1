/** An object with fields: neither a list nor nothing. */
export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === "object" && value !== null && !Array.isArray(value);

/** A text that says something. */
export const isFilled = (value: unknown): value is string => typeof value === "string" && value.trim() !== "";
