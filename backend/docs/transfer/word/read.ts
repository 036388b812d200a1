import mammoth from "mammoth";
import { type Archive, openArchive } from "#machine/archive.ts";
import { FORMULA_SIGNS } from "../htmlToDocument.ts";
import { latexOfFormula } from "../../latexOfFormula.ts";
import { numbered, type Numbering, readNumbering, withNumbers } from "./numbering.ts";

/** A text document of Word as a page. What was deleted in it under its author's eyes stays deleted. */
export async function wordToHtml(path: string): Promise<string> {
  const archive = await openArchive(path);
  try {
    const file = asMammothReads(archive, await readNumbering(archive));
    const { value } = await mammoth.convertToHtml({ file } as never, {
      styleMap: STYLES,
      includeEmbeddedStyleMap: false,
      convertImage: mammoth.images.imgElement(async (image) => {
        // one that only lies somewhere else isn't fetched, and counts as missing
        const data = await image.readAsBase64String().catch(() => null);
        const src = data === null ? "missing" : `data:${image.contentType};base64,${data}`;
        const [, width = "", alt = ""] = SIZED.exec((image as { altText?: string }).altText ?? "") ?? [];
        return { src, alt, ...(width && { width }) };
      }),
    });
    // ways between notes and their numbers
    return withTodos(
      withColors(numbered(value)).replace(/ ?<a href="#(?:foot|end)note-ref-[^"]*">↑<\/a>/g, ""),
    );
  } finally {
    archive.close();
  }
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
function asMammothReads(archive: Archive, numbering: Numbering) {
  return {
    exists: (name: string) => archive.names.includes(name),
    async read(name: string, encoding?: string) {
      const bytes = Buffer.from((await archive.read(name)) ?? []);
      if (!encoding) return bytes;
      const text = bytes.toString(encoding as BufferEncoding);
      return encoding.startsWith("utf") && name.endsWith(".xml")
        ? prepare(name.endsWith("/document.xml") ? withNumbers(text, numbering) : text)
        : text;
    },
  };
}

const prepare = (xml: string) => withPictures(withSignedColors(withKnownWords(xml)));

/** The colours of words would be passed over, so that signs around the words tell them. */
const withSignedColors = (xml: string): string =>
  xml.replace(COLORED, (run: string, look: string) => {
    const colors = /<w:rStyle w:val="(?:Internet|Hyper)/.test(look) ? "" : colorsOf(look);
    return (
      colors &&
      run.replace(/(<w:t(?:\s[^>]*)?>)([^<]+)/g, `$1${COLOR.start}${colors}${COLOR.end}$2${COLOR.close}`)
    );
  });

const COLORED =
  /<w:r(?:\s[^>]*)?>\s*<w:rPr>((?:(?!<\/w:rPr>)[^])*<w:(?:color|highlight|shd)\s(?:(?!<\/w:rPr>)[^])*)<\/w:rPr>(?:(?!<\/w:r>)[^])*/g;
const COLOR = { start: "\uE004", end: "\uE005", close: "\uE006" };

function colorsOf(run: string): string {
  // what it looked like before somebody changed that
  const [look = ""] = run.split("<w:rPrChange");
  const [, text] = /<w:color\s[^>]*?w:val="([\dA-F]{6})"/i.exec(look) ?? [];
  const [, fill] = /<w:shd\s[^>]*?w:fill="([\dA-F]{6})"/i.exec(look) ?? [];
  const [, pen = ""] = /<w:highlight\s[^>]*?w:val="(\w+)"/.exec(look) ?? [];
  const background = PENS[pen.replace("dark", "").toLowerCase()] ?? (fill && `#${fill}`);
  return [text && `color:#${text}`, background && `background-color:${background}`].filter(Boolean).join(";");
}

/** Light and dark ones alike. */
const PENS: Record<string, string> = {
  yellow: "yellow",
  green: "green",
  cyan: "blue",
  blue: "blue",
  magenta: "pink",
  red: "red",
  gray: "gray",
  lightgray: "gray",
};

const withColors = (html: string) =>
  html.replace(/\uE004([\w#:;-]+)\uE005([^\uE006]*)\uE006/g, '<span style="$1">$2</span>');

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

/** A picture's width would be passed over, so that it goes before the words that describe the picture. */
const withPictures = (xml: string): string =>
  xml
    .replace(TOLD_TWICE, "$1")
    // what floats beside a text comes to stand below it
    .replace(/<w:drawing>(\s*<wp:anchor\b(?:(?!<\/w:drawing>)[^])*)<\/w:drawing>/g, "<w:pict>$1</w:pict>")
    .replace(DESCRIBED, (_, before: string, size: string, attributes: string) => {
      const [, alt = ""] = / descr="([^"]+)"/.exec(attributes) ?? / title="([^"]+)"/.exec(attributes) ?? [];
      const width = Math.round(Number(size) / UNITS_PER_PIXEL);
      const described = `${width < FULL_WIDTH ? width : ""}${SIZE_SIGN}${alt}`;
      return `${before}${attributes.replace(/ descr="[^"]*"/, "")} descr="${described}"`;
    });

const WITHIN = String.raw`(?:(?!</?mc:)[^])*`;
/** Some files have each picture a second time, for programs of twenty years ago. */
const TOLD_TWICE = new RegExp(
  [
    String.raw`<mc:AlternateContent>\s*<mc:Choice\b[^>]*>(${WITHIN}<pic:pic\b${WITHIN})</mc:Choice>\s*`,
    String.raw`<mc:Fallback>${WITHIN}</mc:Fallback>\s*</mc:AlternateContent>`,
  ].join(""),
  "g",
);
const DESCRIBED = /(<wp:extent\b[^>]*?\scx="(\d+)"(?:(?!<wp:docPr\b)[^])*<wp:docPr\b)([^>]*[^>/])/g;
const UNITS_PER_PIXEL = 9_525;
/** Of a page's text. What is as wide as that stays so, however wide a document is. */
const FULL_WIDTH = 560;
const SIZE_SIGN = "\uE003";
const SIZED = new RegExp(`^(?:(\\d*)${SIZE_SIGN})?([^]*)$`);
