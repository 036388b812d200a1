// Fills in one language. Several people may do this at once, each in a language of their own.
//
//   node scripts/texts/fill.ts list LANGUAGE [NAMESPACE]   the next texts to write, ready to complete
//   node scripts/texts/fill.ts write LANGUAGE FILE         puts the completed lines into the sheets
//   node scripts/texts/fill.ts correct LANGUAGE FILE       the same for given texts that are plainly wrong
//
// lines.ts says how the file is written.
import { readFileSync } from "node:fs";
import { readCorrections, readFixed, writeCorrections } from "./fixed.ts";
import { escapeText, type Line, parseLines } from "./lines.ts";
import { locked } from "../../host/launcher/lock.ts";
import { faultsOf, isMissing } from "./rules.ts";
import {
  isLanguage,
  type Entry,
  type Language,
  readSheets,
  type Sheet,
  sheetWith,
  writeSheet,
} from "./sheets.ts";
import { readTermExceptions, termFaults, writeTermExceptions } from "./terms.ts";

const BATCH = 250;

const [task, language, argument] = process.argv.slice(2);
if (task === "list" && isLanguage(language)) list(language, argument);
else if ((task === "write" || task === "correct") && isLanguage(language) && argument)
  await write(language, argument, task === "correct");
else {
  console.error("Usage: fill.ts list LANGUAGE [NAMESPACE]  |  fill.ts write|correct LANGUAGE FILE");
  process.exitCode = 1;
}

function list(language: Language, namespace?: string): void {
  const missing = readSheets(namespace).flatMap((sheet) =>
    Object.entries(sheet.entries)
      .filter(([key]) => isMissing(sheet, key, language))
      .map(([key, entry]) => ({ id: `${sheet.namespace}:${key}`, entry })),
  );
  let group = "";
  for (const { id, entry } of missing.slice(0, BATCH)) {
    const [, opening = "", name = ""] = /^(.*?:(?:.*\.)?)([^.]+)$/.exec(id)!;
    if (opening !== group) console.log(`\n@${opening.replace(/\.$/, "")}`);
    group = opening;
    console.log(`# ${described(entry)}\n${name} =`);
  }
  console.log(
    `\n# ${Math.min(BATCH, missing.length)} of ${missing.length} texts still to write in ${language}`,
  );
}

/** What is known about a text: the Chinese and the English one, or else what it must hold, and where it shows. */
function described({ "zh-CN": chinese, "en-US": english, note, placeholders = [] }: Entry): string {
  const texts = [chinese, english].filter((text) => text !== undefined).map(escapeText);
  if (texts.length === 0) texts.push(...placeholders.map((name) => `{{${name}}}`));
  return [texts.join(" | "), note].filter(Boolean).join("  — ");
}

async function write(language: Language, file: string, mayCorrect: boolean): Promise<void> {
  const lines = parseLines(readFileSync(file, "utf8"));
  const refused = await locked("texts", () => takeOver(lines, language, mayCorrect));
  for (const fault of refused) console.error(fault);
  if (refused.length > 0) process.exitCode = 1;
}

/** Puts each sound line into its sheet and gives what is wrong with the others. */
function takeOver(lines: Line[], language: Language, mayCorrect: boolean): string[] {
  const sheets = readSheets();
  const fixed = readFixed();
  const corrections = readCorrections();
  const exceptions = readTermExceptions();
  const changed = new Set<Sheet>();
  const refused = lines.flatMap(({ id, text, isFreeOfTerms }) => {
    const [namespace = "", key = ""] = id.split(":");
    const sheet = sheetWith(sheets, namespace, key);
    const entry = sheet?.entries[key];
    if (!sheet || !entry) return [`${id} is no known key`];

    const given = fixed.get(namespace)?.[key]?.[language];
    if (given === text) return [];
    if (given !== undefined && !mayCorrect) return [`${id} is fixed as "${given}"`];
    if (isFreeOfTerms) (exceptions[language] ??= []).push(id);
    const faults = faultsOf(id, language, text, entry);
    if (!exceptions[language]?.includes(id)) faults.push(...termFaults(language, text, entry));
    if (faults.length > 0) return faults.map((fault) => `${id} ${fault}`);

    if (given !== undefined) (corrections[language] ??= {})[id] = text;
    entry[language] = text;
    changed.add(sheet);
    return [];
  });
  for (const sheet of changed) writeSheet(sheet);
  writeCorrections(corrections);
  writeTermExceptions(exceptions);
  return refused;
}
