/*
 * Builds a nested document from the flat list of blocks in which each block names its children.
 * documentOfBlocks starts at the page block; drawAll follows the ids, gathers list items and hands
 * other blocks to draw, which calls drawAll again for what lies below. The set of seen ids is
 * shared by the whole walk, so a block is drawn at most once. Pictures, sheets and tables aren't
 * fetched here: they are looked up by token in the maps of ComesAlong, which must be filled
 * beforehand, and a miss becomes a note.
 */
import type { DocumentMark, DocumentNode } from "#protocol/docs/nodes.ts";
import { decoded } from "#protocol/values.ts";

interface TextStyle {
  bold?: boolean;
  italic?: boolean;
  strikethrough?: boolean;
  underline?: boolean;
  inline_code?: boolean;
  link?: { url?: string };
}

interface TextElement {
  text_run?: { content?: string; text_element_style?: TextStyle };
  mention_user?: object;
  mention_doc?: { title?: string; url?: string };
  equation?: { content?: string };
  reminder?: { expire_time?: string | number };
}

interface BlockText {
  elements?: TextElement[];
  style?: { language?: number; done?: boolean };
}

/** A piece of a document as Feishu lists them: flat, and each names its children. */
export interface FeishuBlock {
  block_id: string;
  block_type: number;
  children?: string[];
  page?: BlockText;
  image?: { token?: string };
  file?: { token?: string; name?: string };
  iframe?: { component?: { url?: string } };
  bitable?: { token?: string };
  sheet?: { token?: string };
  table?: {
    cells?: string[];
    property?: {
      column_size?: number;
      header_row?: boolean;
      /**
       * Runs parallel to cells: the entry at an index belongs to the cell at that index.
       */
      merge_info?: ({ row_span?: number; col_span?: number } | null)[];
    };
  };
  /**
   * The text of a block stands under a key that varies with its type, which is why textOf searches
   * the values.
   */
  [content: string]: unknown;
}

export interface ComesAlong {
  /** Ids of stored files by the tokens of pictures. */
  pictures: ReadonlyMap<string, string>;
  /** What stands in sheets, by their tokens. */
  sheets: ReadonlyMap<string, readonly (readonly string[])[]>;
  /** Ids of tables that were imported, too, by the tokens of their blocks. */
  tables: ReadonlyMap<string, { id: string; title: string }>;
  /** What stands in the place of something that can't come along. */
  note(what: "picture" | "sheet" | "bitable" | "file" | "other", name?: string): string;
}

/**
 * Headings take up the numbers 3 to 11 without a gap; draw relies on that for its range check and
 * for the level.
 */
const [PAGE, TEXT, HEADING_1, HEADING_9] = [1, 2, 3, 11];
const [BULLET, ORDERED, CODE, QUOTE, TODO] = [12, 13, 14, 15, 17];
const [BITABLE, CALLOUT, DIVIDER, FILE] = [18, 19, 22, 23];
const [GRID, GRID_COLUMN, IFRAME, PICTURE, SHEET] = [24, 25, 26, 27, 30];
const [TABLE, CELL, VIEW, QUOTES] = [31, 32, 33, 34];
const DEEPEST_HEADING = 6;

/** The languages of code, by the numbers that Feishu gives them. */
const LANGUAGES: Partial<Record<number, string>> = {
  7: "bash",
  22: "go",
  28: "json",
  29: "java",
  30: "javascript",
  49: "python",
  56: "sql",
  63: "typescript",
};

/**
 * Block types whose blocks are single items. drawAll has to put the list around them itself.
 */
const LISTS: Partial<Record<number, [list: string, item: string]>> = {
  [BULLET]: ["bulletList", "listItem"],
  [ORDERED]: ["orderedList", "listItem"],
  [TODO]: ["taskList", "taskItem"],
};

/**
 * Only text runs count towards the title. Without a page block it is empty.
 */
export const titleOfBlocks = (blocks: readonly FeishuBlock[]): string =>
  (blocks.find(({ block_type }) => block_type === PAGE)?.page?.elements ?? [])
    .map(({ text_run }) => text_run?.content ?? "")
    .join("")
    .trim();

