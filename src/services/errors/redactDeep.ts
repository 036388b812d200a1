import { redactDiagnosticsText } from "#src/bridge/redact.ts";
import { isPlainObject } from "#src/bridge/values.ts";

/** A copy whose texts are redacted at any depth, and that can always be written as JSON. */
export function redactDeep(value: unknown, ancestors: readonly unknown[] = []): unknown {
  if (typeof value === "string") return redactText(value);
  if (typeof value !== "object" || value === null) return value;
  if (ancestors.includes(value)) return "<circular>";

  const path = [...ancestors, value];
  if (Array.isArray(value)) return value.map((item) => redactDeep(item, path));
  if (!isPlainObject(value)) return redactText(String(value));
  return Object.fromEntries(
    Object.entries(value).map(([key, item]) => [
      key,
      typeof item === "string" && namesSecret(key) ? "<redacted>" : redactDeep(item, path),
    ]),
  );
}

/** An address without what may carry a token: its query, and a fragment that holds values. */
export function withoutQuery(address: string): string {
  return address.replace(/\?[^#]*/, "").replace(/#[^#]*=.*$/s, "");
}

/** Addresses in running text lose their query as well; the line and column behind one stay. */
function redactText(text: string): string {
  return redactDiagnosticsText(text.replace(/(\bhttps?:\/\/[^\s"'<>?#]+)[?#][^\s"'<>):]*/g, "$1"));
}

/**
 * Whether a key names a secret. In text a secret is known by the name in front of it; in a record that name is the key.
 */
function namesSecret(key: string): boolean {
  const probe = `${key}=probe`;
  return redactDiagnosticsText(probe) !== probe;
}
