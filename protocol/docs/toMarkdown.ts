/*
 * Writes a document tree as Markdown in two layers. Blocks go through `writeBlock` and
 * `joinBlocks`, which recurse through quotes, lists and unknown containers and separate blocks by
 * a blank line. Words go through `writeInline`: it joins similar neighbours into runs, writes and
 * escapes each run, and only then puts signs around groups of them. Tables with joined cells leave
 * this path and become HTML. `options.whole` chooses between the form for other programs and the
 * one for storage, and is handed down through both layers.
 */
import { imageSource, isImageSource, isLinkTarget } from "./addresses.ts";
import { writeDirective } from "./directives.ts";
import { escapeHtml, escapeHtmlAndMarkdown, escapeLineStarts, escapeText } from "./escape.ts";
import { trimBlanks } from "./markdownLines.ts";
import type { DocumentMark, DocumentNode } from "./nodes.ts";

export interface WriterOptions {
  /**
   * Whether to write for readers outside: lists that every program understands, stored pictures by their addresses, all
   * that a table holds. Without it the text has the form in which documents are stored.
   */
  whole?: boolean;
  /** Addresses of stored pictures by file id. */
  assets?: Readonly<Record<string, { url: string }>>;
}

/** `markdownToDocument` reads all of it back but for underlines and colours. */
export function documentToMarkdown(document: DocumentNode, options: WriterOptions = {}): string {
  return joinBlocks(document.content, 0, options);
}

