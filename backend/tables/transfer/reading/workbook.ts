import type { Readable } from "node:stream";
import { type Archive, ArchiveFailure, openArchive } from "#machine/archive.ts";
import { meaningOfFormat, type NumberMeaning, textOfNumber } from "./numberFormats.ts";
import { type FileCell, type FileFacts, type TakeRow, UnreadFile } from "./rows.ts";
import { attributeIn, scanXml } from "./scanXml.ts";

/** A sheet of honest people may unpack to that much; each row is forgotten as soon as it is read. */
const LIMITS = { entryBytes: 4 * 1024 ** 3, totalBytes: 8 * 1024 ** 3 };
/** These stay in memory, since any cell may name any of them. */
const MOST_SHARED_LETTERS = 300_000_000;

const LAST_COLUMN = 16_383;

interface Sheet {
  name: string;
  part: string;
}

/** Reads one sheet of a workbook row by row: the one asked for, or the first that isn't hidden. */
export async function readWorkbook(
  path: string,
  wanted: string | undefined,
  take: TakeRow,
): Promise<FileFacts> {
  const archive = await openArchive(path, LIMITS).catch(unread);
  try {
    const { sheets, from1904 } = await readSheets(archive);
    const sheet = wanted === undefined ? sheets[0] : sheets.find(({ name }) => name === wanted);
    if (!sheet) throw new UnreadFile("SHEET_GONE");
    const [texts, meanings] = [await readSharedTexts(archive), await readMeanings(archive)];
    const problems = await readCells(await partOf(archive, sheet.part), { texts, meanings, from1904 }, take);
    return {
      sheetNames: sheets.map(({ name }) => name),
      sheetName: sheet.name,
      problems,
      isCommaLikely: false,
    };
  } catch (error) {
    return unread(error);
  } finally {
    archive.close();
  }
}

function unread(error: unknown): never {
  if (error instanceof UnreadFile) throw error;
  const isLarge = error instanceof ArchiveFailure && error.code === "TOO_LARGE";
  throw new UnreadFile(isLarge ? "FILE_TOO_LARGE" : "FILE_DAMAGED", error);
}

async function partOf(archive: Archive, name: string): Promise<Readable> {
  // some programs begin these names with a slash, or write them in other letters
  const known = archive.names.find((one) => one.toLowerCase() === name.toLowerCase());
  const stream = known === undefined ? null : await archive.stream(known);
  if (!stream) throw new UnreadFile("FILE_DAMAGED");
  return stream;
}

async function readSheets(archive: Archive): Promise<{ sheets: Sheet[]; from1904: boolean }> {
  const targets = new Map<string, string>();
  let main = "xl/workbook.xml";
  const relations = async (part: string, note: (attributes: string) => void) => {
    if (!archive.names.includes(part)) return;
    await scanXml(await partOf(archive, part), {
      ...IGNORE,
      open: (name, attributes) => name === "Relationship" && note(attributes),
    });
  };
  await relations("_rels/.rels", (attributes) => {
    if (attributeIn(attributes, "Type")?.endsWith("/officeDocument"))
      main = resolve("", attributeIn(attributes, "Target") ?? main);
  });
  // another kind of archive, such as a text document
  if (!/workbook/i.test(main) || !archive.names.includes(main)) throw new UnreadFile("FILE_KIND_UNSUPPORTED");

  const folder = main.slice(0, main.lastIndexOf("/") + 1);
  await relations(`${folder}_rels/${main.slice(folder.length)}.rels`, (attributes) =>
    targets.set(
      attributeIn(attributes, "Id") ?? "",
      resolve(folder, attributeIn(attributes, "Target") ?? ""),
    ),
  );
  const sheets: (Sheet & { isHidden: boolean })[] = [];
  let from1904 = false;
  await scanXml(await partOf(archive, main), {
    ...IGNORE,
    open(name, attributes) {
      if (name === "workbookPr") from1904 = ["1", "true"].includes(attributeIn(attributes, "date1904") ?? "");
      if (name !== "sheet") return;
      const part = targets.get(/(?:^|\s)(?:\w+:)id\s*=\s*["']([^"']*)["']/.exec(attributes)?.[1] ?? "");
      // charts have sheets of their own
      if (part && !/chartsheet/i.test(part))
        sheets.push({
          name: attributeIn(attributes, "name") ?? "",
          part,
          isHidden: /hidden/i.test(attributeIn(attributes, "state") ?? ""),
        });
    },
  });
  const shown = sheets.filter(({ isHidden }) => !isHidden);
  if (sheets.length === 0) throw new UnreadFile("FILE_EMPTY");
  return { sheets: shown.length > 0 ? shown : sheets, from1904 };
}

const IGNORE = { open: () => undefined, close: () => undefined, text: () => undefined };

const resolve = (folder: string, target: string) =>
  target.startsWith("/") ? target.slice(1) : new URL(target, `file:///${folder}`).pathname.slice(1);

async function readSharedTexts(archive: Archive): Promise<string[]> {
  const texts: string[] = [];
  const name = archive.names.find((one) => one.toLowerCase().endsWith("/sharedstrings.xml"));
  if (!name) return texts;
  let [text, letters, isText, isReadingAid] = ["", 0, false, false];
  await scanXml(await partOf(archive, name), {
    open(name) {
      if (name === "si") text = "";
      else if (name === "t") isText = !isReadingAid;
      else if (name === "rPh") isReadingAid = true;
    },
    text: (piece) => void (isText && (text += piece)),
    close(name) {
      if (name === "t") isText = false;
      else if (name === "rPh") isReadingAid = false;
      else if (name === "si") {
        letters += text.length;
        if (letters > MOST_SHARED_LETTERS) throw new UnreadFile("FILE_TOO_LARGE");
        texts.push(withLetters(text));
      }
    },
  });
  return texts;
}

