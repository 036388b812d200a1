/*
 * Turns one sheet of an xlsx archive into rows for a `take` callback, without holding the sheet in
 * memory. `readWorkbook` first learns the sheets, shared texts and number formats, then
 * `readSheet` streams the sheet's XML through `scanCells`, which the search for a list and the
 * formula pass use as well. Where a formula has no stored result, the first pass stops before that
 * row, `workOutSheet` computes results from a fresh stream, and a second pass goes on after the
 * last row taken. Failures leave as `UnreadFile` with a code.
 */
import type { Readable } from "node:stream";
import { type Archive, ArchiveFailure, openArchive } from "#machine/archive.ts";
import { type Evaluated, FAULT, type Value } from "#protocol/sheets/formula.ts";
import { columnName, placeOf } from "#protocol/sheets/places.ts";
import { type FormulaBudget, type Result, type SheetFormula, workOut } from "#protocol/sheets/workOut.ts";
import { fillJoined, joinedIn } from "./joinedCells.ts";
import {
  lookOfFormat,
  meaningOfFormat,
  noteLook,
  type NumberMeaning,
  textOfNumber,
} from "./numberFormats.ts";
import { type FileCell, type FileFacts, type NumberLook, type TakeRow, UnreadFile } from "./rows.ts";
import { attributeIn, scanXml } from "./scanXml.ts";

/** A sheet of honest people may unpack to that much; each row is forgotten as soon as it is read. */
const LIMITS = { entryBytes: 4 * 1024 ** 3, totalBytes: 8 * 1024 ** 3 };
/** How many letters of shared texts are read: these stay in memory, since any cell may name any of them. */
const MOST_SHARED_LETTERS = 300_000_000;

/**
 * Counted from 0, this is column XFD: 24 · 676 + 6 · 26 + 4 = 16,384, less one.
 */
const LAST_COLUMN = 16_383;

interface Sheet {
  name: string;
  part: string;
}

/** Reads one sheet of a workbook row by row: the one asked for, or the first with a list that isn't hidden. */
export async function readWorkbook(
  path: string,
  wanted: string | undefined,
  take: TakeRow,
): Promise<FileFacts> {
  // Stands outside the `try`, since there is no archive to close yet if opening fails.
  const archive = await openArchive(path, LIMITS).catch(unread);
  try {
    const { sheets, ...settings } = await readSheets(archive);
    // `sheets` lacks the hidden ones as long as another is shown, so the name of a hidden sheet
    // ends in SHEET_GONE, too.
    const sheet =
      wanted === undefined ? await firstList(archive, sheets) : sheets.find(({ name }) => name === wanted);
    if (!sheet) throw new UnreadFile("SHEET_GONE");
    // Both are needed before the first cell, because cells name their texts and styles by
    // position. They wait until the sheet is known, so that a wrong name fails without reading
    // them.
    const [texts, formats] = [await readSharedTexts(archive), await readFormats(archive)];
    const words = { texts, formats, ...settings };
    // Hands over a way to open the part, not a stream: a stream can be read once, and `readSheet`
    // goes over the sheet twice, or four times if formulas have to be worked out.
    const found = await readSheet(() => partOf(archive, sheet.part), words, take);
    const otherSheets: string[] = [];
    // Other sheets are named only if nobody asked for a certain one. A single filled cell is
    // enough to be named here, while `firstList` wants two rows of two cells.
    for (const other of wanted === undefined ? sheets : [])
      if (other !== sheet && (await holdsRows(await partOf(archive, other.part), 1, 1)))
        otherSheets.push(other.name);
    const sheetNames = sheets.map(({ name }) => name);
    return { sheetNames, sheetName: sheet.name, otherSheets, hasTypes: true, ...found };
  } catch (error) {
    return unread(error);
  } finally {
    archive.close();
  }
}

/**
 * Errors that already carry a code, such as SHEET_GONE, pass unchanged. Of the rest, an archive
 * over `LIMITS` counts as too large and all others as damage; the cause goes along. The return
 * type `never` lets callers use it in place of a value.
 */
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

