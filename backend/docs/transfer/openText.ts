/*
 * Reads the archive of an OpenDocument text and rewrites its XML as HTML, with the remarks and
 * changes returned beside it. Styles are read first, from the shared ones and from those in front
 * of the body, because the elements only name them. The pictures of the archive become data URLs.
 * Remarks are then taken out, unseen parts dropped, and the tags replaced one by one, with a stack
 * that remembers how each open element ends.
 */
import { openArchive } from "#machine/archive.ts";
import { mediaTypeOf } from "#protocol/mediaTypes.ts";
import { readRemarks } from "./openRemarks.ts";
import type { WordThread } from "./word/comments.ts";

/** How such a file begins, whatever it is called. */
export const isOpenText = (begin: string) =>
  begin.includes("mimetypeapplication/vnd.oasis.opendocument.text");

/** What people don't read on the page: deleted words, and where a note stands. */
const UNSEEN =
  /<(text:tracked-changes|text:note-citation|text:sequence-decls|office:forms)\b(?:[^>]*\/>|[^]*?<\/\1>)/g;

/** Elements of the text with those of a page that mean the same. */
const ELEMENTS: Partial<Record<string, string>> = {
  "text:list-item": "li",
  "text:list-header": "li",
  "table:table": "table",
  "table:table-row": "tr",
  "table:table-cell": "td",
  "text:line-break": "br",
};

/** A text document of OpenDocument, as LibreOffice writes it, as a page. */
export async function openTextToHtml(path: string): Promise<{ html: string; comments: WordThread[] }> {
  const archive = await openArchive(path);
  try {
    // A missing entry reads as an empty text; without "content.xml" the search for the body below
    // then fails with an error.
    const read = async (name: string) => Buffer.from((await archive.read(name)) ?? []).toString();
    const content = await read("content.xml");
    const start = content.indexOf("<office:body");
    if (start < 0) throw new Error("There is no text in it.");
    // The order matters: where both declare a text style of the same name, the later one, from the
    // content, replaces the other.
    const looks = readLooks((await read("styles.xml")) + content.slice(0, start));
    const pictures = new Map<string, string>();
    for (const name of archive.names) {
      // Only entries under "Pictures/" with a known media type are taken; an image that refers to
      // something else is shown as missing.
      const type = name.startsWith("Pictures/") ? mediaTypeOf(name) : undefined;
      if (type)
        pictures.set(
          name,
          `data:${type};base64,${Buffer.from((await archive.read(name))!).toString("base64")}`,
        );
    }
    // The remarks must be read before the unseen parts go, as those include the tracked changes
    // with their authors and deleted words.
    const { content: text, threads: comments } = readRemarks(content.slice(start));
    return { html: toHtml(text.replace(UNSEEN, ""), looks, pictures), comments };
  } finally {
    archive.close();
  }
}

interface Looks {
  /** The elements that a style of words stands for, such as "strong". */
  words: Map<string, string[]>;
  /** The styles of lists that count. */
  counting: Set<string>;
}