/** What the numbers of each style mean. */
async function readMeanings(archive: Archive): Promise<NumberMeaning[]> {
  const meanings: NumberMeaning[] = [];
  const name = archive.names.find((one) => one.toLowerCase().endsWith("/styles.xml"));
  if (!name) return meanings;
  const codes = new Map<number, string>();
  let isOfCells = false;
  await scanXml(await partOf(archive, name), {
    ...IGNORE,
    open(name, attributes) {
      if (name === "numFmt")
        codes.set(Number(attributeIn(attributes, "numFmtId")), attributeIn(attributes, "formatCode") ?? "");
      else if (name === "cellXfs") isOfCells = true;
      else if (name === "xf" && isOfCells) {
        const id = Number(attributeIn(attributes, "numFmtId") ?? 0);
        meanings.push(meaningOfFormat(id, codes.get(id)));
      }
    },
    close: (name) => void (name === "cellXfs" && (isOfCells = false)),
  });
  return meanings;
}

interface CellWords {
  texts: readonly string[];
  meanings: readonly NumberMeaning[];
  from1904: boolean;
}

async function readCells(
  sheet: Readable,
  { texts, meanings, from1904 }: CellWords,
  take: TakeRow,
): Promise<FileFacts["problems"]> {
  let [isDone, isValue, hasFormula, hasContent] = [false, false, false, false];
  let [row, column, style] = [0, -1, -1];
  let [type, value] = ["", ""];
  let cells: FileCell[] = [];
  const days = new Map<number, string>();
  let [formulas, firstFormula, errors, firstError] = [0, 0, 0, 0];

  await scanXml(
    sheet,
    {
      open(name, attributes) {
        if (name === "c") {
          [type, value, hasFormula, hasContent, style] = ["", "", false, false, -1];
          column++;
          if (attributes) readAttributes(attributes);
        } else if (name === "v" || name === "t") isValue = true;
        else if (name === "f") hasFormula = true;
        else if (name === "row") {
          row = Number(attributes && attributeIn(attributes, "r")) || row + 1;
          [cells, column] = [[], -1];
        } else if (name === "rPh") isValue = false;
      },
      text(text) {
        if (!isValue) return;
        value += text;
        hasContent = true;
      },
      close(name) {
        if (name === "v" || name === "t") isValue = false;
        else if (name === "c") {
          if (column > LAST_COLUMN) throw new UnreadFile("FILE_DAMAGED");
          const cell = hasContent ? cellOf() : null;
          if (hasFormula && !hasContent && type !== "str" && ++formulas === 1) firstFormula = row;
          if (cell === null) return;
          while (cells.length < column) cells.push(null);
          cells[column] = cell;
        } else if (name === "row") {
          if (cells.length > 0 && !isDone) isDone = take(cells, row) === false;
        } else if (name === "sheetData") isDone = true;
      },
    },
    () => isDone,
  );
  return [
    ...(formulas > 0
      ? [{ code: "formulas_without_result", row: firstFormula, count: formulas } as const]
      : []),
    ...(errors > 0 ? [{ code: "errors_in_cells", row: firstError, count: errors } as const] : []),
  ];

  /** A column holds the same days again and again. */
  function textOf(number: number, meaning: Exclude<NumberMeaning, "number">): string {
    if (meaning !== "day" || !Number.isInteger(number)) return textOfNumber(number, meaning, from1904);
    const text = days.get(number) ?? textOfNumber(number, meaning, from1904);
    if (days.size < 50_000) days.set(number, text);
    return text;
  }

  function readAttributes(attributes: string) {
    const place = attributeIn(attributes, "r");
    if (place) column = columnOf(place);
    type = attributeIn(attributes, "t") ?? "";
    style = Number(attributeIn(attributes, "s") ?? -1);
  }

  function cellOf(): FileCell {
    switch (type) {
      case "s":
        return texts[Number(value)] || null;
      case "str":
      case "inlineStr":
        return withLetters(value) || null;
      case "b":
        return value === "1" || value === "true";
      case "e":
        if (++errors === 1) firstError = row;
        return null;
      case "d":
        return value.replace("T", " ");
      default: {
        const number = Number(value);
        if (!Number.isFinite(number)) return value || null;
        const meaning = meanings[style] ?? "number";
        return meaning === "number" ? number : textOf(number, meaning);
      }
    }
  }
}

/** "AB12" is 27. */
function columnOf(place: string): number {
  let column = 0;
  for (let at = 0; at < place.length; at++) {
    const letter = place.charCodeAt(at) & ~0x20;
    if (letter < 0x41 || letter > 0x5a) break;
    column = column * 26 + letter - 0x40;
  }
  return column - 1;
}

/** Letters that XML can't hold stand there by their codes. */
const withLetters = (text: string) =>
  text.includes("_x")
    ? text.replace(/_x([\dA-Fa-f]{4})_/g, (_, code: string) => String.fromCharCode(Number.parseInt(code, 16)))
    : text;
