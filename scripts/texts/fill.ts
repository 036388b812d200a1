// Fills in one language. Several people may do this at once, each in a language of their own.
//
//   node scripts/texts/fill.ts list LANGUAGE [NAMESPACE]   the next texts to write, ready to complete
//   node scripts/texts/fill.ts write LANGUAGE FILE         puts the completed lines into the sheets
//
// lines.ts says how the file is written.
import { readFileSync } from "node:fs";
import { readFixed } from "./fixed.ts";
import { escapeText, type Line, parseLines } from "./lines.ts";
import { locked } from "./lock.ts";
import { faultsOf, standsOnlyElsewhere, withTypography } from "./rules.ts";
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
else if (task === "write" && isLanguage(language) && argument) await write(language, argument);
else {
  console.error("Usage: fill.ts list LANGUAGE [NAMESPACE]  |  fill.ts write LANGUAGE FILE");
  process.exitCode = 1;
}

function list(language: Language, namespace?: string): void {
  const missing = readSheets(namespace).flatMap((sheet) =>
    Object.entries(sheet.entries)
      .map(([key, entry]) => ({ id: `${sheet.namespace}:${key}`, entry }))
      .filter(({ id, entry }) => entry[language] === undefined && !standsOnlyElsewhere(id, language)),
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

/** What is known about a text: the Chinese and the English one, and where it shows. */
function described({ "zh-CN": chinese, "en-US": english, note }: Entry): string {
  const texts = [chinese, english].filter((text) => text !== undefined).map(escapeText);
  return [texts.join(" | "), note].filter(Boolean).join("  — ");
}

async function write(language: Language, file: string): Promise<void> {
  const lines = parseLines(readFileSync(file, "utf8"));
  const refused = await locked(() => takeOver(lines, language));
  for (const fault of refused) console.error(fault);
  if (refused.length > 0) process.exitCode = 1;
}

/** Puts each sound line into its sheet and gives what is wrong with the others. */
function takeOver(lines: Line[], language: Language): string[] {
  const sheets = readSheets();
  const fixed = readFixed();
  const exceptions = readTermExceptions();
  const changed = new Set<Sheet>();
  const refused = lines.flatMap(({ id, text: typed, isFreeOfTerms }) => {
    const [namespace = "", key = ""] = id.split(":");
    const sheet = sheetWith(sheets, namespace, key);
    const entry = sheet?.entries[key];
    if (!sheet || !entry) return [`${id} is no known key`];

    const text = withTypography(language, typed);
    const given = fixed.get(namespace)?.[key]?.[language];
    if (given !== undefined) return given === text ? [] : [`${id} is fixed as "${given}"`];
    if (isFreeOfTerms) (exceptions[language] ??= []).push(id);
    const faults = faultsOf(id, language, text, entry);
    if (!exceptions[language]?.includes(id)) faults.push(...termFaults(language, text, entry));
    if (faults.length > 0) return faults.map((fault) => `${id} ${fault}`);

    entry[language] = text;
    changed.add(sheet);
    return [];
  });
  for (const sheet of changed) writeSheet(sheet);
  writeTermExceptions(exceptions);
  return refused;
}
