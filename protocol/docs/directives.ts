/*
 * Translates three kinds of blocks between document nodes and two-line directives. For writing, a
 * table by node type picks the attributes, which are then quoted and escaped; an empty list means
 * that there is nothing to write. For reading, the opening line is split into a name and its
 * attributes, and a table by directive name builds the node with defaults for what is absent.
 * Escaping and the attribute parser have to mirror each other, or a title with quotes wouldn't
 * come back as it was.
 */
import { isHtmlBlockSource } from "./addresses.ts";
import {
  DEFAULT_HTML_HEIGHT,
  DEFAULT_HTML_TITLE,
  DEFAULT_TABLE_HEIGHT,
  DEFAULT_TABLE_TITLE,
  type DocumentNode,
} from "./nodes.ts";

/**
 * Blocks that Markdown has no signs for stand in two lines:
 *
 *     :::kivdata{tableId="t1" title="Prices"}
 *     :::
 */

const CLOSING = ":::";

type Attributes = [name: string, value: string | number][];

/** Writes a block as a directive; nothing for one that names nothing to show. */
export function writeDirective({ type, attrs = {} }: DocumentNode): string {
  const attributes = ATTRIBUTES[type]?.(attrs) ?? [];
  if (attributes.length === 0) return "";
  const written = attributes.map(([name, value]) => `${name}="${escapeValue(String(value))}"`);
  return `:::${DIRECTIVE_OF[type]}{${written.join(" ")}}\n${CLOSING}`;
}

const DIRECTIVE_OF: Record<string, string> = {
  kivdataBlock: "kivdata",
  kivwhiteboard: "kivwhiteboard",
  htmlBlock: "htmlblock",
};

const ATTRIBUTES: Record<string, (attributes: Record<string, unknown>) => Attributes> = {
  kivdataBlock({ tableId, viewId, maxHeight, title }) {
    if (!tableId) return [];
    // The usual height isn't written, as the reader puts it in again where the attribute is
    // absent.
    const hasHeight = typeof maxHeight === "number" && maxHeight !== DEFAULT_TABLE_HEIGHT;
    return [
      ["tableId", String(tableId)],
      ...(viewId ? ([["viewId", String(viewId)]] as Attributes) : []),
      ...(hasHeight ? ([["maxHeight", maxHeight]] as Attributes) : []),
      ["title", onOneLine(title || DEFAULT_TABLE_TITLE)],
    ];
  },
  kivwhiteboard: ({ canvasId }) => (canvasId ? [["canvasId", String(canvasId)]] : []),
  // Either a file or an address is enough; the other one is then written as "".
  htmlBlock({ fileId, src, title, height }) {
    if (!fileId && !src) return [];
    return [
      ["fileId", String(fileId ?? "")],
      ["src", String(src ?? "")],
      ["title", onOneLine(title || DEFAULT_HTML_TITLE)],
      ["height", normalizeHtmlBlockHeight(height)],
    ];
  },
};

/**
 * Cuts fractions off and takes the default for what isn't a number of at least 1: 480.9 gives 480,
 * while 0.5 and NaN give the default.
 */
export function normalizeHtmlBlockHeight(height: unknown): number {
  return typeof height === "number" && Number.isFinite(height) && height >= 1
    ? Math.trunc(height)
    : DEFAULT_HTML_HEIGHT;
}

const onOneLine = (title: unknown) => String(title).replace(/\r\n?|\n/g, " ");
/**
 * Line breaks have to go, since the opening must stay on one line to be recognised again. The
 * title a "b" is written as a \"b\".
 */
