// Holds the words of src/locales/terms.json: one thing has one name in a language.
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { type Entry, type Language, LANGUAGES, LOCALES, writeFile } from "./sheets.ts";

interface Terms {
  /** The word for a thing, by language; further forms of it may follow. */
  terms: Record<Language, string | string[]>[];
  /** Words not to use, each with the one that stands for it. */
  instead: Partial<Record<Language, Record<string, string>>>;
}

/** Texts ("namespace:key") that read better without a term, by language. */
type Exceptions = Partial<Record<Language, string[]>>;

const EXCEPTIONS = join(LOCALES, "termExceptions.json");

const { terms, instead } = JSON.parse(readFileSync(join(LOCALES, "terms.json"), "utf8")) as Terms;

/** Longer words first, so that "workspace" is not also taken for "space". */
const byLength = terms.toSorted(
  (one, other) => forms(other, "zh-CN")[0]!.length - forms(one, "zh-CN")[0]!.length,
);

export function readTermExceptions(): Exceptions {
  return existsSync(EXCEPTIONS) ? (JSON.parse(readFileSync(EXCEPTIONS, "utf8")) as Exceptions) : {};
}

export function writeTermExceptions(exceptions: Exceptions): void {
  const tidy = LANGUAGES.flatMap((language) =>
    exceptions[language]?.length ? [[language, [...new Set(exceptions[language])].sort()]] : [],
  );
  writeFile(EXCEPTIONS, Object.fromEntries(tidy) as Exceptions);
}

export function termFaults(language: Language, text: string, entry: Entry): string[] {
  return [...missingTerms(language, text, entry), ...unwantedWords(language, text)];
}

/** Terms that both the Chinese and the English text name, and this one does not. */
function missingTerms(language: Language, text: string, entry: Entry): string[] {
  if (language === "zh-CN" || language === "en-US") return [];
  let chinese = entry["zh-CN"] ?? "";
  return byLength.flatMap((term) => {
    const [word = ""] = forms(term, "zh-CN");
    if (!chinese.includes(word)) return [];
    chinese = chinese.replaceAll(word, " ");
    if (!names(entry["en-US"] ?? "", forms(term, "en-US")) || names(text, forms(term, language))) return [];
    return [`should call "${word}" "${forms(term, language)[0]}"`];
  });
}

function unwantedWords(language: Language, text: string): string[] {
  return Object.entries(instead[language] ?? {})
    .filter(([word]) => new RegExp(`(?<!\\p{Script=Latin})${word}(?!\\p{Script=Latin})`, "iu").test(text))
    .map(([word, better]) => `should say "${better}" instead of "${word}"`);
}

function forms(term: Record<Language, string | string[]>, language: Language): string[] {
  return [term[language]].flat();
}

function names(text: string, words: string[]): boolean {
  const plain = text.toLowerCase().replaceAll("’", "'").replaceAll("\u00a0", " ");
  return words.some((word) => plain.includes(word.toLowerCase()));
}
