// Texts that stay as they are to the letter: other parts of the system compare with them or show them too. The few
// among them that are plainly wrong have a correction, which then stands in their place.
import { existsSync, globSync, readFileSync } from "node:fs";
import { basename, join } from "node:path";
import { type Language, LANGUAGES, LOCALES, writeFile } from "./sheets.ts";

export type FixedTexts = Record<string, Partial<Record<Language, string>>>;

/** Corrected texts by language, then by namespace and key: "chat:panel.close". */
export type Corrections = Partial<Record<Language, Record<string, string>>>;

const FIXED = join(LOCALES, "fixed");
const CORRECTIONS = join(LOCALES, "corrections.json");

/** What fixed texts must read, by namespace, then by key. */
export function readFixed(): Map<string, FixedTexts> {
  const corrections = readCorrections();
  return new Map(
    globSync(join(FIXED, "*.json")).map((file) => {
      const namespace = basename(file, ".json");
      return [namespace, corrected(namespace, readGiven(namespace), corrections)];
    }),
  );
}

/** The texts as they were given. */
export function readGiven(namespace: string): FixedTexts {
  const file = join(FIXED, `${namespace}.json`);
  return existsSync(file) ? (JSON.parse(readFileSync(file, "utf8")) as FixedTexts) : {};
}

export function writeGiven(namespace: string, texts: FixedTexts): void {
  writeFile(join(FIXED, `${namespace}.json`), texts);
}

export function readCorrections(): Corrections {
  return existsSync(CORRECTIONS) ? (JSON.parse(readFileSync(CORRECTIONS, "utf8")) as Corrections) : {};
}

export function writeCorrections(corrections: Corrections): void {
  const tidy = LANGUAGES.flatMap((language) => {
    const texts = Object.entries(corrections[language] ?? {}).filter(([id, text]) => {
      const [namespace = "", key = ""] = id.split(":");
      return readGiven(namespace)[key]?.[language] !== text;
    });
    return texts.length > 0 ? [[language, Object.fromEntries(texts.toSorted(byName))]] : [];
  });
  writeFile(CORRECTIONS, Object.fromEntries(tidy) as Corrections);
}

const byName = ([one]: [string, string], [other]: [string, string]) => (one < other ? -1 : 1);

export function corrected(namespace: string, given: FixedTexts, corrections: Corrections): FixedTexts {
  const entries = Object.entries(given).map(([key, texts]) => {
    const right = Object.entries(texts).map(([language, text]) => [
      language,
      corrections[language as Language]?.[`${namespace}:${key}`] ?? text,
    ]);
    return [key, Object.fromEntries(right)] as const;
  });
  return Object.fromEntries(entries);
}