interface Settings {
  from1904: boolean;
  /** Whether results of 0 stand for none: whoever opens the file shall work them out. */
  isUncalculated: boolean;
}

async function readSheets(archive: Archive): Promise<Settings & { sheets: Sheet[] }> {
  const targets = new Map<string, string>();
  let main = "xl/workbook.xml";
  // A part that isn't there is passed over quietly, so `main` keeps its usual name when an archive
  // has no `_rels/.rels`.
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

  // Relations of a part lie in `_rels` beside it: for "xl/workbook.xml" the folder is "xl/" and
  // the relations are in "xl/_rels/workbook.xml.rels". They have to be read before the workbook
  // itself, whose sheets are looked up in `targets`.
  const folder = main.slice(0, main.lastIndexOf("/") + 1);
  await relations(`${folder}_rels/${main.slice(folder.length)}.rels`, (attributes) =>
    targets.set(
      attributeIn(attributes, "Id") ?? "",
      resolve(folder, attributeIn(attributes, "Target") ?? ""),
    ),
  );
  const sheets: (Sheet & { isHidden: boolean })[] = [];
  let [from1904, isUncalculated] = [false, false];
  await scanXml(await partOf(archive, main), {
    ...IGNORE,
    open(name, attributes) {
      if (name === "workbookPr") from1904 = isOn(attributeIn(attributes, "date1904"));
      if (name === "calcPr") isUncalculated = isOn(attributeIn(attributes, "fullCalcOnLoad"));
      if (name !== "sheet") return;
      // The prefix of this attribute may be any word, as it depends on the namespace declaration,
      // but there must be one: "r:id" matches, "sheetId" doesn't.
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
  // If all sheets are hidden, they count as shown, so a workbook that has sheets never ends up
  // with an empty list.
  const shown = sheets.filter(({ isHidden }) => !isHidden);
  if (sheets.length === 0) throw new UnreadFile("FILE_EMPTY");
  return { sheets: shown.length > 0 ? shown : sheets, from1904, isUncalculated };
}

const isOn = (value: string | undefined) => value === "1" || value === "true";

const IGNORE = { open: () => undefined, close: () => undefined, text: () => undefined };

/**
 * A target with a leading slash counts from the archive's root, others from the folder:
 * "worksheets/s0.xml" in "xl/" gives "xl/worksheets/s0.xml". Going through a URL also resolves
 * "../".
 */
const resolve = (folder: string, target: string) =>
  target.startsWith("/") ? target.slice(1) : new URL(target, `file:///${folder}`).pathname.slice(1);

async function readSharedTexts(archive: Archive): Promise<string[]> {
  const texts: string[] = [];
  const name = archive.names.find((one) => one.toLowerCase().endsWith("/sharedstrings.xml"));
  if (!name) return texts;
  // A text may consist of several `t` pieces with looks of their own; they add up until its `si`
  // closes. Pieces within `rPh` tell how to pronounce the text and would double it, so they are
  // left out.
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
        // Counts over the whole part, and checks at the end of each text, before that text is
        // kept.
        letters += text.length;
        if (letters > MOST_SHARED_LETTERS) throw new UnreadFile("FILE_TOO_LARGE");
        // Empty texts are kept, too: cells name a text by its position, and leaving one out would
        // shift all that follow.
        texts.push(withLetters(text));
      }
    },
  });
  return texts;
}

/** What the numbers of a style mean, and how they show. */
interface NumberFormat {
  meaning: NumberMeaning;
  look: NumberLook;
}

/**
 * The answer's order matters: a cell's `s` is an index into it.
 */
