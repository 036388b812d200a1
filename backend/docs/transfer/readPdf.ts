import { readFile } from "node:fs/promises";
import { fileURLToPath } from "node:url";
import { getDocument, OPS } from "pdfjs-dist/legacy/build/pdf.mjs";
import type { DocumentNode } from "#protocol/docs/nodes.ts";
import { blocksOfLines, joined, type Line, usualOf } from "./pdfBlocks.ts";
import { withFields } from "./pdfFields.ts";
import { saysMoreThanPage } from "./pageNumbers.ts";
import { type PlacedPicture, PdfPictures, withPictures } from "./pdfPictures.ts";
import type { Operations } from "./pdfDrawing.ts";
import { type Grid, gridsOf, gridsOfWords, type PlacedWords, rulesOf } from "./pdfTables.ts";

/** The words of a PDF, in paragraphs as their lines lie on the pages, and in tables. */
export async function readPdf(
  path: string,
): Promise<{ document: DocumentNode; title: string; pages: number; hasLeftMargins: boolean }> {
  const task = getDocument({
    data: new Uint8Array(await readFile(path)),
    // which letters are meant by fonts that don't lie in the file, as in many Chinese ones
    cMapUrl: beside("cmaps"),
    cMapPacked: true,
    // for pictures
    wasmUrl: beside("wasm"),
    iccUrl: beside("iccs"),
    useSystemFonts: true,
    disableFontFace: true,
    verbosity: 0,
  });
  const pdf = await task.promise;
  const pages: Line[][] = [];
  const heights: number[] = [];
  const taken = new PdfPictures();
  const pictures: PlacedPicture[][] = [];
  for (let number = 1; number <= pdf.numPages; number++) {
    const page = await pdf.getPage(number);
    const { items } = await page.getTextContent();
    const words = items.filter((item) => "str" in item);
    const pieces = withFields(words, await page.getAnnotations());
    // a page whose drawing is damaged keeps its words all the same
    const drawing = await page.getOperatorList().catch(() => ({ fnArray: [], argsArray: [] }));
    pages.push(linesWithTables(pieces, standsInColumns(pieces) ? gridsOf(rulesOf(drawing, STEPS)) : []));
    const [left = 0, bottom = 0, right = 0, top = 0] = page.view;
    const [width, height] = [right - left, top - bottom];
    const hasWords = pieces.some(({ str }) => str.trim());
    const find = (name: string) => foundIn(name.startsWith("g_") ? page.commonObjs : page.objs, name);
    pictures.push(await taken.on({ width, height, hasWords, find }, drawing, STEPS));
    heights.push(height);
    page.cleanup();
  }
  const { info } = await pdf.getMetadata().catch(() => ({ info: {} }));
  const named = String((info as Record<string, unknown>).Title ?? "").trim();
  const { numPages } = pdf;
  await task.destroy();
  const texts = withoutMargins(pages, heights);
  const { content, title } = blocksOfLines(withPictures(texts, pictures));
  const margins = pages.flatMap((page, at) => page.filter((line) => !texts[at]!.includes(line)));
  return {
    document: { type: "doc", content },
    title: NAMED_BY_PROGRAM.test(named) ? title : named || title,
    pages: numPages,
    hasLeftMargins: margins.some(({ text }) => saysMoreThanPage(text)),
  };
}

/** Titles that nobody has chosen: the file's own name says more. */
const NAMED_BY_PROGRAM = /^(?:untitled|microsoft \w+ - .*|.*\.(?:docx?|odt|pptx?|xlsx?|indd|tex|dvi))$/i;

/** Files that the reader loads by itself when a document needs them. */
const beside = (folder: string) =>
  `${fileURLToPath(new URL(`../../${folder}`, import.meta.resolve("pdfjs-dist/legacy/build/pdf.mjs")))}/`;

const STEPS = OPS as Operations;

/** Pictures come when they are decoded, a damaged one as nothing. */
const foundIn = (store: { get: (name: string, take: (found: unknown) => void) => unknown }, name: string) =>
  new Promise((resolve) => void store.get(name, resolve));

