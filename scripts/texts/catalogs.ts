// Turns the sheets into the catalogs that the pages load: one for each language and namespace.
import { isMissing, pluralForms, type Texts, withTypography } from "./rules.ts";
import { type Entry, type Language, readSheets } from "./sheets.ts";

export type Catalog = { [name: string]: string | Catalog };

/** The languages whose words stand in for a text that isn't written yet. */
const STAND_INS: Partial<Record<Language, readonly Language[]>> = {
  "zh-CN": ["en-US"],
  "zh-TW": ["zh-CN", "en-US"],
  "en-US": ["zh-CN"],
};
const OTHER_STAND_INS: readonly Language[] = ["en-US", "zh-CN"];

/** The catalog of one namespace, whole: a page loads no second language for the texts that this one lacks. */
export function readCatalog(language: Language, namespace: string): Catalog {
  return catalogOf(readSheets(namespace), language);
}

export function catalogOf(sheets: Texts[], language: Language): Catalog {
  const texts = new Map<string, string>();
  for (const sheet of sheets)
    for (const [key, entry] of Object.entries(sheet.entries)) {
      const text = isMissing(sheet, key, language) ? standIn(entry, language) : entry[language];
      if (text !== undefined) texts.set(key, withTypography(language, text));
    }
  addForms(texts, language);
  const catalog: Catalog = {};
  for (const [key, text] of texts) place(catalog, namesOf(key, texts), text);
  return catalog;
}

/** French and Spanish have a form of their own for millions, which reads like the common plural here. */
function addForms(texts: Map<string, string>, language: Language): void {
  if (!pluralForms(language).includes("many")) return;
  for (const [key, text] of texts) {
    const name = /^(.*)_other$/.exec(key)?.[1];
    if (name && texts.has(`${name}_one`) && !texts.has(`${name}_many`)) texts.set(`${name}_many`, text);
  }
}

function standIn(entry: Entry, language: Language): string | undefined {
  const order = STAND_INS[language] ?? OTHER_STAND_INS;
  return order.map((language) => entry[language]).find((text) => text !== undefined);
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
