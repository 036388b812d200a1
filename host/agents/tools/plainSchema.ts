import { isRecord } from "#protocol/values.ts";

type Schema = Record<string, unknown>;

/** The tools check these themselves. Some servers can't read them, and every request would carry them. */
const LIMITS = new Set([
  "propertyNames",
  "minLength",
  "maxLength",
  "minimum",
  "maximum",
  "exclusiveMinimum",
  "exclusiveMaximum",
  "minItems",
  "maxItems",
]);

const OF_NAMED = ["properties", "$defs", "definitions"];
const OF_MANY = ["anyOf", "oneOf", "allOf", "prefixItems"];
const OF_ONE = ["items", "additionalProperties"];

/** What says of which kind a value is. */
const KINDS = ["type", "anyOf", "oneOf", "allOf", "$ref"];
/** The schema for "anything": some services want it said. */
const ANY: Schema = {
  anyOf: [
    { type: "string" },
    { type: "number" },
    { type: "boolean" },
    { type: "array", items: { type: "string" } },
    { type: "object" },
  ],
};

/** A tool's input as every service takes it: without limits, and with a kind for each property. */
export function plainSchema(schema: Schema): Schema {
  const told = Object.entries(schema).flatMap(([name, value]) => {
    if (LIMITS.has(name)) return [];
    if (OF_NAMED.includes(name) && isRecord(value))
      return [[name, Object.fromEntries(Object.entries(value).map(([key, one]) => [key, withKind(one)]))]];
    if (OF_MANY.includes(name) && Array.isArray(value)) return [[name, value.map(plain)]];
    return [[name, OF_ONE.includes(name) ? plain(value) : value]];
  });
  const { additionalProperties: others, ...rest } = Object.fromEntries(told);
  // an object of which nothing is said may hold anything
  const isOpen = isRecord(others) && Object.keys(others).length === 0 && !rest.properties;
  return others === undefined || isOpen ? rest : { ...rest, additionalProperties: others };
}

const plain = (value: unknown) => (isRecord(value) ? plainSchema(value) : value);

function withKind(value: unknown): unknown {
  const schema = isRecord(value) ? plainSchema(value) : {};
  if (KINDS.some((name) => name in schema)) return schema;
  const [known = schema.const] = Array.isArray(schema.enum) ? schema.enum : [];
  return known === undefined || known === null ? { ...schema, ...ANY } : { type: typeof known, ...schema };
}
