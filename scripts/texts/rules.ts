// What every text must keep to, whoever writes it.
import { type Entry, type Language, placeholdersIn, type Sheet } from "./sheets.ts";

/** What a sheet holds, wherever it lies. */
export type Texts = Pick<Sheet, "namespace" | "entries">;

const EUROPEAN: readonly Language[] = ["en-US", "de-DE", "fr-FR", "es-ES"];
const CJK = /[\u3000-\u30ff\u3400-\u9fff\uac00-\ud7af\uff00-\uffef]/;

/** Names of languages stand in their own script everywhere. */
const NAMES_OF_LANGUAGES = /\blanguage\.(zhCN|zhTW|jaJP|koKR)$/;

/** Parts of a sentence that some languages need and others don't. */
const MAY_BE_EMPTY = /^auth:registerForm\.terms\.(prefix|suffix)$/;

/** The app list shows this app by its own name in Chinese. */
const NOT_IN_CHINESE = "context:appName.kivphone";

/** Whether a text of a sheet is still to be written in a language, which goes without some on purpose. */
export function isMissing({ namespace, entries }: Texts, key: string, language: Language): boolean {
  if (entries[key]?.[language] !== undefined) return false;
  const [, name = key, form] = /^(.*)_(zero|one|two|few|many|other)$/.exec(key) ?? [];
  if (form && !pluralForms(language).includes(form)) return false;
  // a language that knows one form only may have its text under the plain name
  const sameText = form === "other" ? name : `${key}_other`;
  if (entries[sameText]?.[language] !== undefined) return false;
  return `${namespace}:${key}` !== NOT_IN_CHINESE || language !== "zh-CN";
}

export function pluralForms(language: Language): readonly string[] {
  return new Intl.PluralRules(language).resolvedOptions().pluralCategories;
}

/** What is wrong with a text; `id` is its namespace and key, "auth:loginForm.heading". */
export function faultsOf(id: string, language: Language, text: string, entry: Entry): string[] {
  const faults: string[] = [];
  if (text.trim() === "" && !MAY_BE_EMPTY.test(id)) faults.push("is empty");
  if (EUROPEAN.includes(language) && CJK.test(text) && !NAMES_OF_LANGUAGES.test(id))
    faults.push("holds Chinese, Japanese or Korean characters");
  if (/\$t\(|<\/?[a-z][^>]*>/i.test(text)) faults.push("holds markup or a reference to another text");

  const [wanted, given] = [[...(entry.placeholders ?? [])].sort(), placeholdersIn(text)];
  if (wanted.join() !== given.join())
    faults.push(`has the placeholders ${list(given)} instead of ${list(wanted)}`);
  return faults;
}

/** Puts the no-break spaces that French typography wants; in the sheets stand plain ones as well. */
export function withTypography(language: Language, text: string): string {
  return language === "fr-FR" ? text.replace(/ (?=[:;!?%»])/g, "\u00a0").replace(/« /g, "«\u00a0") : text;
}

const list = (names: string[]) => (names.length > 0 ? names.map((name) => `{{${name}}}`).join(" ") : "none");