async function readFormats(archive: Archive): Promise<NumberFormat[]> {
  const formats: NumberFormat[] = [];
  const name = archive.names.find((one) => one.toLowerCase().endsWith("/styles.xml"));
  if (!name) return formats;
  const codes = new Map<number, string>();
  // `xf` elements also stand in `cellStyleXfs`, which cells don't point to. Counting those would
  // shift every index.
  let isOfCells = false;
  await scanXml(await partOf(archive, name), {
    ...IGNORE,
    open(name, attributes) {
      if (name === "numFmt")
        codes.set(Number(attributeIn(attributes, "numFmtId")), attributeIn(attributes, "formatCode") ?? "");
      else if (name === "cellXfs") isOfCells = true;
      else if (name === "xf" && isOfCells) {
        // Built-in formats have an id but no code in the part, so `code` may be undefined here and
        // the id has to suffice.
        const id = Number(attributeIn(attributes, "numFmtId") ?? 0);
        const code = codes.get(id);
        formats.push({ meaning: meaningOfFormat(id, code), look: lookOfFormat(id, code) });
      }
    },
    close: (name) => void (name === "cellXfs" && (isOfCells = false)),
  });
  return formats;
}

interface CellWords extends Settings {
  texts: readonly string[];
  formats: readonly NumberFormat[];
}

type SheetFacts = Pick<FileFacts, "problems" | "looks">;

/** Formulas whose results nobody has stored are worked out, as far as the preview could do it, too. */
async function readSheet(
  open: () => Promise<Readable>,
  words: CellWords,
  take: TakeRow,
): Promise<SheetFacts> {
  // The last row that was handed on. If row 5 is the first to lack a result, the first pass hands
  // on the filled rows up to 4, and the second skips these and begins with 5, so no row is taken
  // twice.
  let last = 0;
  const takeWhole = fillJoined(await joinedIn(await open()), take);
  const facts = await readCells(await open(), words, (cells, row) => {
    last = row;
    return takeWhole(cells, row);
  });
  if (facts) return facts;
  // `scanCells` is run on the whole sheet again, since a formula may refer to rows that were
  // already handed on or that come later.
  const results = await workOutSheet(await open(), words);
  const rest: TakeRow = (cells, row) => (row > last ? takeWhole(cells, row) : undefined);
  // Never undefined here: `readCells` answers nothing only when it was given no `results`. It
  // reads from the top again, so its problems and looks cover the skipped rows as well.
  return (await readCells(await open(), words, rest, results))!;
}

/** One cell as the file has it; the next one overwrites it. */
interface StoredCell {
  row: number;
  column: number;
  style: number;
  type: string;
  value: string;
  hasContent: boolean;
  /** The cell's formula; empty where it is that of another cell; undefined for none. */
  formula: string | undefined;
}

/**
 * Streams the cells of a sheet in file order. `takeCell` gets the same object each time and must
 * copy what it wants to keep. Once `endRow` has answered true it isn't called again, and the scan
 * is told to stop.
 */
async function scanCells(
  sheet: Readable,
  takeCell: (cell: StoredCell) => void,
  /** Called at the end of a row; answers whether that is enough. */
  endRow: (row: number) => boolean,
) {
  let isDone = false;
  let part: "value" | "formula" | undefined;
  const cell: StoredCell = {
    row: 0,
    column: -1,
    style: -1,
    type: "",
    value: "",
    hasContent: false,
    formula: undefined,
  };
  await scanXml(
    sheet,
    {
      open(name, attributes) {
        if (name === "c") {
          cell.type = cell.value = "";
          cell.hasContent = false;
          cell.formula = undefined;
          cell.style = -1;
          // A cell may leave out its place and then follows the one before it; the row's start at
          // -1 makes the first one column 0. A place that is given overrides this right after.
          cell.column++;
          if (attributes) readAttributes(attributes);
        } else if (name === "v" || name === "t") part = "value";
        else if (name === "f") {
          part = "formula";
          cell.formula = "";
        } else if (name === "row") {
          // A row without a usable number follows the one before: after row 4 comes 5.
          cell.row = Number(attributes && attributeIn(attributes, "r")) || cell.row + 1;
          cell.column = -1;
        } else if (name === "rPh") part = undefined;
      },
      text(text) {
        if (part === "value") {
          cell.value += text;
          cell.hasContent = true;
        } else if (part) cell.formula += text;
      },
      close(name) {
        if (name === "v" || name === "t" || name === "f") part = undefined;
        else if (name === "c") {
          // Has to come before `takeCell`: `readCells` fills the gap up to a column with nulls, so
          // a made-up place far to the right would make a huge row.
          if (cell.column > LAST_COLUMN) throw new UnreadFile("FILE_DAMAGED");
          takeCell(cell);
        } else if (name === "row") isDone ||= endRow(cell.row);
        else if (name === "sheetData") isDone = true;
      },
    },
    () => isDone,
  );

  function readAttributes(attributes: string) {
    const place = attributeIn(attributes, "r");
    if (place) cell.column = columnOf(place);
    cell.type = attributeIn(attributes, "t") ?? "";
    cell.style = Number(attributeIn(attributes, "s") ?? -1);
  }
}

