/*
 * Turns Markdown into a tree of document nodes. Link definitions, footnotes and front matter are
 * taken out of the lines first; then a BlockReader walks down the rest. Its block methods get the
 * line where a block begins, add nodes to the array they are given and answer the first line after
 * it, or undefined if the line is no such block, which makes it a paragraph. Quotes get a reader
 * of their own over stripped lines, while list items are read in place, with an indent and a depth
 * that say what belongs to them.
 */
import { youtubeEmbedAddress } from "./addresses.ts";
import { closesDirective, opensDirective, readDirective } from "./directives.ts";
import { takeFootnotes } from "./footnotes.ts";
import { parseHtmlOpenTag } from "./htmlTags.ts";
import { type Definitions, nameOfDefinition, readWords } from "./inlineMarkdown.ts";
import {
  type ListMarker,
  indentOf,
  isBlankLine,
  readListMarker,
  trimBlanks,
  withoutIndent,
} from "./markdownLines.ts";
import { fitToSchema } from "./normalize.ts";
import type { DocumentNode } from "./nodes.ts";

/**
 * Reads what `documentToMarkdown` writes, and what agents and other programs do. The schema takes the answer as it is,
 * but its blocks have no ids yet: see `withBlockIds`.
 */
export function markdownToDocument(markdown: string): DocumentNode {
  // Definitions are collected from the whole text before any words are read, so a link may stand
  // above the line that defines it.
  const given = takeDefinitions(markdown.replace(/\r\n?/g, "\n").split("\n"));
  const { definitions } = given;
  const { lines, notes } = takeFootnotes(given.lines);
  // The order matters: readFrontMatter removes its lines from the array that the BlockReader after
  // it reads. The notes come last, from a reader of their own, so that they can't join the last
  // block of the text.
  const content = [
    ...readFrontMatter(lines),
    ...new BlockReader(lines, definitions).readAll(),
    ...new BlockReader(notes, definitions).readAll(),
  ];
  return fitToSchema({ type: "doc", content });
}

export interface ListAnswer {
  node: DocumentNode;
  /** The first line after the list. */
  next: number;
}

/** The list whose first item stands in this line, `indent` columns from the left and within `depth` others. */
export function parseMarkdownList(lines: string[], start: number, indent: number, depth: number): ListAnswer {
  // The caller's array is used without a copy; readItem changes a line in it for a moment and puts
  // it back.
  return new BlockReader(lines, new Map()).readList(start, indent, depth);
}

export function parseHtmlTable(html: string, definitions?: Definitions): DocumentNode {
  const rows = [...html.matchAll(/<tr\b[^>]*>([\s\S]*?)<\/tr\s*>/gi)].map(([, row = ""]) => {
    // The back reference lets a cell end only at the closing tag of its own kind, so a "td" isn't
    // closed by "</th>".
    const cells = [...row.matchAll(/(<(t[hd])\b[^>]*>)([\s\S]*?)<\/\2\s*>/gi)];
    return cells.map(([, opening = "", name, inner = ""]): DocumentNode => {
      const { colspan, rowspan } = parseHtmlOpenTag(opening, 0)?.attrs ?? {};
      // Only spans above 1 are kept: colspan="2" becomes the number 2, while "1" or "50%" leaves
      // no attribute.
      const spans = Object.entries({ colspan, rowspan })
        .filter(([, span = ""]) => /^\d+$/.test(span) && Number(span) > 1)
        .map(([key, span]) => [key, Number(span)]);
      return {
        type: name?.toLowerCase() === "th" ? "tableHeader" : "tableCell",
        ...(spans.length > 0 && { attrs: Object.fromEntries(spans) }),
        content: [paragraph(inner, definitions)],
      };
    });
  });
  // Rows without cells are dropped, and a table that has none left gets a single empty cell, so
  // that it is never without a row.
  const filled = rows.filter((cells) => cells.length > 0);
  const content = filled.length > 0 ? filled : [[{ type: "tableCell", content: [paragraph("")] }]];
  return { type: "table", content: content.map((cells) => ({ type: "tableRow", content: cells })) };
}

