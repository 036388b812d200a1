import { redactDiagnosticsText } from "../redact.ts";

/** A copy whose texts are redacted at any depth, and that can always be written as JSON. */
export function redactDeep(value: unknown, ancestors: readonly unknown[] = []): unknown {
  if (typeof value === "string") return redactDiagnosticsText(value);
  if (typeof value !== "object" || value === null) return value;
  if (ancestors.includes(value)) return "<circular>";

  const path = [...ancestors, value];
  if (Array.isArray(value)) return value.map((item) => redactDeep(item, path));
  if (!isPlain(value)) return redactDiagnosticsText(String(value));
  return Object.fromEntries(Object.entries(value).map(([key, item]) => [key, redactDeep(item, path)]));
}

function isPlain(value: object): boolean {
  const prototype = Object.getPrototypeOf(value);
  return prototype === Object.prototype || prototype === null;
}

/** An address without what may carry a token: its query, and a fragment that holds values. */
export function withoutQuery(address: string): string {
  return address.replace(/\?[^#]*/, "").replace(/#[^#]*=.*$/s, "");
}