/** Programs write an empty text as a result, too. */
const lacksResult = ({ formula, hasContent, type, value }: StoredCell, { isUncalculated }: CellWords) =>
  formula !== undefined && (hasContent ? isUncalculated && value === "0" : type !== "str");

/** Ends before the first row with a formula that has no result, and answers nothing, unless `results` are known. */
async function readCells(
  sheet: Readable,
  words: CellWords,
  take: TakeRow,
  results?: ReadonlyMap<string, Result>,
): Promise<SheetFacts | undefined> {
  const { texts, formats, from1904 } = words;
  // Cells of the current row; begun anew at the end of each row, so `take` may keep the array it
  // was given.
  let cells: FileCell[] = [];
  let isMissing = false;
  const days = new Map<number, string>();
  const looks = new Map<number, Set<NumberLook>>();
  const last: NumberLook[] = [];
  let [formulas, firstFormula, errors, firstError] = [0, 0, 0, 0];

  await scanCells(
    sheet,
    (stored) => {
      let cell: FileCell = null;
      if (lacksResult(stored, words)) {
        // The key has to be written just as `workOutSheet` writes its references, such as "C2".
        const result = results?.get(`${columnName(stored.column)}${stored.row}`);
        // Without `results`, one such cell is enough to give up the pass. The row isn't handed on
        // then, and the counts made so far are dropped with it.
        isMissing ||= !results;
        if (result === undefined && ++formulas === 1) firstFormula = stored.row;
        cell = typeof result === "number" ? ofNumber(result, stored) : (result ?? null);
      } else if (stored.hasContent) cell = cellOf(stored);
      // Empty cells don't lengthen the row. One without any content keeps length 0 and isn't
      // handed on, while 0 and false count as content.
      if (cell === null || cell === "") return;
      // Fills gaps, so that an index is always the column: after A, a value in D first gets nulls
      // for B and C.
      while (cells.length < stored.column) cells.push(null);
      cells[stored.column] = cell;
    },
    (row) => {
      // Only a plain false from `take` ends the reading; undefined goes on, which the second pass
      // needs for the rows it skips.
      const isEnough = isMissing || (cells.length > 0 && take(cells, row) === false);
      cells = [];
      return isEnough;
    },
  );
  if (isMissing) return undefined;
  return {
    problems: [
      ...(formulas > 0
        ? [{ code: "formulas_without_result", row: firstFormula, count: formulas } as const]
        : []),
      ...(errors > 0 ? [{ code: "errors_in_cells", row: firstError, count: errors } as const] : []),
    ],
    looks,
  };

  function ofNumber(number: number, { style, column }: StoredCell): FileCell {
    // Cells without a style have -1, which finds no format, so their number stays as it is.
    const format = formats[style];
    // nearly all cells of a column look like the one above
    if (format && format.look !== last[column]) noteLook(looks, column, (last[column] = format.look));
    return !format || format.meaning === "number" ? number : textOf(number, format.meaning);
  }

  /** A column holds the same days again and again. */
  function textOf(number: number, meaning: Exclude<NumberMeaning, "number">): string {
    // Only whole days go through `days`. The number alone can be the key, because the meaning is
    // the same for all entries and `from1904` for the whole workbook.
    if (meaning !== "day" || !Number.isInteger(number)) return textOfNumber(number, meaning, from1904);
    const text = days.get(number) ?? textOfNumber(number, meaning, from1904);
    // Beyond this size the texts are still made, but no longer remembered, which bounds the
    // memory.
    if (days.size < 50_000) days.set(number, text);
    return text;
  }

  function cellOf(stored: StoredCell): FileCell {
    const { type, value, row } = stored;
    switch (type) {
      case "s":
        return texts[Number(value)] || null;
      case "str":
      case "inlineStr":
        return withLetters(value) || null;
      case "b":
        return isOn(value);
      case "e":
        // An error leaves an empty cell. The reader reports the row of the first and the number of
        // all, not each one.
        if (++errors === 1) firstError = row;
        return null;
      case "d":
        return value.replace("T", " ");
      default: {
        const number = Number(value);
        return Number.isFinite(number) ? ofNumber(number, stored) : value || null;
      }
    }
  }
}