/** Makes a text of a document's blocks. What it has no form for leaves a note in its place. */
export function documentOfBlocks(blocks: readonly FeishuBlock[], along: ComesAlong): DocumentNode {
  const byId = new Map(blocks.map((block) => [block.block_id, block]));
  // a block that names one above it would never end
  const seen = new Set<string>();
  const top = blocks.find(({ block_type }) => block_type === PAGE);
  // The page's own words aren't part of the content; titleOfBlocks reads them. Without a page the
  // document is empty.
  return { type: "doc", content: drawAll(top?.children) };

  function drawAll(ids: readonly string[] = []): DocumentNode[] {
    const drawn: DocumentNode[] = [];
    for (const id of ids) {
      const block = byId.get(id);
      // Ids that lead to no block are passed over, as are blocks drawn before. If two parents name
      // the same block, it stands where the walk meets it first.
      if (!block || seen.has(id)) continue;
      // This has to come before the children are drawn, or a block that names its own parent would
      // recurse without end.
      seen.add(id);
      const list = LISTS[block.block_type];
      if (!list) {
        drawn.push(...draw(block));
        continue;
      }
      const [type, itemType] = list;
      // Only the node drawn last can take the item, so two bullets in a row share a list, and a
      // paragraph between them starts a second one.
      const last = drawn.at(-1);
      const item: DocumentNode = {
        type: itemType,
        ...(block.block_type === TODO && { attrs: { checked: textOf(block).style?.done === true } }),
        content: [paragraph(inline(textOf(block))), ...drawAll(block.children)],
      };
      // The types must match as well: a numbered item after a bullet opens a list of its own.
      if (last?.type === type) last.content!.push(item);
      else drawn.push({ type, content: [item] });
    }
    return drawn;
  }

  /** Draws a block. Others can stand below a text, too; they follow it. */
  function draw(block: FeishuBlock): DocumentNode[] {
    const { block_type: type, children } = block;
    if (type === TEXT) return [paragraph(inline(textOf(block))), ...drawAll(children)];
    if (type >= HEADING_1 && type <= HEADING_9) {
      // Type 3 gives level 1 and type 8 level 6; types 9 to 11 stay at 6, too.
      const level = Math.min(type - HEADING_1 + 1, DEEPEST_HEADING);
      return [{ type: "heading", attrs: { level }, content: inline(textOf(block)) }, ...drawAll(children)];
    }
    switch (type) {
      case CODE: {
        const text = inline(textOf(block))
          .map((node) => node.text ?? "")
          .join("");
        const language = LANGUAGES[textOf(block).style?.language ?? 0] ?? null;
        // Empty code gets no text node at all, not one with an empty string.
        return [{ type: "codeBlock", attrs: { language }, content: text ? [{ type: "text", text }] : [] }];
      }
      case QUOTE:
        return [{ type: "blockquote", content: [paragraph(inline(textOf(block))), ...drawAll(children)] }];
      case CALLOUT:
      case QUOTES:
        // These take their content from their children alone; filled puts in an empty paragraph if
        // there are none.
        return [{ type: "blockquote", content: filled(drawAll(children)) }];
      case DIVIDER:
        return [{ type: "horizontalRule" }];
      case GRID:
      case GRID_COLUMN:
      case VIEW:
        // Layout isn't kept: the contents of the columns follow one another.
        return drawAll(children);
      case PICTURE: {
        const fileId = along.pictures.get(block.image?.token ?? "");
        return [fileId ? paragraph([{ type: "image", attrs: { fileId } }]) : note("picture")];
      }
      case FILE:
        return [note("file", block.file?.name)];
      case IFRAME: {
        // An embedded page becomes a link that shows its own address.
        const href = webAddress(block.iframe?.component?.url);
        return [href ? paragraph([linked(href, href)]) : note("other")];
      }
      case BITABLE: {
        const table = along.tables.get(block.bitable?.token ?? "");
        if (!table) return [note("bitable")];
        return [{ type: "kivdataBlock", attrs: { tableId: table.id, title: table.title } }];
      }
      case SHEET: {
        const rows = along.sheets.get(block.sheet?.token ?? "");
        // A sheet without rows gets the same note as one that wasn't brought along.
        return [rows?.length ? tableOfRows(rows) : note("sheet")];
      }
      case TABLE:
        return drawTable(block);
      case CELL:
        return drawAll(children);
      default:
        // An unknown block may still hold known ones, so its children are drawn after the note.
        return [note("other"), ...drawAll(children)];
    }
  }

  function drawTable({ table }: FeishuBlock): DocumentNode[] {
    const { cells = [], property = {} } = table ?? {};
    const columns = property.column_size ?? 0;
    // Row and column come from dividing by the number of columns, so a table without any stops
    // here.
    if (columns < 1 || cells.length === 0) return [];
    // Indexes into cells that a merged cell already takes up.
    const covered = new Set<number>();
    const rows: DocumentNode[] = [];
    for (const [index, id] of cells.entries()) {
      // With two columns, index 3 lies in row 1, column 1, both counted from 0.
      const [row, column] = [Math.floor(index / columns), index % columns];
      // The row is made before covered cells are skipped, so that one whose cells are all covered
      // still exists and leaves no hole in rows.
      const line = (rows[row] ??= { type: "tableRow", content: [] });
      if (covered.has(index)) continue;
      const { row_span = 1, col_span = 1 } = property.merge_info?.[index] ?? {};
      // Spans are at least 1, and a cell can't reach past the end of its row: from column 1 of 3,
      // a col_span of 5 becomes 2.
      const [rowspan, colspan] = [Math.max(row_span, 1), Math.min(Math.max(col_span, 1), columns - column)];
      // The row below lies one full column count further on in the flat list.
      for (let down = 0; down < rowspan; down++)
        for (let right = 0; right < colspan; right++) covered.add(index + down * columns + right);
      line.content!.push({
        type: property.header_row && row === 0 ? "tableHeader" : "tableCell",
        attrs: { rowspan, colspan },
        content: filled(drawAll([id])),
      });
    }
    return [{ type: "table", content: rows }];
  }

  function note(...about: Parameters<ComesAlong["note"]>): DocumentNode {
    return paragraph([{ type: "text", text: along.note(...about), marks: [{ type: "italic" }] }]);
  }
}