/**
 * For a text without words the node has no `content` at all, which readParagraph relies on to drop
 * it.
 */
function paragraph(text: string, definitions?: Definitions): DocumentNode {
  const content = readWords(trimBlanks(text), definitions);
  return content.length > 0 ? { type: "paragraph", content } : { type: "paragraph" };
}

/** How deep lists and quotes may lie in each other. */
const MAX_DEPTH = 30;

/** Where a block stands: in the document or a quote (0 columns), or in an item of a list. */
interface Place {
  /**
   * Columns that a line needs on its left to belong here; for an item, two more than its list has.
   */
  indent: number;
  /**
   * The number of lists around the block. Indented code and underlined headings exist only at 0.
   */
  depth: number;
}

class BlockReader {
  /**
   * The array that was handed in, not a copy.
   */
  private readonly lines: string[];
  private readonly definitions: Definitions;
  /**
   * The number of quotes around these lines. From MAX_DEPTH on, ">" is left to the paragraph,
   * which bounds how deep readers nest.
   */
  private readonly quotes: number;
  /** Patterns of block ends that were looked for and don't come any more. */
  private readonly missing = new Set<RegExp>();

  constructor(lines: string[], definitions: Definitions, quotes = 0) {
    this.lines = lines;
    this.definitions = definitions;
    this.quotes = quotes;
  }

  /**
   * Whatever reads a block has to answer a later line than it was given, or this loop would never
   * end.
   */
  readAll(): DocumentNode[] {
    const blocks: DocumentNode[] = [];
    let place = 0;
    while (place < this.lines.length) {
      if (isBlankLine(this.lines[place]!)) place += 1;
      else place = this.readBlock(place, { indent: 0, depth: 0 }, blocks);
    }
    return blocks;
  }

  /** Adds the block that begins in this line; answers the first line after it. */
  private readBlock(start: number, within: Place, blocks: DocumentNode[]): number {
    const marker = readListMarker(this.lines[start]!);
    // A rule such as "* * *" also looks like an item of a list, so it is sorted out before the
    // list is read.
    if (marker && !RULE.test(this.lines[start]!)) {
      const { node, next } = this.readList(start, indentOf(this.lines[start]!), within.depth);
      blocks.push(node);
      return next;
    }
    return this.readSpecialBlock(start, within, blocks) ?? this.readParagraph(start, within, blocks);
  }

