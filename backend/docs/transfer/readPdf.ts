import { readFile } from "node:fs/promises";
import { getDocument } from "pdfjs-dist/legacy/build/pdf.mjs";
import type { DocumentNode } from "#protocol/docs/nodes.ts";
import { blocksOfLines, type Line } from "./pdfBlocks.ts";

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
  const named = String((info as Record<string, unknown>).Title ?? "").trim();
  const { numPages } = pdf;
  await task.destroy();
  const { content, title } = blocksOfLines(withoutMargins(pages));
  return { document: { type: "doc", content }, title: named || title, pages: numPages };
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
      lines.push((line = { text: "", start: x, y, height, end: x }));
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