function readLooks(xml: string): Looks {
  const looks: Looks = { words: new Map(), counting: new Set() };
  // A style that closes itself is skipped, or the match would run on to the end of the next style
  // and take its looks.
  for (const [, start = "", style = ""] of xml.matchAll(
    /<style:style\b([^>]*[^/])>([^]*?)<\/style:style>/g,
  )) {
    // Weights from 600 to 900 count as bold, so "700" gives "strong" and "500" gives nothing.
    const tags = [
      ...(/fo:font-weight="(?:bold|[6-9]00)"/.test(style) ? ["strong"] : []),
      ...(/fo:font-style="italic"/.test(style) ? ["em"] : []),
      ...(/style:text-underline-style="(?!none)/.test(style) ? ["u"] : []),
      ...(/style:text-line-through-style="(?!none)/.test(style) ? ["s"] : []),
    ];
    if (attribute(start, "style:family") === "text") looks.words.set(attribute(start, "style:name"), tags);
  }
  // The first level alone decides: a list whose first level has a number counts, whatever its
  // deeper levels say.
  for (const [, start = "", style = ""] of xml.matchAll(
    /<text:list-style\b([^>]*)>([^]*?)<\/text:list-style>/g,
  ))
    if (/^\s*<text:list-level-style-number/.test(style)) looks.counting.add(attribute(start, "style:name"));
  return looks;
}

/**
 * Gives an empty text for a missing attribute. The value stays escaped, so that an address with
 * "&amp;" can go into the HTML as it is.
 */
const attribute = (text: string, name: string) => new RegExp(`\\b${name}="([^"]*)"`).exec(text)?.[1] ?? "";

function toHtml(xml: string, { words, counting }: Looks, pictures: ReadonlyMap<string, string>): string {
  /** What ends each element that is open. */
  const ends: string[] = [];
  const lists: string[] = [];
  return xml.replace(
    /<(\/?)([\w:-]+)([^>]*?)(\/?)>/g,
    (_, end: string, name: string, rest: string, alone: string) => {
      // The name of the closing tag isn't compared with the opening one. This relies on
      // well-formed XML, and on each open element having put exactly one entry on the stack, even
      // an empty one.
      if (end) {
        if (name === "text:list") lists.pop();
        return ends.pop() ?? "";
      }
      // Has to come before the pushes below, so that a list without a style still finds the one
      // around it at the end of "lists".
      const [start, close] = tagsOf(name, rest);
      // An element that closes itself never reaches the stack. An empty cell becomes "<td></td>",
      // but a line break must not get a closing tag.
      if (alone) return name === "text:line-break" ? start : start + close;
      if (name === "text:list") lists.push(attribute(rest, "text:style-name") || (lists.at(-1) ?? ""));
      ends.push(close);
      return start;
    },
  );

  function tagsOf(name: string, rest: string): [start: string, end: string] {
    const element = (tag: string, attributes = ""): [string, string] => [
      `<${tag}${attributes}>`,
      `</${tag}>`,
    ];
    switch (name) {
      case "text:p":
        // a note stands within the paragraph that it is about
        if (ends.includes(NOTE_END)) return ["", ""];
        return attribute(rest, "text:style-name") === "Title"
          ? element("h1", ' class="title"')
          : element("p");
      case "text:h":
        // HTML ends at h6, so level 8 becomes "h6"; a missing or unreadable level becomes "h1".
        return element(`h${Math.min(6, Number(attribute(rest, "text:outline-level")) || 1)}`);
      case "text:list":
        return element(
          counting.has(attribute(rest, "text:style-name") || (lists.at(-1) ?? "")) ? "ol" : "ul",
        );
      case "text:span": {
        // With bold and italic the start is "<strong><em>" and the end "</em></strong>", reversed
        // so that they nest.
        const tags = words.get(attribute(rest, "text:style-name")) ?? [];
        return [
          tags.map((tag) => `<${tag}>`).join(""),
          tags
            .toReversed()
            .map((tag) => `</${tag}>`)
            .join(""),
        ];
      }
      case "text:a":
        return element("a", ` href="${attribute(rest, "xlink:href")}"`);
      case "text:s":
        // One element stands for several blanks: a count of 3 gives three that HTML won't
        // collapse, no count gives one, and more than 100 are cut.
        return ["\u00A0".repeat(Math.min(100, Number(attribute(rest, "text:c")) || 1)), ""];
      case "text:tab":
        return ["\t", ""];
      case "draw:image":
        // one that lies elsewhere isn't fetched, and counts as missing
        return [`<img src="${pictures.get(attribute(rest, "xlink:href")) ?? "missing"}">`, ""];
      case "text:note":
        return [" (", NOTE_END];
      // Tags of unknown elements are dropped, but the text within them stays.
      default: {
        const tag = ELEMENTS[name];
        const span = attribute(rest, "table:number-columns-spanned");
        return tag ? element(tag, span && ` colspan="${span}"`) : ["", ""];
      }
    }
  }
}

/**
 * Also tells that a note is open: no other entry on the stack is a bare bracket.
 */
const NOTE_END = ")";
