import { markdownToDocument } from "#protocol/docs/fromMarkdown.ts";
import { countMarkdownSignals } from "#protocol/docs/paste.ts";
import { documentToHtml } from "#protocol/docs/toHtml.ts";
import { NEW_CHART_FONT_SIZE, type SlideElementType } from "#protocol/slides/model.ts";
import { createElementId } from "#protocol/slides/ids.ts";
import { wordsOfHtml } from "#protocol/slides/words.ts";
import { isRecord } from "#protocol/values.ts";
import { cellsOf, chartInOwnWords } from "./ownData.ts";
import {
  lineInOwnWords,
  shapeInOwnWords,
  withOwnKind,
  withUsualSize,
  withWordsInMiddle,
} from "./ownLooks.ts";

type Fields = Readonly<Record<string, unknown>>;

/** The fields of a text by the names that models often give them, as in web pages. */
const FIELDS_OF_TEXT: Readonly<Record<string, string>> = {
  text: "content",
  html: "content",
  fontSize: "defaultFontSize",
  fontFamily: "defaultFontName",
  fontName: "defaultFontName",
  fontWeight: "defaultFontWeight",
  color: "defaultColor",
  textColor: "defaultColor",
  align: "defaultTextAlign",
  textAlign: "defaultTextAlign",
};

/**
 * Puts what a model says of an element into a deck's own words: it may have learned other names. Words under such a
 * name would be lost without a sound, and those on several lines would run together.
 */
export function inOwnWords(loose: Fields): Fields {
  const fields = withOwnKind(placeFields(loose));
  switch (fields["type"]) {
    case "text":
      return withUsualSize(withLines(nameFields(fields), "content"));
    case "shape":
      return withWordsInMiddle(withLines(shapeInOwnWords(fields), "text"));
    case "line":
      return lineInOwnWords(fields);
    case "chart":
      return { fontSize: NEW_CHART_FONT_SIZE, ...chartInOwnWords(fields) };
    case "table":
      return { ...fields, data: cellsOf(fields).map((row) => row.map(markedCell)) };
    default:
      return fields;
  }
}

/** The same for some fields of an element that is there. */
export function changesInOwnWords(type: SlideElementType, loose: Fields): Fields {
  const fields = placeFields(loose);
  if (type === "text") return withLines(nameFields(fields), "content");
  if (type === "shape") return withLines(shapeInOwnWords(fields), "text");
  if (type === "chart" && fields["data"]) return chartInOwnWords(fields);
  return type === "table" && (fields["data"] ?? fields["rows"])
    ? { ...fields, data: cellsOf(fields).map((row) => row.map(markedCell)) }
    : fields;
}

/** Web pages say "left" and "top" of what stands in a place of its own, and give the numbers a unit. */
function placeFields({ left, top, ...fields }: Fields): Fields {
  const [x, y] = [left, top].map((place) => (typeof place === "string" ? parseFloat(place) : place));
  return { ...(x !== undefined && { x }), ...(y !== undefined && { y }), ...fields };
}

function nameFields(fields: Fields): Fields {
  const named: Record<string, unknown> = {};
  for (const [name, value] of Object.entries(fields)) {
    const camel = name.replace(/_([a-z])/g, (_, letter: string) => letter.toUpperCase());
    const own = Object.hasOwn(FIELDS_OF_TEXT, camel) ? FIELDS_OF_TEXT[camel]! : name;
    if (own === name || !(own in fields)) named[own] = value;
  }
  if (named["bold"] === true || Number(named["defaultFontWeight"]) >= 600)
    named["defaultFontWeight"] = "bold";
  return named;
}

function withLines(fields: Fields, name: "text" | "content"): Fields {
  const said = fields[name];
  if (typeof said === "string") return { ...fields, [name]: linesToHtml(said) };
  return isRecord(said) ? { ...fields, [name]: withLines(said, "content") } : fields;
}

/** Cells show their words as they are, unless these also say how they look. */
function markedCell(cell: unknown): unknown {
  if (typeof cell !== "string" || !/\*\*[^*\s][^*\n]*\*\*/.test(cell)) return cell;
  const richText = linesToHtml(cell);
  return { text: wordsOfHtml(richText), richText };
}

const HAS_LINES = /<(?:p|ul|ol|li|h[1-6]|div|br|table|blockquote|pre)\b/i;

/** Plain text as paragraphs and lists; HTML with lines of its own stays as it is. */
function linesToHtml(text: string): string {
  if (HAS_LINES.test(text)) return text;
  // as people write them where there are no lists
  const listed = text.replace(/^([ \t]*)[•‣▪·][ \t]+/gm, "$1- ");
  if (!/<\w/.test(text) && countMarkdownSignals(listed) > 0) {
    // else Markdown joins lines
    const broken = listed.replace(/(\S)\r?\n(?=\S)/g, "$1  \n");
    return documentToHtml(markdownToDocument(broken));
  }
  const lines = text.split(/\r?\n/);
  return lines.length < 2 ? text : lines.map((line) => `<p>${line || "<br>"}</p>`).join("");
}

/** Agents say what moves and how; the rest is what people get when they choose an effect. */
export function withAnimationIds(page: Fields): Fields {
  const { animations } = page;
  if (!Array.isArray(animations)) return page;
  const filled = animations.map((each) =>
    isRecord(each)
      ? {
          id: createElementId(),
          type: "in",
          trigger: "click",
          ...each,
          elId: each["elId"] ?? each["element"],
        }
      : each,
  );
  return { ...page, animations: filled };
}