const escapeValue = (value: string) => value.replace(/["\\]/g, "\\$&").replace(/[\r\n]+/g, " ");

/** Whether the line may begin such a block; `readDirective` says whether it does. */
export const opensDirective = (line: string) => OPENING.test(line.trim());
export const closesDirective = (line: string) => line.trim() === CLOSING;

/**
 * The greedy middle runs up to the last brace, so that a title may contain "}" itself.
 */
const OPENING = /^:::(kivdata|kivwhiteboard|htmlblock)\{(.*)\}$/;

/** The block that both lines stand for, or nothing for what only looks like one. */
export function readDirective(text: string): DocumentNode | null {
  const [, opening] = /^(.*\S)\s*:::$/s.exec(text.trim()) ?? [];
  const [, name = "", attributeText = ""] = OPENING.exec(opening ?? "") ?? [];
  const read = BLOCKS[name];
  if (!read) return null;
  try {
    const attributes = parseDirectiveAttributes(attributeText);
    // Of a repeated attribute the first value counts; an absent one reads as "".
    return read((key) => attributes.get(key)?.[0] ?? "");
  } catch {
    // Malformed attributes don't stop the reading of a document: the text just isn't a directive.
    return null;
  }
}

const BLOCKS: Record<string, (value: (name: string) => string) => DocumentNode | null> = {
  kivdata(value) {
    const tableId = value("tableId");
    // Number("") is 0 and Number("abc") is NaN, so both end up as the default height.
    const maxHeight = Number(value("maxHeight")) || DEFAULT_TABLE_HEIGHT;
    const title = value("title") || DEFAULT_TABLE_TITLE;
    return tableId
      ? { type: "kivdataBlock", attrs: { tableId, viewId: value("viewId") || null, title, maxHeight } }
      : null;
  },
  kivwhiteboard(value) {
    const canvasId = value("canvasId");
    return canvasId ? { type: "kivwhiteboard", attrs: { canvasId, title: value("title") } } : null;
  },
  htmlblock(value) {
    const fileId = value("fileId");
    // A refused address becomes "", and without a fileId the whole block is then dropped.
    const src = isHtmlBlockSource(value("src")) ? value("src") : "";
    const title = value("title") || DEFAULT_HTML_TITLE;
    const height = normalizeHtmlBlockHeight(Number(value("height")));
    return fileId || src ? { type: "htmlBlock", attrs: { fileId, src, title, height } } : null;
  },
};

/** Reads `name="value" name="value"`; a name that stands there twice keeps all its values. */
export function parseDirectiveAttributes(text: string): Map<string, string[]> {
  const attributes = new Map<string, string[]>();
  let place = skipBlanks(text, 0);
  while (place < text.length) {
    const [name = ""] = match(/[\w-]+/y, text, place);
    place += name.length;
    if (!name || text[place] !== "=") throw new Error(":::kivdata 属性名后必须紧跟 =");
    if (text[place + 1] !== '"') throw new Error(`:::kivdata 的 ${name} 必须使用双引号值`);
    const [quoted = "", inner = ""] = match(/"((?:[^"\\]|\\.)*)"/sy, text, place + 1);
    if (!quoted) {
      // An odd number of backslashes at the end means that the last one has nothing to escape;
      // with an even number only the closing quote is absent.
      const isCut = /(^|[^\\])(\\\\)*\\$/.test(text.slice(place + 2));
      throw new Error(`:::kivdata 的 ${name} ${isCut ? "转义不完整" : "双引号未闭合"}`);
    }
    place += 1 + quoted.length;
    if (place < text.length && !/\s/.test(text[place]!))
      throw new Error(`:::kivdata 的 ${name} 后必须是空白或属性结尾`);
    attributes.set(name, [...(attributes.get(name) ?? []), inner.replace(/\\(.)/gs, "$1")]);
    place = skipBlanks(text, place);
  }
  return attributes;
}

const skipBlanks = (text: string, place: number) => place + match(/\s*/y, text, place)[0]!.length;

function match(pattern: RegExp, text: string, place: number): readonly string[] {
  // The patterns are sticky, so they match exactly at this place or not at all.
  pattern.lastIndex = place;
  return pattern.exec(text) ?? [];
}
