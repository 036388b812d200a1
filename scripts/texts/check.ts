// npm run check:texts: whether the texts are whole and sound, and whether the code finds each that it looks up.
//
// While a language is still being written, --unfinished counts its missing texts without failing for them.
import { readFixed } from "./fixed.ts";
import { unknownLabels } from "./labels.ts";
import { findLookups, HELD_ELSEWHERE, isKnown, type Lookup } from "./lookups.ts";
import { faultsOf, isMissing } from "./rules.ts";
import { fromRoot, LANGUAGES, type Language, readSheets, type Sheet, sheetWith } from "./sheets.ts";
import { readTermExceptions, termFaults } from "./terms.ts";

const isUnfinished = process.argv.includes("--unfinished");
const sheets = readSheets();
const fixed = readFixed();
const termExceptions = readTermExceptions();
/**
 * Needs `sheets` filled first, and must itself be set before `problems` is built, since
 * `lookupProblems` reads it.
 */
const keys = keysByNamespace();
/** How many texts are still to write, by language and namespace: "fr-FR chat". */
const missing = new Map<string, number>();
const lookups = findLookups();
const problems = [
  ...sheets.flatMap(textProblems),
  ...fixedTextProblems(),
  ...lookups.flatMap(lookupProblems),
  ...(await unknownLabels(sheets, lookups)),
];

/**
 * `missing` fills up only while `textProblems` runs for `problems`, so reading it any earlier
 * would give no gaps. A count of 3 under "fr-FR chat" ends in `list fr-FR chat`, ready to run.
 */
const unwritten = [...missing].map(
  ([lacking, count]) => `${count} text(s) to write: node scripts/texts/fill.ts list ${lacking}`,
);
if (isUnfinished) console.log(unwritten.join("\n"));
else problems.push(...unwritten);
if (problems.length > 0) {
  console.error(problems.join("\n"));
  console.error(`\n${problems.length} problem(s) with texts. How to mend them: src/locales/STYLE.md`);
  process.exit(1);
}
// Counts a key once per namespace, even if two sheets of that namespace hold it; plural forms such
// as `_one` and `_other` count separately.
console.log(`Texts hold (${[...keys.values()].reduce((sum, names) => sum + names.size, 0)} keys).`);

/**
 * Returns faults in texts that exist, but notes gaps in `missing` as a side effect.
 */
function textProblems(sheet: Sheet): string[] {
  const { file, namespace, entries } = sheet;
  return Object.entries(entries).flatMap(([key, entry]) =>
    LANGUAGES.flatMap((language) => {
      const id = `${namespace}:${key}`;
      const text = entry[language];
      const place = `${fromRoot(file)}  ${key}  ${language}`;
      // Compares with undefined because an empty text is still a text, and `faultsOf` decides
      // whether it may be empty.
      if (text === undefined) {
        const lacking = `${language} ${namespace}`;
        // A gap isn't always a missing text: Japanese has only the plural form "other", so a key
        // ending in `_one` isn't counted for ja-JP.
        if (isMissing(sheet, key, language)) missing.set(lacking, (missing.get(lacking) ?? 0) + 1);
        return [];
      }
      // those that were given are only compared
      if (fixed.get(namespace)?.[key]?.[language] !== undefined) return [];
      const faults = faultsOf(id, language, text, entry);
      // An exception waives the term rules only; what `faultsOf` found still counts.
      if (!termExceptions[language]?.includes(id)) faults.push(...termFaults(language, text, entry));
      return faults.map((fault) => `${place}  ${fault}`);
    }),
  );
}

function fixedTextProblems(): string[] {
  return [...fixed].flatMap(([namespace, texts]) =>
    Object.entries(texts).flatMap(([key, byLanguage]) => {
      // Without a sheet or an entry this is undefined, so each language given for the fixed text
      // is reported.
      const entry = sheetWith(sheets, namespace, key)?.entries[key];
      return Object.entries(byLanguage)
        .filter(([language, text]) => entry?.[language as Language] !== text)
        .map(([language, text]) => `${namespace}:${key}  ${language}  must read "${text}"`);
    }),
  );
}

function lookupProblems({ place, namespaces, key, isBacked, values }: Lookup): string[] {
  // Must come before the test for "*", which this marker contains too and would fail without a
  // default.
  if (key === HELD_ELSEWHERE) return [];
  if (key === "*") return [`${place}  may look up any text: type its key as a TextKey`];
  const asked = `${namespaces.join(" or ")}:${key}`;
  if (key.includes("*") && !isBacked)
    return [
      `${place}  looks up ${asked}, where "*" may be anything: type it by its values, or give a default`,
    ];
  // The first namespace with a match wins. "items" is also found through "items_other", and
  // "panel.*" through "panel.close".
  const namespace = namespaces.find((namespace) => isKnown(key, keys.get(namespace)));
  if (!namespace) return [`${place}  looks up ${asked}, which no sheet has`];
  const wanted = sheetWith(sheets, namespace, key)?.entries[key]?.placeholders;
  // Undefined `values` means the names are unknown, so nothing is reported; an empty list means
  // none are passed. With `wanted` name and count and `values` name, count is absent.
  const absent = values && wanted?.filter((name) => !values.includes(name));
  return absent?.length ? [`${place}  gives no ${absent.join(", ")} for ${namespace}:${key}`] : [];
}

function keysByNamespace(): Map<string, Set<string>> {
  const found = new Map<string, Set<string>>();
  // Merges with what is there already, as several sheets may share a namespace and a plain `set`
  // would keep only the last one's keys.
  for (const { namespace, entries } of sheets)
    found.set(namespace, new Set([...(found.get(namespace) ?? []), ...Object.keys(entries)]));
  return found;
}