  /** Reads a block that begins in this line; nothing when the line is a paragraph's. */
  private readSpecialBlock(start: number, within: Place, blocks: DocumentNode[]): number | undefined {
    const { indent, depth } = within;
    const line = withoutIndent(this.lines[start]!, indent);
    const text = line.trim();

    // Within a list, far indented lines are no code, as they may simply belong to a deeper item.
    if (depth === 0 && indentOf(line) >= 4) return this.readIndentedCode(start, blocks);
    if (FENCE.test(line)) return this.readFence(start, within, blocks);
    if (text.startsWith("$$")) return this.readFormula(start, within, blocks);
    if (/^<table\b/i.test(text)) {
      const end = this.findLine(start, TABLE_END);
      // A table that is never closed isn't one, and its first line is read as words.
      if (end < 0) return undefined;
      blocks.push(parseHtmlTable(this.textBetween(start, end + 1, indent), this.definitions));
      return end + 1;
    }
    const html = HTML_BLOCK.exec(text)?.[1];
    if (html) return this.readHtml(html.toLowerCase(), start, within, blocks);
    if (text.startsWith("<!--")) {
      const end = this.findLine(start, COMMENT_END);
      // A comment is skipped without a node, but only if nothing follows it in its last line;
      // otherwise its lines remain text.
      const isAlone = end >= 0 && this.lines[end]!.trimEnd().endsWith("-->");
      return isAlone ? end + 1 : undefined;
    }
    if (opensDirective(text) && closesDirective(this.lines[start + 1] ?? "")) {
      const block = readDirective(`${text}\n:::`);
      if (block) blocks.push(block);
      return block ? start + 2 : undefined;
    }
    const [isHeading, signs = "", title = ""] = HEADING.exec(text) ?? [];
    if (isHeading !== undefined) {
      // Drops closing signs: "## Title ##" gives "Title", whereas the "#" of "C#" stays, as no
      // blank stands before it.
      const words = title.replace(/(^|[ \t])#+$/, "");
      blocks.push({ ...paragraph(words, this.definitions), type: "heading", attrs: { level: signs.length } });
      return start + 1;
    }
    if (RULE.test(line)) {
      blocks.push({ type: "horizontalRule" });
      return start + 1;
    }
    if (text.startsWith(">") && this.quotes < MAX_DEPTH) return this.readQuote(start, within, blocks);
    return this.isTable(start) ? this.readTable(start, within, blocks) : undefined;
  }

  private readFence(start: number, within: Place, blocks: DocumentNode[]): number {
    const line = withoutIndent(this.lines[start]!, within.indent);
    const [, signs = "", about = ""] = FENCE.exec(line)!;
    const own = this.ownIndent(start, within);
    // The end has the same sign at least as often and nothing else: "````" closes "```", but
    // "```js" doesn't.
    const isEnd = (candidate: string) => {
      const text = candidate.trim();
      return text.length >= signs.length && text === signs[0]!.repeat(text.length);
    };
    let end = start + 1;
    while (end < this.lines.length && !isEnd(this.lines[end]!)) {
      // the item of the list is over, and its code with it
      if (!isBlankLine(this.lines[end]!) && indentOf(this.lines[end]!) < within.indent) break;
      end += 1;
    }
    // Only the first word beside the signs is the language; without a closing line, the code runs
    // to the end of the lines or of the item.
    blocks.push(code(this.textBetween(start + 1, end, own), about.trim().split(/\s/)[0]));
    return end < this.lines.length && isEnd(this.lines[end]!) ? end + 1 : end;
  }

  private readIndentedCode(start: number, blocks: DocumentNode[]): number {
    let end = start;
    // Blank lines don't end the code; those that turn out to stand below it are trimmed off again.
    while (end < this.lines.length && (isBlankLine(this.lines[end]!) || indentOf(this.lines[end]!) >= 4))
      end += 1;
    blocks.push(code(this.textBetween(start, end, 4).trimEnd(), ""));
    return end;
  }

  private readFormula(start: number, within: Place, blocks: DocumentNode[]): number | undefined {
    const first = this.lines[start]!.trim();
    const indent = this.ownIndent(start, within);
    const [, onOneLine] = /^\$\$(.+)\$\$$/.exec(first) ?? [];
    const end = onOneLine ? start : this.findLine(start + 1, FORMULA_END);
    // A line such as "$$a$$ and more" holds its formula among words, so it is left to the
    // paragraph.
    if (end < 0 || (!onOneLine && first.indexOf("$$", 2) > 0)) return undefined;
    const latex =
      onOneLine ??
      this.textBetween(start, end + 1, indent)
        .trim()
        .slice(2, -2);
    // An empty formula adds no block, but its lines still count as read.
    if (latex.trim())
      blocks.push({ type: "mathematicsBlock", attrs: { latex: latex.replace(/^\n|\n$/g, "") } });
    return end + 1;
  }

  private readQuote(start: number, within: Place, blocks: DocumentNode[]): number {
    const indent = this.ownIndent(start, within);
    // Each line needs its own ">": one without it ends the quote, even directly below.
    const belongs = (line: string) =>
      /^ {0,3}>/.test(withoutIndent(line, indent)) && indentOf(line) >= within.indent;
    let end = start + 1;
    while (end < this.lines.length && belongs(this.lines[end]!)) end += 1;
    const lines = this.lines
      .slice(start, end)
      .map((line) => withoutIndent(line, indent).replace(/^ *> ?/, ""));
    // One ">" has been taken off each line, so "> > a" is now "> a", and the new reader finds the
    // inner quote by itself.
    const content = new BlockReader(lines, this.definitions, this.quotes + 1).readAll();
    blocks.push({ type: "blockquote", content: content.length > 0 ? content : [paragraph("")] });
    return end;
  }

  /** Headings, lists and rules, as the first pages of projects like to write them. Lists within lists become one. */
  private readHtml(
    name: string,
    start: number,
    { indent }: Place,
    blocks: DocumentNode[],
  ): number | undefined {
    if (name === "hr") {
      blocks.push({ type: "horizontalRule" });
      return start + 1;
    }
    const end = this.findHtmlEnd(start, name);
    if (end < 0) return undefined;
    // Strips the outer tags. Words behind the closing one make this fail, and the lines are then
    // read as a paragraph instead of losing them.
    const [, inner] =
      /^<[^>]*>([\s\S]*)<\/\w+\s*>$/.exec(this.textBetween(start, end + 1, indent).trim()) ?? [];
    if (inner === undefined) return undefined;
    if (name.startsWith("h")) {
      const words = paragraph(inner.replace(/\s*\n\s*/g, " "), this.definitions);
      blocks.push({ ...words, type: "heading", attrs: { level: Number(name[1]) } });
      return end + 1;
    }
    // What stands before the first item is dropped.
    const items = inner.split(/<li\b[^>]*>/i).slice(1);
    if (items.length === 0) return undefined;
    blocks.push({
      type: name === "ol" ? "orderedList" : "bulletList",
      content: items.map((item) => ({
        type: "listItem",
        content: [paragraph(item.replace(/<\/?(?:ul|ol|li|p)\b[^>]*>/gi, ""), this.definitions)],
      })),
    });
    return end + 1;
  }

  /** The line that closes the element which begins in this one. */
  private findHtmlEnd(start: number, name: string): number {
    // Counts opening tags of this name against closing ones: a list with another in it goes 1, 2,
    // 1, 0, and only the 0 is its end, not the first closing tag.
    const tags = new RegExp(String.raw`<(/?)${name}\b`, "gi");
    let depth = 0;
    for (const [index, line] of this.lines.slice(start, start + MOST_HTML_LINES).entries()) {
      for (const [, slash] of line.matchAll(tags)) depth += slash ? -1 : 1;
      if (depth <= 0) return start + index;
    }
    return -1;
  }

  // ---- Tables

  private isTable(start: number): boolean {
    const [header = "", separator = ""] = this.lines.slice(start, start + 2);
    // The second line needs a "|" too, so that "---" below words with a "|" is still free to
    // underline a heading.
    if (!header.includes("|") || !SEPARATOR.test(separator.trim()) || !separator.includes("|")) return false;
    const columns = cellsOf(separator).length;
    return cellsOf(header, columns).length === columns;
  }

  private readTable(start: number, { indent, depth }: Place, blocks: DocumentNode[]): number {
    // in a list no blank line stands between a table and the words below it
    const isClosed = depth > 0 && this.lines[start]!.trimStart().startsWith("|");
    const isRow = (line: string) =>
      (isClosed ? line.trimStart().startsWith("|") : line.includes("|")) && indentOf(line) >= indent;
    const alignments = cellsOf(this.lines[start + 1]!).map((cell) => {
      // Colons at the sides become signs: ":-:" gives "<>" and is centred, while "---" gives ""
      // and no alignment at all.
      const sides = `${cell.startsWith(":") ? "<" : ""}${cell.endsWith(":") ? ">" : ""}`;
      return { "<": "left", "<>": "center", ">": "right" }[sides];
    });
    const row = (line: string, type: string): DocumentNode => {
      const cells = cellsOf(line, alignments.length);
      // The separator decides the number of cells: short rows are filled up with empty ones, and
      // surplus cells are left out.
      const content = alignments.map((align, column) => ({
        type,
        ...(align && { attrs: { align } }),
        content: [paragraph(cells[column] ?? "", this.definitions)],
      }));
      return { type: "tableRow", content };
    };
    const rows = [row(this.lines[start]!, "tableHeader")];
    let end = start + 2;
    while (end < this.lines.length && isRow(this.lines[end]!)) {
      rows.push(row(this.lines[end]!, "tableCell"));
      end += 1;
    }
    blocks.push({ type: "table", content: rows });
    return end;
  }

  // ---- Paragraphs

  private readParagraph(start: number, { indent, depth }: Place, blocks: DocumentNode[]): number {
    // The first line is taken without a check. It may look like a block that readSpecialBlock has
    // refused, and checking it again would get nowhere.
    let end = start + 1;
    while (end < this.lines.length && !isBlankLine(this.lines[end]!)) {
      const underline = /^ {0,3}(=+|-+)[ \t]*$/.exec(this.lines[end]!)?.[1];
      // This has to come before `interrupts`, which would take "---" for a rule instead of the
      // underline of a heading.
      if (underline && depth === 0) {
        const heading = paragraph(this.textBetween(start, end, indent), this.definitions);
        blocks.push({ ...heading, type: "heading", attrs: { level: underline.startsWith("=") ? 1 : 2 } });
        return end + 1;
      }
      if (indentOf(this.lines[end]!) < indent || this.interrupts(end, depth)) break;
      end += 1;
    }
    const block = paragraph(this.textBetween(start, end, indent), this.definitions);
    // Words that come to nothing leave no paragraph. A blank first line does: it comes from an
    // empty item, which needs one.
    if (block.content || isBlankLine(this.lines[start]!)) blocks.push(videoOf(block) ?? block);
    return end;
  }

  /** Whether the line begins another block, though no blank line stands before it. */
  private interrupts(place: number, depth: number): boolean {
    const line = this.lines[place]!;
    const marker = readListMarker(line);
    // a list within a list needs no blank line, wherever it begins to count
    if (marker) return depth > 0 || (marker.text !== "" && marker.number === 1);
    const text = line.trim();
    const isBlock =
      FENCE.test(line) ||
      HEADING.test(text) ||
      RULE.test(line) ||
      /^(>|\$\$|<table\b)/i.test(text) ||
      HTML_BLOCK.test(text);
    return (
      isBlock || (opensDirective(text) && closesDirective(this.lines[place + 1] ?? "")) || this.isTable(place)
    );
  }

  // ---- Lists

  readList(start: number, indent: number, depth: number): ListAnswer {
    const first = readListMarker(this.lines[start]!);
    // At the greatest depth the line becomes a paragraph, which keeps the recursion between lists
    // and items finite.
    if (!first || depth >= MAX_DEPTH)
      return { node: paragraph(this.lines[start]!, this.definitions), next: start + 1 };

    const items: DocumentNode[] = [];
    // An item's contents count from two columns beyond its marker, however wide the marker is.
    const within = { indent: indent + 2, depth: depth + 1 };
    let place = start;
    while (place < this.lines.length) {
      const line = this.lines[place]!;
      const marker = readListMarker(line);
      const last = items.at(-1)?.content;
      if (isBlankLine(line)) {
        let next = place;
        while (next < this.lines.length && isBlankLine(this.lines[next]!)) next += 1;
        if (next === this.lines.length) break;
        const isItem = readListMarker(this.lines[next]!) !== null;
        // After blank lines the list goes on with an item at its own column or deeper, or with
        // other text at least two columns in. For a list at column 0, words at column 1 end it.
        const goesOn = isItem
          ? indentOf(this.lines[next]!) >= indent
          : indentOf(this.lines[next]!) >= within.indent;
        if (!goesOn) break;
        place = next;
      } else if (indentOf(line) < indent) break;
      else if (indentOf(line) === indent) {
        // Another kind of marker at the same column, such as "1." after "-", begins a new list.
        if (!marker || !belongsTo(first, marker) || RULE.test(line)) break;
        place = this.readItem(place, marker, within, items);
      } else if (last) place = this.readBlock(place, within, last);
      else break;
    }
    // The number of the first item is kept, so a list may begin at 3; later numbers aren't looked
    // at.
    const attrs = first.type === "orderedList" ? { attrs: { start: first.number } } : {};
    return { node: { type: first.type, ...attrs, content: items }, next: place };
  }

  /** The item's own line and those that belong to it without a blank line between. */
  private readItem(start: number, marker: ListMarker, within: Place, items: DocumentNode[]): number {
    const content: DocumentNode[] = [];
    const isTask = marker.type === "taskList";
    const check = isTask ? { attrs: { checked: marker.check.toLowerCase() === "x" } } : {};
    // The item goes in before it has contents; the same array is filled below.
    items.push({ type: isTask ? "taskItem" : "listItem", ...check, content });

    // what stands beside the marker is read as if it stood below
    const line = this.lines[start]!;
    // Two blanks at the end of a line mean a line break, so they are carried over to the rewritten
    // line.
    const lineBreak = /\S {2,}$/.test(line) ? "  " : "";
    // An empty item gives "", a blank line, from which readParagraph makes its empty paragraph.
    this.lines[start] = marker.text && " ".repeat(within.indent) + marker.text + lineBreak;
    // Only code and formulas are read as blocks beside a marker; anything else there, such as "#
    // a", goes to the paragraph.
    const hasBlock = FENCE.test(marker.text) || marker.text.startsWith("$$");
    let place =
      (hasBlock && this.readSpecialBlock(start, within, content)) ||
      this.readParagraph(start, within, content);
    // The array may be the caller's, so the line is put back as it was.
    this.lines[start] = line;

    const belongs = () => place < this.lines.length && !isBlankLine(this.lines[place]!);
    // Takes what is indented far enough, such as a list directly below. Lines further left go back
    // to readList, which checks them against its own column.
    while (belongs() && indentOf(this.lines[place]!) >= within.indent)
      place = this.readBlock(place, within, content);
    return place;
  }

  // ---- Lines

  private textBetween(start: number, end: number, indent: number): string {
    return this.lines
      .slice(start, end)
      .map((line) => withoutIndent(line, indent))
      .join("\n");
  }

  /** How far a block stands to the right. In a list, it may stand further than its item. */
  private ownIndent(start: number, { indent }: Place): number {
    // Measures the first line, so that code fenced at column 6 in an item at column 2 loses all 6
    // columns.
    return Math.max(indent, indentOf(this.lines[start]!));
  }

  private findLine(from: number, pattern: RegExp): number {
    // Reading only moves down, so an end that wasn't found once won't be found later either.
    // Without this, many unclosed tables would each search all lines below. The set compares by
    // identity, so the patterns have to be shared constants.
    if (this.missing.has(pattern)) return -1;
    for (let place = from; place < this.lines.length; place++)
      if (pattern.test(this.lines[place]!)) return place;
    this.missing.add(pattern);
    return -1;
  }
}

/**
 * After backticks no further one may follow in the line, which leaves "```a```" to the words;
 * tildes have no such limit.
 */
const FENCE = /^ {0,3}(`{3,}(?=[^`]*$)|~{3,})(.*)$/;
const HEADING = /^(#{1,6})(?:[ \t]+(.*))?$/;
const RULE = /^ {0,3}([-*_])(?:[ \t]*\1){2,}[ \t]*$/;
/**
 * A rule counts only if the line ends with its tag, so that words behind "<hr>" aren't lost.
 */
const HTML_BLOCK = /^<(h[1-6]|ul|ol|hr(?=[^>]*>$))\b/i;
/**
 * How many lines of HTML are looked through for an end: whoever opens thousands of lists and closes none holds nobody
 * up.
 */
const MOST_HTML_LINES = 500;
const TABLE_END = /<\/table\s*>/i;
const COMMENT_END = /-->/;
const FORMULA_END = /\$\$\s*$/;
const SEPARATOR = /^\|?(?:\s*:?-+:?\s*(?:\||$))+$/;

/** A task may stand among the points of a list. */
const belongsTo = (list: ListMarker, item: ListMarker) =>
  item.type === list.type || (list.type === "bulletList" && item.type === "taskList");

/**
 * An empty text gets no text node, and an empty language becomes null.
 */
const code = (text: string, language = ""): DocumentNode => ({
  type: "codeBlock",
  attrs: { language: language || null },
  ...(text && { content: [{ type: "text", text }] }),
});

/** The cells of a table's line. */
function cellsOf(line: string, columns?: number): string[] {
  const text = line.trim().replace(/^\|/, "");
  // The pattern also matches the empty rest at the end of a line: "a | b" gives "a", "b" and "",
  // of which the last is cut off. An escaped "\|" is a plain "|" in its cell.
  const split = (pattern: RegExp) => {
    const cells = [...text.matchAll(pattern)].map(([, cell = ""]) => cell.replace(/\\\|/g, "|").trim());
    // behind the last sign nothing follows
    return cells.at(-1) === "" ? cells.slice(0, -1) : cells;
  };
  // With two columns, "`a|b` | c" first falls into three cells; as that is too many, the second
  // pattern keeps the code whole and gives two.
  const cells = split(/((?:\\.|[^\\|])*)(?:\||$)/g);
  // some write "|" in code as it is
  return columns === undefined || cells.length <= columns
    ? cells
    : split(/((?:\\.|`[^`]*`|[^\\|])*)(?:\||$)/g);
}

/** How a video is written: a link by this name, alone in its line. */
function videoOf({ content = [] }: DocumentNode): DocumentNode | null {
  const [link, ...others] = content;
  const href = link?.marks?.find(({ type }) => type === "link")?.attrs?.href;
  // Other words beside the link, or an address that isn't a video's, leave the paragraph as it is.
  const isVideo = others.length === 0 && link?.text === "YouTube" && youtubeEmbedAddress(href);
  return isVideo ? { type: "youtube", attrs: { src: href } } : null;
}

/** Reads what some programs write above a text, about it. */
function readFrontMatter(lines: string[]): DocumentNode[] {
  // Without a line like "title: a" right below, or without a closing "---", the first line is just
  // a rule.
  const end = lines[0] === "---" && /^[\w-]+:/.test(lines[1] ?? "") ? lines.indexOf("---", 1) : -1;
  if (end < 0) return [];
  // Cuts the lines out of the given array, so that they aren't read a second time as text.
  const [, ...about] = lines.splice(0, end + 1);
  return [code(about.slice(0, -1).join("\n"), "yaml")];
}

/** Lines such as `[shop]: https://example.org` are no text of their own. */
function takeDefinitions(lines: string[]): { lines: string[]; definitions: Definitions } {
  const definitions = new Map<string, string>();
  let fence = "";
  const rest = lines.filter((line) => {
    const [, signs = ""] = FENCE.exec(line) ?? [];
    // Follows the fences, so that code keeps lines that only look like definitions.
    if (fence ? line.trim().startsWith(fence) : signs) fence = fence ? "" : signs;
    const [, name, address = ""] = (!fence && DEFINITION.exec(line)) || [];
    // If a name is defined twice, the last address wins.
    if (name) definitions.set(nameOfDefinition(name), address);
    return !name;
  });
  return { lines: rest, definitions };
}

/**
 * A name can't begin with "^", which leaves footnotes to takeFootnotes. A title behind the address
 * is accepted and dropped.
 */
const DEFINITION = /^ {0,3}\[([^[\]\\`^][^[\]\\`]*)\]:[ \t]*<?([^\s>]+)>?(?:[ \t]+["'(].*)?[ \t]*$/;