/** `depth` counts the lists around it. */
function writeBlock(node: DocumentNode, depth: number, options: WriterOptions): string {
  const { type, attrs = {}, content } = node;
  switch (type) {
    case "paragraph":
      // Signs at the start of a line, which would make a list or heading of it, can only be seen
      // once the whole paragraph is written.
      return escapeLineStarts(writeInline(content, options));
    case "heading": {
      const level = Math.min(6, Math.max(1, Math.trunc(Number(attrs.level ?? 1)) || 1));
      // A heading ends with its line, so hard breaks in it become blanks.
      const text = onOneLine(writeInline(content, options)).trimEnd();
      // at the end they would belong to the heading's signs
      return `${"#".repeat(level)} ${text.replace(/(^|\s)(#+)$/, "$1\\$2")}`;
    }
    case "blockquote":
      // Blank lines get their ">" too, or the quote would end there: the paragraphs "a" and "b"
      // give "> a", ">" and "> b".
      return joinBlocks(content, depth, options).replace(/^/gm, "> ").replace(/^> $/gm, ">");
    case "codeBlock": {
      const code = textOf(node);
      // The fence must be longer than any run of backticks in the code, and at least three long:
      // code with a run of four gets a fence of five.
      const longest = Math.max(2, ...(code.match(/`{3,}/g) ?? []).map((run) => run.length));
      const fence = "`".repeat(longest + 1);
      return `${fence}${typeof attrs.language === "string" ? attrs.language : ""}\n${code}\n${fence}`;
    }
    case "bulletList":
    case "orderedList":
    case "taskList":
      return writeList(node, depth, options);
    case "table":
      return writeTable(node, options);
    case "horizontalRule":
      return "---";
    case "youtube":
      // Markdown has no videos, so only a link is left; size and all else are dropped.
      return isLinkTarget(attrs.src) ? `[YouTube](${destination(attrs.src)})` : "";
    case "kivdataBlock":
    case "kivwhiteboard":
    case "htmlBlock":
      return writeDirective(node);
    case "mathematicsBlock":
      return writeFormula(attrs.latex, true);
    case "mathematics":
    case "math":
      // Some documents hold inline formulas directly among blocks, where `display` still decides
      // the form.
      return writeFormula(attrs.latex, attrs.display === true);
    case "text":
    case "image":
    case "hardBreak":
    case "emoji":
      return writeInline([node], options);
    default:
      return joinBlocks(content, depth, options);
  }
}

function joinBlocks(blocks: DocumentNode[] = [], depth: number, options: WriterOptions): string {
  // Blocks that give no text, such as empty paragraphs, are taken out first, so they leave no
  // extra blank lines behind.
  return blocks
    .map((block) => writeBlock(block, depth, options))
    .filter((text) => text !== "")
    .join("\n\n");
}

// ---- Lists

function writeList(
  { type, attrs, content = [] }: DocumentNode,
  depth: number,
  options: WriterOptions,
): string {
  // Numbers are counted up from here, so 3 gives "3." and "4."; what can't be read as a number
  // gives 0.
  const start = Math.trunc(Number(attrs?.start ?? 1)) || 0;
  const writeItem = options.whole ? writeItemForAll : writeItemToStore;
  return content
    .filter((item) => item.type === (type === "taskList" ? "taskItem" : "listItem"))
    .map((item, place) => {
      const check = item.attrs?.checked === true ? "x" : " ";
      // A bullet list isn't in the table and falls back to "-".
      const marker = { orderedList: `${start + place}.`, taskList: `- [${check}]` }[type] ?? "-";
      return writeItem(item, marker, depth, options);
    })
    .join("\n");
}

/** Nested lists bring their own indentation and get that of their item on top: 4 blanks, then 10. */
function writeItemToStore(item: DocumentNode, marker: string, depth: number, options: WriterOptions): string {
  // At depth 2 an item writes 4 blanks itself, its parent adds 4 and the topmost item 2, which
  // makes the 10.
  const indent = "  ".repeat(depth);
  const isWords = ({ type }: DocumentNode) => type === "paragraph" || type === "youtube";
  // The first block stays even when it is empty. Otherwise a nested list after an empty paragraph
  // would move up beside the marker.
  const [first = "", ...others] = (item.content ?? [])
    .map((block, place) => ({ block, place, text: writeBlock(block, depth + 1, options) }))
    .filter(({ place, text }) => place === 0 || text !== "")
    // without a blank line two paragraphs would be one
    .map(({ block, text }, place, all) =>
      place > 0 && isWords(block) && isWords(all[place - 1]!.block) ? `\n${text}` : text,
    )
    .join("\n")
    .split("\n");
  // An item without any words keeps the blank behind its marker and so must leave before the
  // trimming below.
  if (!first && others.length === 0) return `${indent}${marker} `;
  return [`${indent}${marker} ${first}`, ...others.map((line) => `${indent}  ${line}`)]
    .map((line) => trimBlanks(line, { start: false }))
    .join("\n");
}

function writeItemForAll(item: DocumentNode, marker: string, depth: number, options: WriterOptions): string {
  // What belongs to an item must stand under its first letter: 2 blanks for "-", 4 for "10.". For
  // a task only the "- " counts, as the box is part of the text.
  const width = " ".repeat(marker.startsWith("- [") ? 2 : marker.length + 1);
  const text = (item.content ?? [])
    .map((block, place) => {
      const isList = block.type.endsWith("List");
      const written = writeBlock(block, depth + 1, options);
      // A nested list follows on the next line, which keeps the list tight; other blocks need a
      // blank line before them.
      return place === 0 || written === "" ? written : `${isList ? "\n" : "\n\n"}${written}`;
    })
    .join("");
  // Each level indents everything inside it once more, so nested lists need no `depth` here. Empty
  // lines get no blanks.
  return `${marker} ${text.replace(/\n(?=[^\n])/g, `\n${width}`)}`;
}

// ---- Tables

function writeTable(table: DocumentNode, options: WriterOptions): string {
  const rows = (table.content ?? []).filter((row) => row.type === "tableRow").map((row) => row.content ?? []);
  if (rows.length === 0) return "";
  // Pipe tables can't join cells, so a single joined one turns the whole table into HTML.
  if (rows.flat().some(hasSpan)) return writeHtmlTable(rows, options);

  // All rows are filled up to the longest one: beside a row of three cells, a row of two gets an
  // empty third.
  const width = Math.max(1, ...rows.map((row) => row.length));
  const line = (cells: string[]) => `| ${cells.join(" | ")} |`;
  const texts = rows.map((row) =>
    Array.from({ length: width }, (_, column) => (row[column] ? writeCell(row[column], options) : "")),
  );
  // Markdown has one side for a whole column, and the cell in the first row decides it.
  const separator = Array.from({ length: width }, (_, column) =>
    options.whole ? (ALIGNMENTS[String(rows[0]![column]?.attrs?.align)] ?? "---") : "---",
  );
  // The first row always becomes the head, whatever its cells are, since a pipe table can't do
  // without one.
  return [line(texts[0]!), line(separator), ...texts.slice(1).map(line)].join("\n");
}

const ALIGNMENTS: Record<string, string> = { left: ":---", center: ":---:", right: "---:" };

const hasSpan = ({ attrs = {} }: DocumentNode) => Number(attrs.colspan) > 1 || Number(attrs.rowspan) > 1;

function writeCell(cell: DocumentNode, options: WriterOptions): string {
  // Order matters here. A "|" is escaped after the cell is written, so that those in code and
  // addresses are caught too, and hard breaks are replaced before the plain line breaks, which
  // would otherwise swallow them.
  return lineBlocksOf(cell)
    .map((block) => writeInline(block.content, options))
    .join(options.whole ? "<br>" : " ")
    .replace(/\|/g, "\\|")
    .replace(/ {2}\n/g, options.whole ? "<br>" : " ")
    .replace(/\n/g, " ")
    .trim();
}

/** The blocks with words in them; lists and quotes in a cell give theirs one after another. */
function lineBlocksOf({ content = [] }: DocumentNode): DocumentNode[] {
  return content.flatMap((block) => {
    // A child with content of its own means that this block holds blocks and not words, so the
    // search goes one level deeper.
    const holdsBlocks = block.content?.some((child) => child.content && child.type !== "text");
    if (holdsBlocks) return lineBlocksOf(block);
    // A block without content, such as a formula, is put into a paragraph, so that callers can
    // treat its node as inline.
    return [block.content ? block : { type: "paragraph", content: [block] }];
  });
}

function writeHtmlTable(rows: DocumentNode[][], options: WriterOptions): string {
  const cells = (row: DocumentNode[]) =>
    row.map((cell) => {
      const tag = cell.type === "tableHeader" ? "th" : "td";
      const spans = ["colspan", "rowspan"].map((name) => {
        // Missing spans and 1 are left out, and fractions are cut.
        const span = Number(cell.attrs?.[name]);
        return span > 1 ? ` ${name}="${Math.trunc(span)}"` : "";
      });
      const words = lineBlocksOf(cell).map((block) =>
        (block.content ?? []).map((node) => writeInlineHtml(node, options)).join(""),
      );
      const inner = options.whole ? withoutSeams(words.join("<br>")) : words.join(" ");
      return `<${tag}${spans.join("")}>${inner}</${tag}>`;
    });
  // Joined by single line breaks, since a blank line would end the HTML for a Markdown reader.
  return ["<table>", ...rows.flatMap((row) => ["<tr>", ...cells(row), "</tr>"]), "</table>"].join("\n");
}

/** Words that differ only in what isn't written here are one: whoever looks for them finds them so. */
function withoutSeams(html: string): string {
  // Joining the outer tags can bring inner ones together, so this repeats until nothing changes:
  // two neighbours that are both bold and italic need two rounds.
  const joined = html.replace(/<\/(code|strong|em|del)><\1>/g, "");
  return joined === html ? html : withoutSeams(joined);
}

function writeInlineHtml(node: DocumentNode, options: WriterOptions): string {
  if (node.type === "hardBreak") return "<br>";
  // stored texts leave out what HTML has no elements for
  if (options.whole && (node.type === "mathematics" || node.type === "emoji"))
    return writeLeaf(node, options).replace(/</g, "\\lt ");
  if (node.type === "image") {
    const source = sourceOf(node, options);
    if (!isImageSource(source)) return "";
    return `<img src="${escapeHtml(source)}" alt="${escapeHtml(String(node.attrs?.alt ?? ""))}">`;
  }
  if (node.type !== "text") return "";
  // The text is escaped before the first tag is put around it, so the tags themselves stay intact.
  // The node's first mark becomes the innermost, and marks without a tag leave the words as they
  // are.
  return (node.marks ?? []).reduce(
    (text, { type, attrs }) => {
      if (type === "link") {
        return isLinkTarget(attrs?.href) ? `<a href="${escapeHtml(attrs.href)}">${text}</a>` : text;
      }
      const tag = HTML_TAGS[type];
      return tag ? `<${tag}>${text}</${tag}>` : text;
    },
    escapeHtmlAndMarkdown((node.text ?? "").replace(/\s/g, " ")),
  );
}

const HTML_TAGS: Record<string, string> = {
  code: "code",
  strong: "strong",
  bold: "strong",
  em: "em",
  italic: "em",
  strike: "del",
};

// ---- Words

/** What Markdown can tell of the marks. */
interface Run {
  /**
   * For text this is a copy, which may grow as neighbours join it; other nodes are the document's
   * own and must not be changed.
   */
  node: DocumentNode;
  code: boolean;
  strong: boolean;
  em: boolean;
  strike: boolean;
  /**
   * Empty without a link, so that neighbours can be compared by address.
   */
  link: string;
}

function writeInline(nodes: DocumentNode[] = [], options: WriterOptions): string {
  const runs = runsOf(nodes);
  // Asked once for the whole line, as one such formula or address affects how a "$" in any other
  // run is escaped.
  const isAmongOthers = runs.some(couldPairWithPrice);
  const written = runs.map((run, place) =>
    writeRun(run, runs[place - 1], runs[place + 1], isAmongOthers, options),
  );
  // Signs come last, because one pair may enclose several runs.
  return wrapTogether(runs, written, OUTERMOST_FIRST, options);
}

/** Neighbours that differ only in what Markdown can't tell become one. */
function runsOf(nodes: DocumentNode[]): Run[] {
  const runs: Run[] = [];
  for (const node of nodes) {
    if (node.type === "text" && !node.text) continue;
    const has = (...names: string[]) => node.marks?.some(({ type }) => names.includes(type)) ?? false;
    const run: Run = {
      node: node.type === "text" ? { type: "text", text: node.text!.replace(/[\r\n]+/g, " ") } : node,
      code: node.type === "text" && has("code"),
      strong: has("strong", "bold"),
      em: has("em", "italic"),
      strike: has("strike"),
      link: linkOf(node.marks),
    };
    const last = runs.at(-1);
    // Underlines and colours aren't compared, so a word that is half underlined becomes one run
    // again.
    const isMarkedAlike =
      last && (["code", ...OUTERMOST_FIRST] as const).every((mark) => last[mark] === run[mark]);
    if (isMarkedAlike && last.node.type === "text" && node.type === "text") last.node.text! += run.node.text!;
    else runs.push(run);
  }
  return runs;
}

function linkOf(marks: DocumentMark[] = []): string {
  const href = marks.find(({ type }) => type === "link")?.attrs?.href;
  return isLinkTarget(href) ? href : "";
}

/** A price begins with a "$"; the next one after something else than a blank would make a formula of it. */
function couldPairWithPrice({ node, link, strong, em, strike }: Run, place: number, runs: Run[]): boolean {
  if (link.includes("$")) return true;
  if (node.type !== "mathematics" && node.type !== "math") return false;
  const previous = runs[place - 1];
  // In "cost $x$" the formula stands apart; in "($x$" it doesn't, and a link before it counts as
  // touching.
  const isApart = !previous || (!previous.link && /\s$/.test(previous.node.text ?? ""));
  return strong || em || strike || link !== "" || !isApart;
}

/**
 * The order sets the nesting: a link with one bold word stays a single link with the signs inside.
 */
const OUTERMOST_FIRST = ["link", "strike", "em", "strong"] as const;
const SIGNS = { strike: "~~", em: "*", strong: "**" };

/** What stands beside a piece of a line; nothing at the line's ends. */
interface Beside {
  before: string;
  after: string;
}

/** Neighbours with the same mark share its signs: no program reads those of "**a****b**". */
function wrapTogether(
  runs: Run[],
  written: string[],
  marks: readonly (typeof OUTERMOST_FIRST)[number][],
  options: WriterOptions,
  beside: Beside = { before: "", after: "" },
): string {
  // Splits the runs into stretches with the same value for the first mark, and each stretch goes
  // through the remaining marks by itself. Without marks left, the written runs are simply joined.
  const [mark, ...inner] = marks;
  if (!mark) return written.join("");
  let text = "";
  let from = 0;
  while (from < runs.length) {
    const value = runs[from]![mark];
    let to = from + 1;
    while (to < runs.length && runs[to]![mark] === value) to += 1;
    const next = runs[to];
    const isNextMarked = next && marks.some((each) => next[each]);
    const own: Beside = {
      before: text || beside.before,
      after: isNextMarked ? "[" : (written[to] ?? beside.after),
    };
    // Inside a mark, the neighbours at both ends are its own signs, for which brackets stand in.
    const around = value ? { before: "[", after: "]" } : own;
    const within = wrapTogether(runs.slice(from, to), written.slice(from, to), inner, options, around);
    if (!value) text += within;
    else if (mark === "link") text += within && `[${within}](${destination(String(value))})`;
    else {
      // signs beside a blank mark nothing
      const [lead, words, trail] = withoutBlanks(within);
      const outside = { before: lead || own.before, after: trail || own.after };
      // The stored form always uses signs; only for other programs are they replaced by HTML tags
      // where they would not be read.
      const isRead = !options.whole || areSignsRead(SIGNS[mark], words, outside);
      const marked = isRead
        ? SIGNS[mark] + words + SIGNS[mark]
        : `<${HTML_TAGS[mark]}>${words}</${HTML_TAGS[mark]}>`;
      text += words ? lead + marked + trail : within;
    }
    from = to;
  }
  return text;
}

/** Most programs read none between a letter and another sign, as in "**注意：**水位", or beside those of other words. */
function areSignsRead(sign: string, words: string, { before, after }: Beside): boolean {
  // those of "***a***" count together
  const inner = sign === "~~" ? words : words.replace(/^\*+|\*+$/g, "");
  // A sign fails where a letter is outside and punctuation inside. In the example above, "："
  // stands before the closing sign and "水" after it, so the words get `<strong>` instead.
  const isSeen = (outside: string, inside: string) =>
    outside === "" || /[\s\p{P}\p{S}]/u.test(outside) || !/[\p{P}\p{S}]/u.test(inside);
  const [first = "", last = ""] = [/^./su.exec(inner)?.[0], /.$/su.exec(inner)?.[0]];
  const [previous = "", next = ""] = [/.$/su.exec(before)?.[0], /^./su.exec(after)?.[0]];
  // Right behind "*a*" another "**" would run together with the "*" before it.
  return !before.endsWith(sign[0]!) && isSeen(previous, first) && isSeen(next, last);
}

function writeRun(
  { node, code, link, strong, em, strike }: Run,
  previous: Run | undefined,
  next: Run | undefined,
  isAmongOthers: boolean,
  options: WriterOptions,
): string {
  if (node.type !== "text") return writeLeaf(node, options);
  // Nothing is escaped in code, where a backslash would show.
  if (code) return writeCode(node.text!);
  const isMarked = strong || em || strike || link !== "";
  // An empty string means the edge of a line, and "*" that something else stands there. Marked
  // words always have their signs beside them.
  const beside = (run?: Run) => (!isMarked && (!run || run.node.type === "hardBreak") ? "" : "*");
  // blanks at the ends of marked words come to stand beside their signs
  const [lead, words, trail] = withoutBlanks(node.text!);
  const escaped = escapeText(words, {
    before: lead && !isMarked ? " " : beside(previous),
    after: trail && !isMarked ? " " : next?.link && !isMarked ? "[" : beside(next),
    isInLink: link !== "",
    isAmongOthers,
  });
  return lead + escaped + trail;
}

function withoutBlanks(text: string): [lead: string, words: string, trail: string] {
  // For text of nothing but blanks, all of it becomes the lead, and words and trail are empty.
  const words = text.trim();
  const from = text.length - text.trimStart().length;
  return [text.slice(0, from), words, text.slice(from + words.length)];
}

function writeCode(text: string): string {
  const runs = new Set((text.match(/`+/g) ?? []).map((run) => run.length));
  // Takes the shortest fence that doesn't occur in the text: two backticks if it has a single one,
  // but one if it only has a pair.
  let length = 1;
  while (runs.has(length)) length += 1;
  const fence = "`".repeat(length);
  // Readers take one blank off each end if both ends have one, so such text gets an extra pair.
  // Text of blanks alone is left as it is by them.
  const needsRoom = /^`|`$/.test(text) || (text.startsWith(" ") && text.endsWith(" ") && text.trim() !== "");
  return needsRoom ? `${fence} ${text} ${fence}` : fence + text + fence;
}

function writeLeaf(node: DocumentNode, options: WriterOptions): string {
  const { type, attrs = {}, content } = node;
  // `writeCell` looks for exactly this form.
  if (type === "hardBreak") return "  \n";
  if (type === "emoji") return String(attrs.name ?? "");
  if (type === "image") return writeImage(node, options);
  if (type === "mathematics" || type === "math") return writeFormula(attrs.latex, false);
  return writeInline(content, options);
}

function sourceOf(node: DocumentNode, { whole, assets }: WriterOptions): string {
  const { fileId, src } = node.attrs ?? {};
  // An address from `assets` is used only for `whole` and when the node has no `src` of its own.
  return (whole && !src && assets?.[String(fileId)]?.url) || imageSource(node);
}

function writeImage(node: DocumentNode, options: WriterOptions): string {
  const { alt, title } = node.attrs ?? {};
  const source = sourceOf(node, options);
  if (!isImageSource(source)) return "";
  const beside = { before: "*", after: "*", isInLink: true, isAmongOthers: true };
  const text = escapeText(onOneLine(String(alt ?? "")), beside);
  // A backslash is doubled only where it would escape something, before punctuation or at the end;
  // the one in "a\b" stays single.
  const quoted = title ? ` "${onOneLine(String(title)).replace(/"|\\(?=[!-/:-@[-`{-~]|$)/g, "\\$&")}"` : "";
  return `![${text}](${destination(source)}${quoted})`;
}

function writeFormula(latex: unknown, isDisplay: boolean): string {
  const formula = typeof latex === "string" ? latex : "";
  // An empty inline formula would come out as "$$", which opens a display formula.
  if (!formula.trim()) return "";
  // blanks at its ends mean nothing in a formula, and make prices of it here
  return isDisplay ? `$$\n${formula}\n$$` : `$${onOneLine(formula).trim().replace(/\$/g, "\\$")}$`;
}

/** A link's address as Markdown, which ends where it should, whatever is in it. */
function destination(address: string): string {
  // One level of paired parentheses may stay as it is, as in "a_(b)". Blanks, deeper nesting,
  // backslashes or an empty address need the angle brackets.
  const isPlain = /^(?:[^\s<>()\\]|\([^\s<>()\\]*\))+$/.test(address);
  return isPlain ? address : `<${onOneLine(address).replace(/[\\<>]/g, "\\$&")}>`;
}

/**
 * Text without line breaks comes back untouched, with the blanks at its ends; otherwise each line
 * is trimmed, and several breaks in a row become one blank.
 */
const onOneLine = (text: string) =>
  /[\r\n]/.test(text)
    ? text
        .split(/[\r\n]+/)
        .map((line) => line.trim())
        .join(" ")
    : text;

/** All text in a node, without any signs. */
export function textOf(node: DocumentNode): string {
  // Hard breaks, pictures and other nodes without text add nothing, not even a blank.
  return node.text ?? (node.content ?? []).map(textOf).join("");
}
