import { isRecord, text } from "#protocol/values.ts";

/** Reading what came from outside: a value of another kind counts as absent. */

export { isRecord, text };

/** A record that was written as one, and is no instance of a class. */
export function isPlainObject(value: unknown): value is Record<string, unknown> {
  if (!isRecord(value)) return false;
  const prototype = Object.getPrototypeOf(value);
  return prototype === Object.prototype || prototype === null;
}

export function strings(value: unknown): string[] {
  return Array.isArray(value) ? value.filter((entry): entry is string => typeof entry === "string") : [];
}

export function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error ?? "");
}
