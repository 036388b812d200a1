import { readFile, writeFile } from "node:fs/promises";
import {
  ParseSpeeds,
  PDFArray,
  PDFDict,
  PDFDocument,
  PDFName,
  PDFNumber,
  type PDFPage,
  PDFStream,
} from "@cantoo/pdf-lib";
import { joinPrinted } from "./joinPrinted.ts";

export interface PrintedDeck {
  /** The deck's pages, in several files one after the other. */
  parts: string[];
  /** Where the whole shall lie. */
  path: string;
  title: string;
  /** The numbers of the pages in the deck, by which links name them. */
  numbers: number[];
  /** The width of the pages as they were drawn, in pixels. */
  width: number;
  height: number;
}

const POINTS_PER_PIXEL = 0.75;
/** The width of a page, as wide as a sheet of paper that lies. */
const WIDTH_MM = 297;
const POINTS_PER_MM = 72 / 25.4;

/**
 * Makes one file of a printed deck, and gives it its title and the size of its pages. A thread does it: large decks take
 * a while.
 */
export default async function finishPrintedDeck(deck: PrintedDeck): Promise<void> {
  const { parts, path, title, numbers, width, height } = deck;
  const [file, ...others] = (await Promise.all(parts.map(readPrinted))) as [PDFDocument, ...PDFDocument[]];
  for (const other of others) joinPrinted(file, other);
  leadLinks(file, numbers);
  if (title) {
    file.setTitle(title, { showInWindowTitleBar: true });
    file.setAuthor("Norvane Slides");
    file.setSubject("");
  }
  const [across, down] = [width * POINTS_PER_PIXEL, height * POINTS_PER_PIXEL];
  const scale = (WIDTH_MM * POINTS_PER_MM) / across;
  const moved = new Set<PDFDict>();
  for (const page of file.getPages()) {
    // it was printed on paper that is a little longer
    const below = page.getHeight() - down;
    page.translateContent(0, -below);
    page.scaleContent(scale, scale);
    movePatterns(page, { scale, below }, moved);
    page.scaleAnnotations(scale, scale);
    page.setSize(across * scale, down * scale);
  }
  await writeFile(path, await file.save({ objectsPerTick: Infinity }));
}

/** Gradients and pictures within shapes lie where they were on the paper, whatever happens to the shapes. */
function movePatterns(
  page: PDFPage,
  { scale, below }: { scale: number; below: number },
  moved: Set<PDFDict>,
): void {
  const patterns = page.node.Resources()?.lookupMaybe(PDFName.of("Pattern"), PDFDict);
  for (const name of patterns?.keys() ?? []) {
    const found = patterns!.lookup(name);
    const pattern = found instanceof PDFStream ? found.dict : found;
    // pages share them
    if (!(pattern instanceof PDFDict) || moved.has(pattern)) continue;
    moved.add(pattern);
    const matrix = pattern.lookupMaybe(PDFName.of("Matrix"), PDFArray)?.asArray();
    const place = matrix?.map((each) => (each instanceof PDFNumber ? each.asNumber() : 0)) ?? UNMOVED;
    const scaled = place.map((each, at) => (at === 5 ? each - below : each) * scale);
    pattern.set(PDFName.of("Matrix"), page.doc.context.obj(scaled));
  }
}

const UNMOVED = [1, 0, 0, 1, 0, 0];

/** Links lead to names, which each part had to place on its own pages. */
function leadLinks(file: PDFDocument, numbers: readonly number[]): void {
  const places = file.catalog.lookupMaybe(PDFName.of("Dests"), PDFDict);
  for (const name of places?.keys() ?? []) {
    const at = numbers.indexOf(Number(name.decodeText().slice("page-".length)));
    if (at < 0) places!.delete(name);
    else places!.set(name, file.context.obj([file.getPage(at).ref, "Fit"]));
  }
}

// nobody else waits in this thread: the library needn't pause
const readPrinted = async (path: string): Promise<PDFDocument> =>
  PDFDocument.load(await readFile(path), { updateMetadata: false, parseSpeed: ParseSpeeds.Fastest });
