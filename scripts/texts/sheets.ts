// The source of all texts: sheets in src/locales/source/<namespace>/<group>.json, one for each top-level
// group, where every key stands with its texts in all languages.
import {
  existsSync,
  globSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  writeFileSync,
} from "node:fs";
import { basename, dirname, join, relative } from "node:path";
import { SUPPORTED_LANGUAGES, type UiLanguage } from "../../src/locales/languages.ts";

export const LANGUAGES = SUPPORTED_LANGUAGES;

export type Language = UiLanguage;

/** A key's texts, with what a writer must know; a language without its line is still to be written. */
export type Entry = { note?: string; placeholders?: string[] } & Partial<Record<Language, string>>;

export interface Sheet {
  file: string;
  namespace: string;
  /** By key path within the namespace, as the code looks it up: "loginForm.labels.password". */
  entries: Record<string, Entry>;
}

export const ROOT = join(import.meta.dirname, "../..");
export const LOCALES = join(ROOT, "src/locales");
export const SOURCE = join(LOCALES, "source");

/** Texts without a group share this sheet; no group can have its name. */
const UNGROUPED = "_ungrouped";

export const readNamespaces = (): string[] => readdirSync(SOURCE).sort();

/** All sheets, or those of one namespace. */
export function readSheets(namespace = "*"): Sheet[] {
  return globSync(join(SOURCE, namespace, "*.json"))
    .sort()
    .map(readSheet);
}

/** The one of the sheets in which a key belongs; a new one when no key of its group exists yet. */
export function sheetFor(sheets: Sheet[], namespace: string, key: string): Sheet {
  const group = key.includes(".") ? key.slice(0, key.indexOf(".")) : UNGROUPED;
  const file = join(SOURCE, namespace, `${group}.json`);
  const known = sheets.find((sheet) => sheet.file === file);
  if (known) return known;
  const sheet: Sheet = { file, namespace, entries: {} };
  sheets.push(sheet);
  return sheet;
}

/** The one of the sheets that holds a key. */
export function sheetWith(sheets: Sheet[], namespace: string, key: string): Sheet | undefined {
  return sheets.find((sheet) => sheet.namespace === namespace && key in sheet.entries);
}

export function writeSheet({ file, entries }: Sheet): void {
  const tidy = Object.fromEntries(Object.entries(entries).map(([key, entry]) => [key, inOrder(entry)]));
  writeFile(file, tidy);
}

/** Replaces the file in one step, so that nobody reads half of it, and leaves it alone when nothing changed. */
export function writeFile(file: string, content: object): void {
  const text = `${JSON.stringify(content, null, 2)}\n`;
  if (existsSync(file) && readFileSync(file, "utf8") === text) return;
  mkdirSync(dirname(file), { recursive: true });
  const draft = `${file}.${process.pid}.tmp`;
  writeFileSync(draft, text);
  renameSync(draft, file);
}

export function placeholdersIn(text: string): string[] {
  return [...new Set([...text.matchAll(/\{\{(\w+)\}\}/g)].map((match) => match[1]!))].sort();
}

export function isLanguage(value: unknown): value is Language {
  return LANGUAGES.includes(value as Language);
}

export const fromRoot = (file: string) => relative(ROOT, file);

function readSheet(file: string): Sheet {
  try {
    return {
      file,
      namespace: basename(dirname(file)),
      entries: JSON.parse(readFileSync(file, "utf8")) as Record<string, Entry>,
    };
  } catch (error) {
    throw new Error(`${fromRoot(file)} cannot be read: ${(error as Error).message}`, { cause: error });
  }
}

function inOrder(entry: Entry): Entry {
  const { note, placeholders, ...texts } = entry;
  return {
    ...(note ? { note } : {}),
    ...(placeholders?.length ? { placeholders } : {}),
    ...Object.fromEntries(
      LANGUAGES.filter((language) => texts[language] !== undefined).map((language) => [
        language,
        texts[language],
      ]),
    ),
  };
}