const filled = (blocks: DocumentNode[]) => (blocks.length > 0 ? blocks : [paragraph([])]);
const paragraph = (content: DocumentNode[]): DocumentNode => ({ type: "paragraph", content });

function tableOfRows(rows: readonly (readonly string[])[]): DocumentNode {
  const cell = (text: string): DocumentNode => ({
    type: "tableCell",
    content: [paragraph(text ? [{ type: "text", text }] : [])],
  });
  return { type: "table", content: rows.map((row) => ({ type: "tableRow", content: row.map(cell) })) };
}

/** The text of a block stands under the name of its type, such as "heading2". */
function textOf(block: FeishuBlock): BlockText {
  // The first value that has elements is taken. A block without any gives an empty object, which
  // inline turns into no nodes.
  for (const content of Object.values(block))
    if (typeof content === "object" && content !== null && "elements" in content) return content as BlockText;
  return {};
}

const inline = ({ elements = [] }: BlockText): DocumentNode[] => elements.flatMap(drawElement);

function drawElement(element: TextElement): DocumentNode[] {
  const { text_run, mention_doc, mention_user, equation, reminder } = element;
  // An element counts as the first kind that matches here. A text run with empty content falls
  // through and usually draws nothing.
  if (text_run?.content) return withBreaks(text_run.content, marksOf(text_run.text_element_style));
  if (mention_doc) {
    const href = webAddress(mention_doc.url);
    // A mention without a title shows its address; with neither, it vanishes.
    const text = mention_doc.title || href;
    return text ? [href ? linked(text, href) : { type: "text", text }] : [];
  }
  if (equation?.content) return [{ type: "mathematics", attrs: { latex: equation.content.trim() } }];
  if (reminder?.expire_time) {
    const time = new Date(Number(reminder.expire_time));
    // The check comes first because toISOString throws on an invalid date. The day is that of UTC.
    return Number.isNaN(time.getTime()) ? [] : [{ type: "text", text: time.toISOString().slice(0, 10) }];
  }
  // No name is read from the mention, so a fixed sign marks where a person was named.
  return mention_user ? [{ type: "text", text: "@…" }] : [];
}

/**
 * A line break can't stay inside a text node here: "a\nb" becomes text, hardBreak, text. Empty
 * lines leave only their break, and each piece of text carries all the marks.
 */
function withBreaks(text: string, marks: DocumentMark[]): DocumentNode[] {
  return text
    .split(/\r?\n|\v/)
    .flatMap((line, index): DocumentNode[] => [
      ...(index > 0 ? [{ type: "hardBreak" }] : []),
      ...(line ? [{ type: "text", text: line, ...(marks.length > 0 && { marks }) }] : []),
    ]);
}

function marksOf(style: TextStyle = {}): DocumentMark[] {
  // If webAddress refuses the address, the words stay and only the link mark is left out.
  const href = webAddress(style.link?.url);
  return [
    ...(href ? [{ type: "link", attrs: { href } }] : []),
    ...(style.bold ? [{ type: "bold" }] : []),
    ...(style.italic ? [{ type: "italic" }] : []),
    ...(style.strikethrough ? [{ type: "strike" }] : []),
    ...(style.underline ? [{ type: "underline" }] : []),
    ...(style.inline_code ? [{ type: "code" }] : []),
  ];
}

const linked = (text: string, href: string): DocumentNode => ({
  type: "text",
  text,
  marks: [{ type: "link", attrs: { href } }],
});

/** The address of a link, which comes encoded. Only what leads to a page or a mailbox stays a link. */
function webAddress(encoded: string | undefined): string | undefined {
  if (!encoded) return undefined;
  // An encoded colon after the scheme, as in "https%3A", shows that the whole address is encoded.
  // Others are left as they are, so that their own percent signs aren't decoded.
  const address = /^[a-z]+%3a/i.test(encoded) ? decoded(encoded) : encoded;
  // The scheme must be one of these and the address must parse; callers then show plain text or a
  // note.
  return /^(https?|mailto):/i.test(address) && URL.canParse(address) ? address : undefined;
}