export interface Piece {
  str: string;
  hasEOL: boolean;
  height: number;
  width: number;
  transform: number[];
  fontName: string;
  isFilled?: boolean;
}

// ---- Tables

/** Whether pieces of text stand in columns: lines beside or below one alone make no table. */
function standsInColumns(pieces: readonly Piece[]): boolean {
  const words = pieces.filter(({ str }) => str.trim());
  return words.some((piece, index) => {
    const before = words[index - 1];
    const isBeside = before && Math.abs(heightOf(before) - heightOf(piece)) < 2;
    return isBeside && leftOf(piece) > leftOf(before) + before.width + 4;
  });
}

const leftOf = ({ transform }: Piece) => transform[4] ?? 0;
const heightOf = ({ transform }: Piece) => transform[5] ?? 0;

/** Lines in their order; a table stands where its first words do. */
function linesWithTables(pieces: readonly Piece[], grids: readonly Grid[]): Line[] {
  const find = (grids: readonly Grid[]) =>
    grids.flatMap((grid) => {
      const line = tableOf(grid, pieces);
      return line ? [{ grid, line }] : [];
    });
  const ruled = find(grids);
  const left = pieces.filter((piece) => piece.str.trim() && !ruled.some(({ grid }) => isWithin(piece, grid)));
  const tables = [...ruled, ...find(gridsOfWords(left.map(placed)))];
  const lines: Line[] = [];
  let others: Piece[] = [];
  for (const piece of pieces) {
    const table = tables.find(({ grid }) => isWithin(piece, grid));
    if (!table) others.push(piece);
    else if (!lines.includes(table.line)) {
      lines.push(...linesOf(others), table.line);
      others = [];
    }
  }
  return [...lines, ...linesOf(others)];
}

const placed = (piece: Piece): PlacedWords => ({
  text: piece.str,
  x: leftOf(piece),
  y: heightOf(piece),
  width: piece.width,
  height: piece.height,
});

type Area = Pick<Grid, "left" | "right" | "top" | "bottom">;

/** Whether a piece of text lies within an area, by the middle of its letters. */
function isWithin(piece: Piece, { left, right, top, bottom }: Area): boolean {
  const [x, y] = [leftOf(piece) + piece.width / 2, heightOf(piece) + piece.height / 3];
  return x > left && x < right && y > bottom && y < top;
}

/** The table of a grid; nothing for lines around a single text, or behind a chart. */
function tableOf(grid: Grid, pieces: readonly Piece[]): Line | undefined {
  const own = pieces.filter((piece) => isWithin(piece, grid));
  const cells = grid.rows.flat();
  const cut = own.flatMap((piece) => {
    const beside = cells.filter((cell) => isWithin(piece, { ...cell, left: grid.left, right: grid.right }));
    return beside.reduce((parts, { right }) => parts.flatMap((part) => cutAt(part, right)), [piece]);
  });
  const rows = grid.rows.map((row) =>
    row.map((cell) => {
      const within = cut.filter((piece) => isWithin(piece, cell));
      const text = linesOf(within).reduce((before, line) => joined(before, line.text), "");
      return { ...cell, text, fonts: within.flatMap(({ str, fontName }) => (str.trim() ? fontName : [])) };
    }),
  );
  const filled = rows.map((row) => row.filter(({ text }) => text).length);
  if (filled.filter(Boolean).length < 2 || Math.max(...filled) < 2) return undefined;

  const [first = [], ...others] = rows;
  const usual = new Set(others.flat().flatMap(({ fonts }) => fonts));
  const isHead = first.every(({ fonts }) => !fonts.some((font) => usual.has(font)));
  const table: DocumentNode = {
    type: "table",
    content: rows.map((row, index) => ({
      type: "tableRow",
      content: row.map(({ text, colspan, rowspan }) => ({
        type: isHead && index === 0 ? "tableHeader" : "tableCell",
        attrs: { colspan, rowspan },
        content: [{ type: "paragraph", ...(text && { content: [{ type: "text", text }] }) }],
      })),
    })),
  };
  const text = rows.flatMap((row) => row.map((cell) => cell.text)).join(" ");
  return { text, start: grid.left, end: grid.right, y: grid.top, height: 0, table };
}

