import { isPlainObject } from "#src/bridge/values.ts";

/** An agent hears with every step where the person is: what a tab tells of itself must stay small. */
export const MAX_APP_META_DEPTH = 4;
export const MAX_APP_META_ARRAY_LENGTH = 50;
export const MAX_APP_META_KEYS = 50;

const MAX_STRING_LENGTH = 500;
/** How long texts of apps may be: as long as systems allow a path, and browsers an address. */
const MAX_STRING_LENGTHS = new Map([
  ["current_file_path", 4_096],
  ["url", 2_048],
]);

/** Agents read contents by their tools, which ask whether they may. In lower case. */
const BODY_FIELDS = new Set(
  "body content contents text full_text fulltext html markdown messages blocks".split(" "),
);

/** Throws at the first thing that is too much, and says where it is. */
export function validateAppMeta(value: unknown, depth = 0, path = "appMeta", key = ""): void {
  if (depth > MAX_APP_META_DEPTH) throw new Error(`appMeta nesting exceeds max depth at ${path}`);
  if (value === null || value === undefined) return;
  if (typeof value === "number" || typeof value === "boolean") return;
  if (typeof value === "string") {
    if (value.length > (MAX_STRING_LENGTHS.get(key) ?? MAX_STRING_LENGTH))
      throw new Error(`appMeta string exceeds max length at ${path}`);
  } else if (Array.isArray(value)) {
    if (value.length > MAX_APP_META_ARRAY_LENGTH)
      throw new Error(`appMeta array exceeds max length at ${path}`);
    for (const [index, element] of value.entries()) validateAppMeta(element, depth + 1, `${path}[${index}]`);
  } else if (isPlainObject(value)) {
    const fields = Object.entries(value);
    if (fields.length > MAX_APP_META_KEYS) throw new Error(`appMeta object exceeds max keys at ${path}`);
    for (const [name, field] of fields) {
      if (BODY_FIELDS.has(name.toLowerCase()))
        throw new Error(`appMeta forbids body field "${name}" at ${path}`);
      validateAppMeta(field, depth + 1, `${path}.${name}`, name);
    }
  } else throw new Error(`appMeta unsupported value type at ${path}`);
}
