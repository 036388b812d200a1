// Brings in seed files: node scripts/texts/importSeeds.ts FOLDER NAMESPACE[:GROUP] ...
//
// Texts that a seed gives go into src/locales/fixed/, which the check compares with, and into the sheets, whatever
// stood there; only a correction is stronger. Everything else that a sheet holds stays, so a seed may be brought in
// again. What was replaced is named, and so is what the seed leaves to whoever builds the screens.
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { corrected, type FixedTexts, readCorrections, readGiven, writeGiven } from "./fixed.ts";
import { locked } from "../../host/launcher/lock.ts";
import { type Seed, withSeed } from "./seeds.ts";
import { type Language, readSheets, sheetFor, writeSheet } from "./sheets.ts";

const [folder, ...wanted] = process.argv.slice(2);
if (!folder || wanted.length === 0) {
  console.error("Usage: node scripts/texts/importSeeds.ts FOLDER NAMESPACE[:GROUP] ...");
  process.exit(1);
}
await locked("texts", () => {
  for (const item of wanted) {
    const [namespace = "", group] = item.split(":");
    importSeed(folder, namespace, group);
  }
});

function importSeed(folder: string, namespace: string, group?: string): void {
  const seed = JSON.parse(readFileSync(join(folder, `${namespace}.json`), "utf8")) as Seed;
  const seeds = Object.entries(seed.entries)
    // seeds put names that hold dots themselves in double brackets; the sheets need no mark
    .map(([marked, entry]) => [marked.replaceAll(/\[\[|\]\]/g, ""), entry] as const)
    .filter(([key]) => !group || key === group || key.startsWith(`${group}.`));

  const given: FixedTexts = readGiven(namespace);
  for (const [key, { texts }] of seeds) if (texts && Object.keys(texts).length > 0) given[key] = texts;
  writeGiven(namespace, given);

  const right = corrected(namespace, given, readCorrections());
  const sheets = readSheets(namespace);
  for (const [key, seedEntry] of seeds) {
    const sheet = sheetFor(sheets, namespace, key);
    const before = sheet.entries[key];
    sheet.entries[key] = withSeed(before, seedEntry, right[key]);
    for (const [language, text] of Object.entries(right[key] ?? {}))
      if (before?.[language as Language] !== undefined && before[language as Language] !== text)
        console.log(`${namespace}:${key}  ${language}  "${before[language as Language]}" is "${text}" now`);
  }
  for (const sheet of sheets) writeSheet(sheet);
  if (!group && seed.open?.length) console.log(`\nLeft open in ${namespace}:\n- ${seed.open.join("\n- ")}\n`);
}