/** Words of two cells that stand close to each other may come as one piece. */
function cutAt(piece: Piece, place: number): Piece[] {
  const { str, width } = piece;
  const share = (place - leftOf(piece)) / width;
  const at = share * str.length;
  const [blank] = [...str.matchAll(/\s+/g)].toSorted(
    (one, other) => Math.abs(one.index - at) - Math.abs(other.index - at),
  );
  if (!blank?.index || Math.min(share, 1 - share) * width < piece.height / 2) return [piece];
  const left = place - leftOf(piece);
  const transform = [...piece.transform.slice(0, 4), place, heightOf(piece)];
  return [
    { ...piece, str: str.slice(0, blank.index), width: left },
    { ...piece, str: str.slice(blank.index).trimStart(), width: width - left, transform },
  ];
}

// ---- Lines

function linesOf(pieces: readonly Piece[]): Line[] {
  const lines: Line[] = [];
  let line: Line | undefined;
  let longest = 0;
  for (const { str, hasEOL, height, width, transform, isFilled } of pieces) {
    const [x = 0, y = 0] = transform.slice(4);
    if (line && str.trim() && Math.abs(line.y - y) > Math.max(line.height, height) / 2) line = undefined;
    if (!line && str.trim()) {
      lines.push((line = { text: "", start: x, y, height, end: x }));
      longest = 0;
    }
    if (line && str) {
      const isApart = x - line.end > height / 5 && str.trim() && !/(^|\s)$/.test(line.text);
      // the number of a footnote behind a sum would make another sum of it
      const isRaised = line.text && height < line.height * 0.85 && y > line.y + line.height / 5;
      line.text += (isApart ? " " : "") + (isRaised && /^\d+$/.test(str) ? raised(str) : str);
      if (str.length > longest) [line.height, longest] = [height, str.length];
      if (str.trim()) line.end = x + width;
      if (isFilled) line.isFilled = true;
    }
    if (hasEOL) line = undefined;
  }
  return lines.map((one) => ({ ...one, text: one.text.replace(/\s+/g, " ").trim() }));
}

const raised = (digits: string) => digits.replace(/\d/g, (digit) => "⁰¹²³⁴⁵⁶⁷⁸⁹"[Number(digit)]!);

/** What stands at the outer edge of nearly every page belongs to the paper and not to the text. */
function withoutMargins(pages: readonly Line[][], heights: readonly number[]): Line[][] {
  if (pages.length < 3) return [...pages];
  const usual = usualOf(pages.flat().map(({ height }) => height));
  const namesAt = (line: Line, at: number) => {
    const isAtEdge = Math.abs(line.y / heights[at]! - 0.5) > 0.5 - MARGIN;
    return isAtEdge ? namesOf(line, at, usual) : [];
  };
  const counts = new Map<string, number>();
  for (const [at, page] of pages.entries())
    for (const name of new Set(page.flatMap((line) => namesAt(line, at))))
      counts.set(name, (counts.get(name) ?? 0) + 1);
  const isMargin = (line: Line, at: number) =>
    namesAt(line, at).some((name) => counts.get(name)! > pages.length / 2);
  return pages.map((page, at) => page.filter((line) => !isMargin(line, at)));
}

/** The margin as a share of the page's height: an inch of usual paper. */
const MARGIN = 0.09;

/**
 * The names by which a line is known on other pages: as it is, and without the page's own number, which grows by one
 * from page to page. Amounts do otherwise, and "Session 3" in large letters is a heading.
 */
function namesOf({ text, y, height }: Line, page: number, usual: number): string[] {
  const place = Math.round(y);
  const numbers = saysMoreThanPage(text) && height > usual * 0.95 ? [] : [...text.matchAll(/\d+/g)];
  const others = numbers.map(
    ({ 0: number, index }) =>
      `${place} ${text.slice(0, index)}#${Number(number) - page}${text.slice(index + number.length)}`,
  );
  return [`${place} ${text}`, ...others];
}
