// Texts that stay as they are to the letter: other parts of the system compare with them or show them too.
import { globSync, readFileSync } from "node:fs";
import { basename, join } from "node:path";
import { type Language, LOCALES } from "./sheets.ts";

export type FixedTexts = Record<string, Partial<Record<Language, string>>>;

export const FIXED = join(LOCALES, "fixed");

/** By namespace, then by key. */
export function readFixed(): Map<string, FixedTexts> {
  return new Map(
    globSync(join(FIXED, "*.json")).map((file) => [
      basename(file, ".json"),
      JSON.parse(readFileSync(file, "utf8")) as FixedTexts,
    ]),
  );
}
