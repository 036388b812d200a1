// Turns the sheets into the catalogs that the pages load: src/locales/generated/<language>/<namespace>.json.
import { existsSync, globSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { type Language, LANGUAGES, LOCALES, readSheets, type Sheet, writeFile } from "./sheets.ts";

type Catalog = { [name: string]: string | Catalog };

const GENERATED = join(LOCALES, "generated");

/** Writes all catalogs and removes those that have no sheet any more. */
export function writeCatalogs(): void {
  const wanted = catalogs();
  for (const [file, catalog] of wanted) writeFile(file, catalog);
  for (const file of globSync(join(GENERATED, "**/*.json"))) if (!wanted.has(file)) rmSync(file);
}

/** The catalogs of one language only: whoever writes one language leaves the files of the others alone. */
export function writeCatalogsOf(language: Language): void {
  for (const [file, catalog] of catalogs([language])) writeFile(file, catalog);
}

/** Files that don't say what the sheets say. */
export function staleCatalogs(): string[] {
  const wanted = catalogs();
  const stale = [...wanted].filter(([file, catalog]) => !holds(file, catalog)).map(([file]) => file);
  return [...stale, ...globSync(join(GENERATED, "**/*.json")).filter((file) => !wanted.has(file))];
}

function catalogs(languages: readonly Language[] = LANGUAGES): Map<string, Catalog> {
  const byNamespace = Map.groupBy(readSheets(), (sheet) => sheet.namespace);
  const found = new Map<string, Catalog>();
  for (const language of languages)
    for (const [namespace, sheets] of byNamespace)
      found.set(join(GENERATED, language, `${namespace}.json`), catalogOf(sheets, language));
  return found;
}

export function catalogOf(sheets: Pick<Sheet, "entries">[], language: Language): Catalog {
  const entries = new Map(sheets.flatMap((sheet) => Object.entries(sheet.entries)));
  const catalog: Catalog = {};
  for (const [key, entry] of entries) {
    const text = entry[language];
    if (text !== undefined) place(catalog, namesOf(key, entries), text);
  }
  return catalog;
}

/**
 * The names to nest a text by. Where a text and a group would share a name ("invitation" and
 * "invitation.cancelled"), the rest of the path stays one name, which the lookup finds as well.
 */
function namesOf(key: string, keys: { has(key: string): boolean }): string[] {
  const names = key.split(".");
  const above = names.findIndex((_, at) => at > 0 && keys.has(names.slice(0, at).join(".")));
  return above < 0 ? names : [...names.slice(0, above - 1), names.slice(above - 1).join(".")];
}

function place(catalog: Catalog, [name = "", ...rest]: string[], text: string): void {
  if (rest.length === 0) catalog[name] = text;
  else place((catalog[name] ??= {}) as Catalog, rest, text);
}

function holds(file: string, catalog: Catalog): boolean {
  return existsSync(file) && readFileSync(file, "utf8") === `${JSON.stringify(catalog, null, 2)}\n`;
}
