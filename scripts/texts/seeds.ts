import { type Entry, type Language, placeholdersIn } from "./sheets.ts";

export interface Seed {
  entries: Record<string, SeedEntry>;
  /** Remarks for the owner of these texts. */
  open?: string[];
}

export interface SeedEntry {
  texts?: Partial<Record<Language, string>>;
  fallback?: string;
  placeholders?: string[];
  note?: string;
}

/** An entry of a sheet after a seed has come in: `given` texts are stronger than what stood there, notes are not. */
export function withSeed(
  before: Entry | undefined,
  seed: SeedEntry,
  given: Partial<Record<Language, string>> = {},
): Entry {
  const known = Object.values(given)[0];
  const fallback = seed.fallback && !given["en-US"] ? `(code default: "${seed.fallback}")` : "";
  return {
    ...before,
    note: before?.note ?? [seed.note, fallback].filter(Boolean).join(" "),
    placeholders: known === undefined ? (before?.placeholders ?? seed.placeholders) : placeholdersIn(known),
    ...given,
  };
}
