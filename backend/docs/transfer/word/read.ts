import mammoth from "mammoth";
import { type Archive, openArchive } from "#machine/archive.ts";
import { FORMULA_SIGNS } from "../htmlToDocument.ts";
import { latexOfFormula } from "../../latexOfFormula.ts";
import { saysMoreThanPage } from "../pageNumbers.ts";
import { withColors, withSignedColors } from "./colors.ts";
import { readComments, withChangesAsComments, withCommentSigns, type WordThread } from "./comments.ts";
import { drawnAsPictures, type DrawnWords, readDrawnWords, withDrawnWords } from "./drawn.ts";
import { numbered, type Numbering, readNumbering, withNumbers } from "./numbering.ts";
import { readDescription, withPictures } from "./pictureSizes.ts";

interface WordPage {
  html: string;
  comments: WordThread[];
  /** Whether words stand above or below the text of each page, which a document has no place for. */
  hasLeftMargins: boolean;
}

/**
 * A text document of Word as a page, in which signs tell where its comments stand. What was deleted in it under its
 * author's eyes stays deleted.
 */
export async function wordToHtml(path: string): Promise<WordPage> {
  const archive = await openArchive(path);
  try {
    const text = withoutHidden(Buffer.from((await archive.read("word/document.xml")) ?? []).toString());
    const { xml: body, threads } = withChangesAsComments(text);
    const comments = [...(await readComments(archive)), ...threads];
    const file = asMammothReads(archive, {
      body,
      numbering: await readNumbering(archive),
      drawn: await readDrawnWords(archive),
      comments,
    });
    const { value } = await mammoth.convertToHtml({ file } as never, {
      styleMap: STYLES,
      includeEmbeddedStyleMap: false,
      convertImage: mammoth.images.imgElement(async (image) => {
        // one that only lies somewhere else isn't fetched, and counts as missing
        const data = await image.readAsBase64String().catch(() => null);
        const src = data === null ? "missing" : `data:${image.contentType};base64,${data}`;
        const { width, alt } = readDescription((image as { altText?: string }).altText);
        return { src, alt, ...(width && { width }) };
      }),
    });
    // ways between notes and their numbers
    const html = withTodos(
      withColors(drawnAsPictures(numbered(value))).replace(
        / ?<a href="#(?:foot|end)note-ref-[^"]*">↑<\/a>/g,
        "",
      ),
    );
    return { html, comments, hasLeftMargins: await hasMargins(archive) };
  } finally {
    archive.close();
  }
}

async function hasMargins(archive: Archive): Promise<boolean> {
  for (const name of archive.names) {
    if (!/^word\/(header|footer)\d*\.xml$/.test(name)) continue;
    const xml = Buffer.from((await archive.read(name)) ?? []).toString();
    const words = [...xml.matchAll(/<w:t(?=[ >])[^>]*>([^<]*)<\/w:t>|<\/w:p>/g)].map(
      ([, text = " "]) => text,
    );
    if (saysMoreThanPage(words.join(""))) return true;
  }
  return false;
}

/** Lines that begin with a box are a list of to-dos; those with several boxes are questions with their answers. */
const withTodos = (html: string) =>
  html.replace(
    /(?:<p><input type="checkbox"[^>]*>(?:(?!<\/p>|<input)[^])*<\/p>)+/g,
    (lines) => `<ul>${lines.replaceAll("<p>", "<li>").replaceAll("</p>", "</li>")}</ul>`,
  );

const STYLES = [
  "p[style-name='Title'] => h1.title:fresh",
  "p[style-name='Quote'] => blockquote > p:fresh",
  "p[style-name='Intense Quote'] => blockquote > p:fresh",
  "p[style-name='Quotations'] => blockquote > p:fresh",
  "p[style-name='Block Text'] => blockquote > p:fresh",
  "p[style-name='Source Code'] => pre:separator('\n')",
  "p[style-name='HTML Preformatted'] => pre:separator('\n')",
  "p[style-name='Preformatted Text'] => pre:separator('\n')",
  "r[style-name='Verbatim Char'] => code",
  "r[style-name='Source Text'] => code",
  "u => u",
];

/** The files of the archive, without unpacking more than it announces. */
function asMammothReads(
  archive: Archive,
  {
    body,
    numbering,
    drawn,
    comments,
  }: { body: string; numbering: Numbering; drawn: DrawnWords; comments: readonly WordThread[] },
) {
  return {
    exists: (name: string) => archive.names.includes(name),
    async read(name: string, encoding?: string) {
      const bytes = Buffer.from((await archive.read(name)) ?? []);
      if (!encoding) return bytes;
      const text = withoutHidden(bytes.toString(encoding as BufferEncoding));
      if (!encoding.startsWith("utf") || !name.endsWith(".xml")) return text;
      return prepare(
        name === "word/document.xml"
          ? withCommentSigns(withNumbers(withDrawnWords(body, drawn), numbering), comments)
          : text,
      );
    },
  };
}

const prepare = (xml: string) => withPictures(withSignedColors(withKnownWords(xml)));

/** Prices and remarks that their author has hidden stay so: in a document everybody would see them. */
const withoutHidden = (xml: string) =>
  xml.replace(RUN_WITH_LOOK, (run, look: string) =>
    /<w:vanish(?:\/>| w:val="(?:1|true|on)")/.test(look)
      ? run.replace(/<w:t(?=[ >])[^>]*>[^<]*<\/w:t>|<w:(?:tab|br|sym)(?=[ /])[^>]*\/>/g, "")
      : run,
  );

const RUN_WITH_LOOK =
  /<w:r(?: [^>]*)?>\s*<w:rPr>((?:(?!<\/w:rPr>)[^])*)<\/w:rPr>(?:(?!<\/?w:r[ >])[^])*<\/w:r>/g;

/** Formulas and words with a reading aid above them would be passed over. */
function withKnownWords(xml: string): string {
  if (!/<m:oMath|<w:ruby/.test(xml)) return xml;
  return xml
    .replace(/<w:rt\b[^>]*>[\s\S]*?<\/w:rt>|<\/?w:ruby(?:Base)?>|<w:rubyPr>[\s\S]*?<\/w:rubyPr>/g, "")
    .replace(/<m:oMathPara\b[^>]*>([\s\S]*?)<\/m:oMathPara>/g, (_, formulas: string) =>
      formulas.replace(FORMULA, (formula) => asWords(formula, FORMULA_SIGNS.display)),
    )
    .replace(FORMULA, (formula) => asWords(formula, ""));
}

const FORMULA = /<m:oMath(?=[\s>])[^>]*>[\s\S]*?<\/m:oMath>/g;

function asWords(formula: string, sign: string): string {
  const latex = latexOfFormula(formula).replace(/&/g, "&amp;").replace(/</g, "&lt;");
  const { start, end } = FORMULA_SIGNS;
  return latex && `<w:r><w:t xml:space="preserve">${start}${sign}${latex}${end}</w:t></w:r>`;
}
