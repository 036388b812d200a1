import { readFile } from "node:fs/promises";
import { getDocument } from "pdfjs-dist/legacy/build/pdf.mjs";
import type { DocumentNode } from "#protocol/docs/nodes.ts";

interface Line {
  text: string;
  /** From the bottom of the page. */
  y: number;
  /** Of most of its letters. */
  height: number;
  /** Where it ends, from the left. */
  end: number;
}

/** The words of a PDF, in paragraphs as their lines lie on the pages. */
export async function readPdf(
  path: string,
): Promise<{ document: DocumentNode; title: string; pages: number }> {
  const task = getDocument({
    data: new Uint8Array(await readFile(path)),
    useSystemFonts: true,
    disableFontFace: true,
    verbosity: 0,
  });
  const pdf = await task.promise;
  const pages: Line[][] = [];
  for (let number = 1; number <= pdf.numPages; number++) {
    const page = await pdf.getPage(number);
    const { items } = await page.getTextContent();
    pages.push(linesOf(items.filter((item) => "str" in item)));
    page.cleanup();
  }
  const { info } = await pdf.getMetadata().catch(() => ({ info: {} }));
  const title = String((info as Record<string, unknown>).Title ?? "").trim();
  const { numPages } = pdf;
  await task.destroy();
  return { document: { type: "doc", content: paragraphsOf(withoutMargins(pages)) }, title, pages: numPages };
}

interface Piece {
  str: string;
  hasEOL: boolean;
  height: number;
  width: number;
  transform: number[];
}

function linesOf(pieces: readonly Piece[]): Line[] {
  const lines: Line[] = [];
  let line: Line | undefined;
  let longest = 0;
  for (const { str, hasEOL, height, width, transform } of pieces) {
    const [x = 0, y = 0] = transform.slice(4);
    if (line && str.trim() && Math.abs(line.y - y) > Math.max(line.height, height) / 2) line = undefined;
    if (!line && str.trim()) {
      lines.push((line = { text: "", y, height, end: x }));
      longest = 0;
    }
    if (line && str) {
      const isApart = x - line.end > height / 5 && str.trim() && !/(^|\s)$/.test(line.text);
      line.text += (isApart ? " " : "") + str;
      if (str.length > longest) [line.height, longest] = [height, str.length];
      if (str.trim()) line.end = x + width;
    }
    if (hasEOL) line = undefined;
  }
  return lines.map((one) => ({ ...one, text: one.text.replace(/\s+/g, " ").trim() }));
}

/** What stands at the edge of nearly every page, but for its number, belongs to the paper and not to the text. */
function withoutMargins(pages: readonly Line[][]): Line[][] {
  const counts = new Map<string, number>();
  const nameOf = ({ text, y }: Line) => `${Math.round(y)} ${text.replace(/\d+/g, "#")}`;
  const edgesOf = (page: readonly Line[]) => new Set([...page.slice(0, 2), ...page.slice(-2)].map(nameOf));
  for (const page of pages) for (const name of edgesOf(page)) counts.set(name, (counts.get(name) ?? 0) + 1);
  const isMargin = (line: Line) => pages.length > 2 && counts.get(nameOf(line))! > pages.length / 2;
  return pages.map((page) => page.filter((line) => !isMargin(line)));
}

/**
 * A line further from the one above than most are begins a paragraph, and so does one of another size, or behind one
 * that ends early.
 */
function paragraphsOf(pages: readonly Line[][]): DocumentNode[] {
  const lines = pages.flat();
  const usual = usualOf(lines.map(({ height }) => height));
  const blocks: DocumentNode[] = [];
  let text = "";
  let last: Line | undefined;
  const end = () => {
    if (text && last) addBlock(blocks, blockOf(text, last.height / usual));
    text = "";
  };
  for (const page of pages) {
    const distance = usualOf(page.slice(1).map(({ y }, index) => page[index]!.y - y));
    const edge = Math.max(...page.map((line) => line.end));
    for (const line of page) {
      const gap = last && page.includes(last) ? last.y - line.y : 0;
      const isNewSize = last && Math.abs(last.height - line.height) > usual / 10;
      // over the end of a page a sentence goes on
      const goesOn = gap > 0 ? gap <= distance * 1.25 : gap === 0 && !/[.!?:。！？：]$/.test(text);
      const hasEnded = gap > 0 && last!.end < edge * EARLY;
      if (!goesOn || isNewSize || hasEnded || ITEM.test(line.text)) end();
      text = joined(text, line.text);
      last = line;
    }
  }
  end();
  return blocks;
}

/** Lines beside a picture end early, too, but later than this. */
const EARLY = 0.6;
const BULLET = /^[•◦▪‣–]\s/;
const ITEM = /^([•◦▪‣–]|\d{1,2}[.)]|[a-z]\))\s/;

/** Points that follow each other are one list. */
function addBlock(blocks: DocumentNode[], block: DocumentNode): void {
  const last = blocks.at(-1);
  if (block.type === "bulletList" && last?.type === "bulletList") last.content!.push(...block.content!);
  else blocks.push(block);
}

function blockOf(text: string, size: number): DocumentNode {
  const content = [{ type: "text", text: text.replace(BULLET, "") }];
  if (BULLET.test(text))
    return { type: "bulletList", content: [{ type: "listItem", content: [{ type: "paragraph", content }] }] };
  const level = size > 1.6 ? 1 : size > 1.3 ? 2 : size > 1.12 ? 3 : 0;
  const isHeading = level > 0 && text.length < 200 && /\p{L}{3}|\p{Lo}{2}/u.test(text);
  return isHeading ? { type: "heading", attrs: { level }, content } : { type: "paragraph", content };
}

function joined(text: string, line: string): string {
  if (!text) return line;
  if (/\p{Ll}-$/u.test(text) && /^\p{Ll}/u.test(line)) return text.slice(0, -1) + line;
  // Chinese and Japanese have no blanks between words
  const isDense = /[\u3000-\u9fff\uff00-\uffef]$/.test(text) && /^[\u3000-\u9fff\uff00-\uffef]/.test(line);
  return text + (isDense ? "" : " ") + line;
}

/** What most of them are, roughly. */
function usualOf(numbers: readonly number[]): number {
  const counts = new Map<number, number>();
  for (const number of numbers.filter((one) => one > 0)) {
    const rounded = Math.round(number * 2) / 2;
    counts.set(rounded, (counts.get(rounded) ?? 0) + 1);
  }
  return [...counts].toSorted(([, one], [, other]) => other - one)[0]?.[0] ?? 1;
}
