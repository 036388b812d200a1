// Runs in a thread of its own: long documents take seconds, and pictures much memory.
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { FileExportFormat, TextExportFormat } from "#protocol/api/document.ts";
import { escapeHtml } from "#protocol/docs/escape.ts";
import type { DocumentNode } from "#protocol/docs/nodes.ts";
import { documentToPlaintext } from "#protocol/docs/plaintext.ts";
import { documentToHtml } from "#protocol/docs/toHtml.ts";
import { documentToMarkdown } from "#protocol/docs/toMarkdown.ts";
import { languageIn } from "#protocol/language.ts";
import { STYLE, withFormulas, withoutOthers, withWholeWords } from "../textPage.ts";

/**
 * All that is needed to write one file. The folder serves both ways: the pictures are read from it
 * and the result is put into it.
 */
export interface FileToWrite {
  /** The folder where the document's pictures lie, by their ids. */
  folder: string;
  /** The file's format; for "pdf" the page is written that is then printed. */
  format: FileExportFormat | TextExportFormat;
  /**
   * May be empty. The file then begins with the document itself, without a heading.
   */
  title: string;
  document: DocumentNode;
  pictures: { id: string; content_type: string }[];
}

/** Writes the file into the folder and answers its path. */
export default async function write(file: FileToWrite): Promise<string> {
  // The name has no ending and is the same for every format, so a second file written into the
  // same folder replaces the first.
  const path = join(file.folder, "document");
  await writeFile(path, await contentOf(file));
  return path;
}

/**
 * Text for all formats but Word, whose file is bytes. A picture that can't be read makes the whole
 * call fail wherever pictures are loaded, which is everywhere but in plain text.
 */
async function contentOf(file: FileToWrite): Promise<string | Uint8Array> {
  const { format, title, document } = file;
  switch (format) {
    case "docx":
      return writeWord(file);
    case "pdf":
      return writePage(file, PRINTED);
    case "html":
      return writePage(file, "");
    case "markdown": {
      // The title becomes a first heading in a copy of the top node, so the document that was
      // handed in stays as it is.
      const named = title
        ? { ...document, content: [headingOf(title), ...(document.content ?? [])] }
        : document;
      return `${documentToMarkdown(named, { whole: true, assets: await asData(file) })}\n`;
    }
    case "txt":
      // Filtering leaves no empty lines at the top when there is no title, nor at the end when
      // there is no text.
      return `${[title, documentToPlaintext(document)].filter(Boolean).join("\n\n")}\n`;
  }
}

const headingOf = (title: string): DocumentNode => ({
  type: "heading",
  attrs: { level: 1 },
  content: [{ type: "text", text: title }],
});

/** Writes a page into one file that needs nothing beside it. */
async function writePage(file: FileToWrite, style: string): Promise<string> {
  const options = { whole: true, assets: await asData(file) };
  const shown = withoutOthers(file.document, () => undefined);
  const text = withWholeWords(await withFormulas(documentToHtml(shown, options)));
  // Escaped once here, as it goes into the head, the heading and the guess at the language. The
  // text is already HTML and is put in as it stands.
  const title = escapeHtml(file.title);
  return `<!doctype html>
<html lang="${languageIn(title + text) ?? "zh-CN"}">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${title}</title>
<style>${STYLE}${style}</style>
</head>
<body>
<main>
${title && `<h1 class="title">${title}</h1>`}
${text}
</main>
</body>
</html>
`;
}

/**
 * Follows the common styles in the page, so its rules win over equally specific ones there. A
 * table of six or more columns gets smaller words, the same limit as in Word files. Up to seven
 * columns, a long word may be broken to fit; from eight on this rule no longer applies. The first
 * page shows no number.
 */
const PRINTED = `
@page { size: A4; margin: 20mm 18mm; @bottom-center { content: counter(page) " / " counter(pages); font: 9pt sans-serif; } }
@page :first { @bottom-center { content: none; } }
:root { color-scheme: light; }
body { font-size: 11pt; line-height: 1.55; }
main { max-width: none; padding: 0; }
h1, h2, h3, h4, h5, h6 { break-after: avoid; }
img, tr, math { break-inside: avoid; }
p { orphans: 2; widows: 2; }
pre { white-space: pre-wrap; overflow-x: visible; }
table { display: table; width: 100%; }
th, td { min-width: 5.5em; }
table:has(tr > :nth-child(6)) :is(th, td) { min-width: 0; padding: 4px 6px; font-size: 0.8em; }
table:not(:has(tr > :nth-child(8))) :is(th, td) { overflow-wrap: break-word; }
thead { display: table-header-group; }
`;

/**
 * Gives each picture as a data address under its id, so the file needs none beside it. All are
 * read at once and held in memory, a third larger as base64 than on disk.
 */
async function asData({ folder, pictures }: FileToWrite): Promise<Record<string, { url: string }>> {
  const entries = pictures.map(async ({ id, content_type }) => {
    const data = await readFile(join(folder, id), "base64");
    return [id, { url: `data:${content_type};base64,${data}` }] as const;
  });
  return Object.fromEntries(await Promise.all(entries));
}

async function writeWord({ folder, document, title, pictures }: FileToWrite): Promise<Uint8Array> {
  // Loaded only here, so the other formats don't have to wait for the Word library.
  const { documentToWord } = await import("./word/write.ts");
  const { pictureForWord } = await import("./word/picture.ts");
  const known = new Map<string, NonNullable<Awaited<ReturnType<typeof pictureForWord>>>>();
  // One picture after the other, so that the work on several large ones doesn't add up in memory.
  for (const { id } of pictures) {
    const picture = await pictureForWord(await readFile(join(folder, id)));
    // One that gives no result is left out of the map, and the writer then puts its alternative
    // text there.
    if (picture) known.set(id, picture);
  }
  return documentToWord(document, title, known);
}
