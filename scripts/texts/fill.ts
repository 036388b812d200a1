// Fills in one language. Several people may do this at once, each in a language of their own.
//
//   node scripts/texts/fill.ts list LANGUAGE [NAMESPACE]   the next texts to write, ready to complete
//   node scripts/texts/fill.ts write LANGUAGE FILE         puts the completed lines into the sheets
//
// A line reads "namespace:key = text". Lines that begin with # and lines without a text are skipped. In a text
// \n stands for a line break, ␣ for a blank at its beginning or end, and ∅ alone for a text that stays empty.
import { readFileSync } from "node:fs";
import { writeCatalogsOf } from "./catalogs.ts";
import { readFixed } from "./fixed.ts";
import { locked } from "./lock.ts";
import { faultsOf, standsOnlyElsewhere, withTypography } from "./rules.ts";
import { type Entry, isLanguage, type Language, readSheets, type Sheet, writeSheet } from "./sheets.ts";

const BATCH = 150;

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
      .filter(
        ([key, entry]) =>
          entry[language] === undefined && !standsOnlyElsewhere(`${sheet.namespace}:${key}`, language),
      )
      .map(([key, entry]) => question(`${sheet.namespace}:${key}`, entry)),
  );
  console.log(missing.slice(0, BATCH).join("\n"));
  console.log(
    `\n# ${Math.min(BATCH, missing.length)} of ${missing.length} texts still to write in ${language}`,
  );
}

/** A text to write, with what is known about it on the lines above. */
function question(id: string, entry: Entry): string {
  const known = (["zh-CN", "en-US"] as const)
    .filter((other) => entry[other] !== undefined)
    .map((other) => `# ${other.slice(0, 2)} ${escape(entry[other]!)}`);
  return ["", ...(entry.note ? [`# ${entry.note}`] : []), ...known, `${id} =`].join("\n");
}

async function write(language: Language, file: string): Promise<void> {
  const lines = readFileSync(file, "utf8").split("\n");
  const problems = await locked(() => {
    const fixed = readFixed();
    const sheets = readSheets();
    const changed = new Set<Sheet>();
    const found = lines.flatMap((line, at) => {
      const match = /^([\w-]+):(\S+) =(?: (.*))?$/.exec(line.trimEnd());
      if (!match)
        return line.trim() === "" || line.startsWith("#")
          ? []
          : [`line ${at + 1} is not "namespace:key = text"`];
      const [, namespace = "", key = "", typed = ""] = match;
      if (typed === "") return [];

      const id = `${namespace}:${key}`;
      const sheet = sheets.find((sheet) => sheet.namespace === namespace && key in sheet.entries);
      const entry = sheet?.entries[key];
      if (!sheet || !entry) return [`${id} is no known key`];
      const text = withTypography(language, unescape(typed));
      const given = fixed.get(namespace)?.[key]?.[language];
      if (given !== undefined && given !== text) return [`${id} is fixed as "${given}"`];
      const faults = faultsOf(id, language, text, entry);
      if (faults.length > 0) return faults.map((fault) => `${id} ${fault}`);

      entry[language] = text;
      changed.add(sheet);
      return [];
    });
    for (const sheet of changed) writeSheet(sheet);
    writeCatalogsOf(language);
    return found;
  });
  for (const problem of problems) console.error(problem);
  if (problems.length > 0) process.exitCode = 1;
}

function escape(text: string): string {
  if (text === "") return "∅";
  return text.replaceAll("\n", "\\n").replace(/^ | $/g, "␣");
}

function unescape(text: string): string {
  return text === "∅" ? "" : text.replaceAll("\\n", "\n").replaceAll("␣", " ");
}
