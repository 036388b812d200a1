// Texts that send people to a button or a page name it as it reads there: whoever renames one is told of the others.
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { type Lookup, isKnown } from "./lookups.ts";
import { type Entry, type Language, LANGUAGES, LOCALES, ROOT, type Sheet } from "./sheets.ts";

/** What stands in a language's quotation marks, without values that the code fills in. */
const QUOTED: Record<Language, RegExp> = {
  "zh-CN": /「([^「」{}]+)」/g,
  "zh-TW": /「([^「」{}]+)」/g,
  "ja-JP": /「([^「」{}]+)」/g,
  "en-US": /“([^“”{}]+)”/g,
  "ko-KR": /“([^“”{}]+)”/g,
  "de-DE": /„([^„“{}]+)“/g,
  "fr-FR": /«\s?([^«»{}]+?)\s?»/g,
  "es-ES": /«([^«»{}]+)»/g,
};

/** Texts ("namespace:key") whose quotation marks hold somebody's words or the name of something outside of Norvane. */
const NO_LABELS = new Set(JSON.parse(readFileSync(join(LOCALES, "quotations.json"), "utf8")) as string[]);

/** Each label that a text of the window names and that no text of the window reads, in that language. */
export async function unknownLabels(sheets: Sheet[], lookups: Lookup[]): Promise<string[]> {
  const shown = shownTexts(sheets, lookups);
  const found = LANGUAGES.map(async (language) => {
    const { default: ofKit } = (await import(join(ROOT, `src/ui/texts/${language}.ts`))) as {
      default: Record<string, string>;
    };
    const texts = [...shown.map(([, entry]) => entry[language] ?? ""), ...Object.values(ofKit)];
    const labels = new Set(texts.map(plain));
    return shown
      .filter(([id]) => !NO_LABELS.has(id))
      .flatMap(([id, entry]) =>
        labelsIn(entry[language] ?? "", language)
          .filter((label) => !labels.has(plain(label)))
          .map((label) => `${id}  ${language}  names "${label}", but nothing in the window is called so`),
      );
  });
  return (await Promise.all(found)).flat();
}

/** Also each step of a way such as “Settings → Models”; signs alone are no labels. */
function labelsIn(text: string, language: Language): string[] {
  return [...text.matchAll(QUOTED[language])]
    .flatMap(([, quoted]) => quoted!.split("→"))
    .map((label) => label.trim())
    .filter((label) => /\p{L}/u.test(label));
}

/** The texts that the pages look up. */
function shownTexts(sheets: Sheet[], lookups: Lookup[]): [id: string, entry: Entry][] {
  const asked = new Map<string, Set<string>>();
  for (const { namespaces, key } of lookups)
    for (const namespace of namespaces) {
      if (!asked.has(namespace)) asked.set(namespace, new Set());
      asked.get(namespace)!.add(key);
    }
  return sheets.flatMap(({ namespace, entries }) => {
    const keys = asked.get(namespace) ?? new Set();
    const patterns = [...keys].filter((key) => key.includes("*"));
    return Object.entries(entries)
      .filter(([key]) => {
        const name = key.replace(/_(one|other)$/, "");
        return keys.has(name) || patterns.some((pattern) => isKnown(pattern, [key]));
      })
      .map(([key, entry]): [string, Entry] => [`${namespace}:${key}`, entry]);
  });
}

function plain(text: string): string {
  return text
    .replace(/[\s\u00a0]+/g, " ")
    .replace(/^[\s+]+|[\s.…]+$/g, "")
    .toLowerCase();
}
