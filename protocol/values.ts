import { decodeName } from "./diskNames.ts";

/** An object with fields: neither a list nor nothing. */
export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === "object" && value !== null && !Array.isArray(value);

/** A text that says something. */
export const isFilled = (value: unknown): value is string => typeof value === "string" && value.trim() !== "";

/** A text as it stands; nothing for an empty one. */
export const text = (value: unknown): string | undefined =>
  typeof value === "string" && value !== "" ? value : undefined;

/** 0, 1, 2 … */
export const isCount = (value: unknown): value is number =>
  Number.isSafeInteger(value) && (value as number) >= 0;

/** What a text says in JSON; null where it isn't any. */
export function readJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}

/** A part of an address as people read it. In one that nobody has encoded, a "%" stands for itself. */
export function decoded(part: string): string {
  try {
    return decodeName(part);
  } catch {
    return part;
  }
}
