// npm run texts:adopt: gives each text that the code looks up, and no sheet has yet, its place in a sheet. The
// default that the code passes along becomes its Chinese or English text; the rest is then written there.
import { locked } from "../../host/launcher/lock.ts";
import { findLookups, isKnown } from "./lookups.ts";
import { placeholdersIn, readSheets, type Sheet, sheetFor, writeSheet } from "./sheets.ts";

const lookups = findLookups();
const added = await locked("texts", () => {
  const sheets = readSheets();
  const changed = new Set<Sheet>();
  const adopted = lookups.filter(({ namespaces: [namespace = "", ...others], key, fallback }) => {
    if (fallback === undefined || key.includes("*")) return false;
    const known = sheets.filter((sheet) => [namespace, ...others].includes(sheet.namespace));
    if (known.some(({ entries }) => isKnown(key, Object.keys(entries)))) return false;
    const language = /\p{Script=Han}/u.test(fallback) ? "zh-CN" : "en-US";
    const sheet = sheetFor(sheets, namespace, key);
    changed.add(sheet);
    sheet.entries[key] = { placeholders: placeholdersIn(fallback), [language]: fallback };
    return true;
  });
  for (const sheet of changed) writeSheet(sheet);
  return adopted;
});
for (const { place, namespaces, key } of added) console.log(`${namespaces[0]}:${key}  (${place})`);
console.log(
  `${added.length} text(s) added. Write them in the other languages, with a note on where they show.`,
);
