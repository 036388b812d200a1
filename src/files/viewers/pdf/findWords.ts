import type { PDFDocumentProxy } from "pdfjs-dist";

/** One place where the words stand. */
export interface PdfHit {
  page: number;
  /** Which of the hits on the same page it is, from 0. */
  place: number;
}

const texts = new WeakMap<PDFDocumentProxy, Map<number, Promise<string>>>();

/** Tells of more with each page that has some, so that a thick book shows its first hits at once. */
export async function findWords(
  pdf: PDFDocumentProxy,
  words: string,
  onFound: (hits: readonly PdfHit[]) => void,
  signal: AbortSignal,
): Promise<void> {
  const sought = lettersOf(words);
  const known = texts.get(pdf) ?? new Map<number, Promise<string>>();
  texts.set(pdf, known);
  let hits: readonly PdfHit[] = [];
  for (let page = 1; sought && page <= pdf.numPages; page++) {
    const text = known.get(page) ?? readPage(pdf, page);
    known.set(page, text);
    const count = (await text).split(sought).length - 1;
    if (signal.aborted) return;
    if (count === 0) continue;
    hits = [...hits, ...Array.from({ length: count }, (_, place) => ({ page, place }))];
    onFound(hits);
  }
}

async function readPage(pdf: PDFDocumentProxy, number: number): Promise<string> {
  const page = await pdf.getPage(number);
  const { items } = await page.getTextContent();
  return lettersOf(items.map((item) => ("str" in item ? item.str : "")).join(""));
}

/** Lines end between two words, and some files part letters: blanks don't count. */
const lettersOf = (text: string) => text.replaceAll(/\s+/g, "").toLowerCase();

/** Marks the words on all pages that are there, and answers where the current hit is. */
export function markWords(pages: Element, words: string, current: PdfHit | undefined): Range | undefined {
  const sought = lettersOf(words);
  const all: Range[] = [];
  let here: Range | undefined;
  for (const page of pages.querySelectorAll<HTMLElement>("[data-page-number]")) {
    const layer = page.querySelector(".textLayer");
    const ranges = layer && sought ? rangesIn(layer, sought) : [];
    all.push(...ranges);
    if (Number(page.dataset.pageNumber) === current?.page) here = ranges[current.place];
  }
  CSS.highlights.set(ALL, new Highlight(...all));
  CSS.highlights.set(HERE, new Highlight(...(here ? [here] : [])));
  return here;
}

export function clearMarks(): void {
  CSS.highlights.delete(ALL);
  CSS.highlights.delete(HERE);
}

/** The name of the marks for found words; their colours are in textLayer.css. */
const ALL = "pdf-words";
const HERE = "pdf-words-here";

function rangesIn(layer: Element, sought: string): Range[] {
  const walker = document.createTreeWalker(layer, NodeFilter.SHOW_TEXT);
  const letters: { node: Node; offset: number }[] = [];
  let text = "";
  for (let node = walker.nextNode(); node; node = walker.nextNode()) {
    const written = node.textContent ?? "";
    for (let offset = 0; offset < written.length; offset++) {
      const letter = lettersOf(written[offset]!);
      text += letter;
      // a few letters get longer
      for (let part = 0; part < letter.length; part++) letters.push({ node, offset });
    }
  }
  const ranges: Range[] = [];
  for (let at = text.indexOf(sought); at >= 0; at = text.indexOf(sought, at + sought.length)) {
    const [first, last] = [letters[at]!, letters[at + sought.length - 1]!];
    const range = document.createRange();
    range.setStart(first.node, first.offset);
    range.setEnd(last.node, last.offset + 1);
    ranges.push(range);
  }
  return ranges;
}
