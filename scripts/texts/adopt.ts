// npm run texts:adopt: gives each text that the code looks up, and no sheet has yet, its place in a sheet. The
// default that the code passes along becomes its Chinese or English text; the rest is then written there.
import { locked } from "./lock.ts";
import { findLookups, isKnown } from "./lookups.ts";
import { placeholdersIn, readSheets, sheetOf, writeSheet } from "./sheets.ts";

const added = await locked(() => {
  const adopted = findLookups().filter(({ namespaces, key, fallback }) => {
    const known = namespaces
      .flatMap((namespace) => readSheets(namespace))
      .flatMap((sheet) => Object.keys(sheet.entries));
    if (fallback === undefined || namespaces.length === 0 || key.includes("*") || isKnown(key, known))
      return false;
    const sheet = sheetOf(namespaces[0]!, key);
    const language = /\p{Script=Han}/u.test(fallback) ? "zh-CN" : "en-US";
    sheet.entries[key] = { placeholders: placeholdersIn(fallback), [language]: fallback };
    writeSheet(sheet);
    return true;
  });
  return adopted;
});
for (const { place, namespaces, key } of added) console.log(`${namespaces[0]}:${key}  (${place})`);
console.log(
  `${added.length} text(s) added. Write them in the other languages, with a note on where they show.`,
);