/** Some workbooks begin with a cover or terms of sale: these are no list. Where none has one, the first sheet counts. */
async function firstList(archive: Archive, sheets: readonly Sheet[]): Promise<Sheet | undefined> {
  for (const sheet of sheets) if (await holdsRows(await partOf(archive, sheet.part), 2, 2)) return sheet;
  return sheets[0];
}

/** Whether a sheet has so many rows with so many filled cells. */
async function holdsRows(sheet: Readable, rows: number, cells: number): Promise<boolean> {
  // The rows needn't follow each other. A formula counts as filled even without a result, since
  // one may be worked out later.
  let [found, filled] = [0, 0];
  await scanCells(
    sheet,
    ({ hasContent, formula }) => void (filled += Number(hasContent || formula !== undefined)),
    () => {
      if (filled >= cells) found++;
      filled = 0;
      return found >= rows;
    },
  );
  return found >= rows;
}

/** However large a sheet is, so many cells are at hand for its formulas. */
const MOST_VALUES = 2_000_000;
const BUDGET: FormulaBudget = { evaluations: 200_000, reads: 10_000_000 };

async function workOutSheet(sheet: Readable, words: CellWords): Promise<ReadonlyMap<string, Result>> {
  // By row number and column, with three cases that `readStored` tells apart: no entry is a cell
  // that isn't there, null an empty one, and undefined one whose result can't be known.
  const rows: (Value | undefined)[][] = [];
  const formulas: SheetFormula[] = [];
  let [count, lastRow] = [0, 0];
  await scanCells(
    sheet,
    (cell) => {
      const values = (rows[cell.row] ??= []);
      if (!lacksResult(cell, words)) values[cell.column] = cell.hasContent ? valueOf(cell, words) : null;
      else if (cell.formula)
        formulas.push({ reference: `${columnName(cell.column)}${cell.row}`, formula: cell.formula });
      // that of another cell, which can't be known
      else values[cell.column] = undefined;
      count++;
    },
    (row) => {
      // Looks at the limit only at the end of a row, so `lastRow` and all before it are complete.
      lastRow = row;
      return count > MOST_VALUES;
    },
  );
  const readStored = (reference: string): Evaluated => {
    const { row, column } = placeOf(reference);
    const values = rows[row];
    // A cell that isn't there is empty, unless the reading stopped early and the row lies beyond
    // it: then nobody knows what it holds, and undefined says so.
    if (!values || !(column in values))
      return row > lastRow && count > MOST_VALUES ? undefined : { value: null };
    const value = values[column];
    return value === undefined ? undefined : { value };
  };
  // Passes a copy, so nothing that happens to the budget here carries over to the next workbook.
  return workOut(formulas, readStored, { ...BUDGET });
}

/** Days and times are numbers to formulas. */
function valueOf({ type, value }: StoredCell, { texts }: CellWords): Value {
  if (type === "s") return texts[Number(value)] ?? "";
  if (type === "str" || type === "inlineStr" || type === "d") return withLetters(value);
  if (type === "b") return isOn(value);
  return type === "e" ? FAULT : Number(value);
}

/** "AB12" is 27. */
function columnOf(place: string): number {
  // Reads the letters as digits of base 26 that run from 1 to 26, and stops at the first other
  // sign: A is 1, AB is 1 · 26 + 2 = 28, less one 27. Clearing bit 0x20 makes small letters count
  // as capitals.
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
