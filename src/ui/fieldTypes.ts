/** What the kit knows of the fields of smart tables: how a default is stored. */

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
