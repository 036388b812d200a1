// Starts sheets from seed files: node scripts/texts/importSeeds.ts FOLDER NAMESPACE[:GROUP] ...
//
// Texts that a seed fixes go into the sheets and into src/locales/fixed/, which the check compares with.
// Nothing that a sheet holds already is changed, so a seed may be brought in again.
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { FIXED, type FixedTexts } from "./fixed.ts";
import { placeholdersIn, sheetOf, type Language, writeFile, writeSheet } from "./sheets.ts";

interface Seed {
  entries: Record<
    string,
    { texts?: Partial<Record<Language, string>>; fallback?: string; placeholders?: string[]; note?: string }
  >;
}

const [folder, ...wanted] = process.argv.slice(2);
if (!folder || wanted.length === 0) {
  console.error("Usage: node scripts/texts/importSeeds.ts FOLDER NAMESPACE[:GROUP] ...");
  process.exit(1);
}
for (const item of wanted) {
  const [namespace = "", group] = item.split(":");
  importSeed(folder, namespace, group);
}

function importSeed(folder: string, namespace: string, group?: string): void {
  const seed = JSON.parse(readFileSync(join(folder, `${namespace}.json`), "utf8")) as Seed;
  const fixedFile = join(FIXED, `${namespace}.json`);
  const fixed: FixedTexts = existsSync(fixedFile) ? JSON.parse(readFileSync(fixedFile, "utf8")) : {};

  for (const [marked, { texts = {}, fallback, placeholders = [], note }] of Object.entries(seed.entries)) {
    // seeds put names that hold dots themselves in double brackets; the sheets need no mark
    const key = marked.replaceAll(/\[\[|\]\]/g, "");
    if (group && key !== group && !key.startsWith(`${group}.`)) continue;

    const sheet = sheetOf(namespace, key);
    if (sheet.entries[key]) continue;
    const known = Object.values(texts)[0];
    sheet.entries[key] = {
      note: [note, fallback && !texts["en-US"] ? `(code default: "${fallback}")` : ""]
        .filter(Boolean)
        .join(" "),
      placeholders: known === undefined ? placeholders : placeholdersIn(known),
      ...texts,
    };
    writeSheet(sheet);
    if (known !== undefined) fixed[key] = texts;
  }
  writeFile(fixedFile, fixed);
}
