/*
 * Turns a document's tree of nodes into the bytes of a Word file, using the docx library. A writer
 * walks the tree: blocks become paragraphs and tables, calling each other for what is nested, and
 * inline nodes become runs, links, formulas and pictures. On the way it notes where numbered lists
 * start and how much room there is, which shrinks inside table cells. The list definitions can
 * therefore be asked for only after the walk. Paragraphs and runs refer to styles by id, so the
 * ids in the style table and in the writer have to agree.
 */
import {
  AlignmentType,
  BorderStyle,
  CheckBox,
  Document,
  ExternalHyperlink,
  Footer,
  HeadingLevel,
  type ILevelsOptions,
  ImageRun,
  type IParagraphOptions,
  type IRunOptions,
  LevelFormat,
  LineRuleType,
  Packer,
  PageNumber,
  Paragraph,
  type ParagraphChild,
  ShadingType,
  Table,
  TableCell,
  TableRow,
  TextRun,
  WidthType,
} from "docx";
import { isLinkTarget, youtubeEmbedAddress } from "#protocol/docs/addresses.ts";
import type { DocumentMark, DocumentNode } from "#protocol/docs/nodes.ts";
import { textOf } from "#protocol/docs/toMarkdown.ts";
import { languageIn, OFFICE_FONTS } from "#protocol/language.ts";
import { isRightToLeft } from "#protocol/rightToLeft.ts";
import { columnsOf, columnWidths, spanOf } from "./columnWidths.ts";
import { formulaOf } from "./fromLatex.ts";

/**
 * Width and height are the picture's own size in pixels. The width must be above zero, since the
 * ratio of the sides is reckoned by dividing by it.
 */
export interface WordPicture {
  type: "png" | "jpg" | "gif";
  data: Uint8Array;
  width: number;
  height: number;
}

/** The document as Word's programs know it, by their own styles, lists and formulas. */
export function documentToWord(
  document: DocumentNode,
  title: string,
  pictures: ReadonlyMap<string, WordPicture>,
): Promise<Uint8Array> {
  const writer = new Writer(pictures);
  const heading = title
    ? [new Paragraph({ text: title, heading: HeadingLevel.TITLE, ...sideOf(title) })]
    : [];
  // This has to come before writer.lists() below: list() notes each start while the blocks are
  // written. Asked earlier, lists() would know only the bullets, and numbered items would refer to
  // definitions that don't exist.
  const children = [...heading, ...writer.blocks(document.content, {})];
  // The whole tree goes in as JSON, so words in attributes, such as the title of an embedded
  // block, count towards the language too.
  const language = languageIn(title + JSON.stringify(document));
  return Packer.toBuffer(
    new Document({
      title,
      creator: "Norvane",
      styles: stylesWith((language && OFFICE_FONTS[language]) ?? "Microsoft YaHei"),
      numbering: { config: writer.lists() },
      // a letter of one page needs no number
      sections: [
        { properties: { page: { size: A4 }, titlePage: true }, footers: { default: NUMBERS }, children },
      ],
    }),
  );
}

/** "3 / 12" at the foot of a page. */
const NUMBERS = new Footer({
  children: [
    new Paragraph({
      alignment: AlignmentType.CENTER,
      children: [new TextRun({ size: 18, children: [PageNumber.CURRENT, " / ", PageNumber.TOTAL_PAGES] })],
    }),
  ],
});

/** The size of the paper, in twentieths of a point. */
const A4 = { width: 11_906, height: 16_838 };
/**
 * The page less 1440 on either side: 11906 - 2880 = 9026. The section sets no margins itself, so
 * this has to agree with those the library uses by default.
 */
const TEXT_WIDTH = A4.width - 2 * 1440;
/**
 * How far each depth of a list moves in, in twentieths of a point. Both paragraph() and levels()
 * use it, which keeps further paragraphs of an item in line with its first.
 */
const STEP = 500;
const CELL_MARGIN = 100;
/**
 * The least room reckoned with inside a cell, so that a very narrow column doesn't leave zero or
 * less for a picture or inner table.
 */
const MIN_WIDTH = 300;
/** A table with more has smaller words. */
const MANY_COLUMNS = 5;
/**
 * Twentieths of a point in a pixel, so the full text width of 9026 holds about 601 pixels.
 */
const PIXEL = 15;
/** How high a picture gets, in pixels: most of a page. */
const MAX_PICTURE_HEIGHT = 800;

/**
 * No eastAsia font is named, so Chinese or Japanese signs in code keep the one from the document's
 * defaults.
 */
const CODE_FONT = { ascii: "Consolas", hAnsi: "Consolas", cs: "Consolas" };
/**
 * Sizes are in half points, so 34 means 17 points, while spacing is in twentieths of a point.
 * keepNext holds a heading on the same page as what follows it.
 */
const heading = (size: number) => ({
  run: { size, bold: true, color: "1F1D1B" },
  paragraph: { spacing: { before: 280, after: 100 }, keepNext: true },
});
/**
 * The ids are what the writer refers to. The names "Quote", "Source Code" and "Verbatim Char" are
 * also the ones wordToHtml maps back to quotes and code, so renaming them would lose these on the
 * way back. With the rule AUTO, line counts in 240ths of a line: 290 is about 1.2 lines, and a
 * line still grows with a tall picture.
 */
const stylesWith = (eastAsia: string) => ({
  default: {
    document: {
      run: {
        size: 22,
        font: { ascii: "Calibri", hAnsi: "Calibri", eastAsia, cs: "Arial" },
      },
      paragraph: { spacing: { after: 120, line: 290, lineRule: LineRuleType.AUTO } },
    },
    title: { run: { size: 48, bold: true }, paragraph: { spacing: { after: 240 } } },
    heading1: heading(34),
    heading2: heading(28),
    heading3: heading(25),
    heading4: heading(22),
    heading5: heading(22),
    heading6: heading(22),
  },
  paragraphStyles: [
    {
      id: "Quote",
      name: "Quote",
      basedOn: "Normal",
      run: { color: "5C5650" },
      paragraph: {
        indent: { left: 360 },
        border: { left: { style: BorderStyle.SINGLE, size: 18, color: "D8D2CB", space: 10 } },
      },
    },
    {
      id: "TableText",
      name: "Table Text",
      basedOn: "Normal",
      paragraph: { spacing: { after: 0, line: 260, lineRule: LineRuleType.AUTO } },
    },
    {
      id: "TableHeading",
      name: "Table Heading",
      basedOn: "TableText",
      run: { bold: true },
    },
    { id: "TableTextSmall", name: "Table Text Small", basedOn: "TableText", run: { size: 17 } },
    { id: "TableHeadingSmall", name: "Table Heading Small", basedOn: "TableHeading", run: { size: 17 } },
    {
      id: "SourceCode",
      name: "Source Code",
      basedOn: "Normal",
      run: { font: CODE_FONT, size: 19 },
      paragraph: {
        shading: { type: ShadingType.CLEAR, fill: "F5F3F0" },
        spacing: { after: 120, line: 250, lineRule: LineRuleType.AUTO },
      },
    },
  ],
  characterStyles: [{ id: "VerbatimChar", name: "Verbatim Char", run: { font: CODE_FONT, size: 20 } }],
});

/** What stands around a block. */
interface Place {
  /** How many lists lie around the place. */
  depth?: number;
  /**
   * The id of a paragraph style, handed down to nested blocks until one of them sets its own.
   */
  style?: string;
  alignment?: IParagraphOptions["alignment"];
}

/**
 * One writer serves one document. Its fields change during the walk, so blocks have to be written
 * one after the other in the order of the document.
 */
class Writer {
  private readonly pictures: ReadonlyMap<string, WordPicture>;
  /** The blocks where a numbered list begins, and so each its own way to count. */
  private readonly starts = new Set<number>();
  /**
   * The number of the latest list. It becomes the numbering instance, so two lists that start with
   * the same number don't share one and run on from each other.
   */
  private count = 0;
  /** How much room there is: of the page, or of the cell that is being written. */
  private width = TEXT_WIDTH;

  constructor(pictures: ReadonlyMap<string, WordPicture>) {
    this.pictures = pictures;
  }

  /**
   * Gives the definitions that list items refer to: one for all bullets and one for each number
   * that a list starts with. Complete only once all blocks are written.
   */
  lists() {
    const bullets = levels((depth) => ({
      format: LevelFormat.BULLET,
      text: ["•", "◦", "▪"][depth % 3]!,
    }));
    // "%1." is Word's placeholder for the number at the first level, "%2." at the second. The
    // start holds for every level, because a nested list picks its definition by its own start and
    // its level by depth: one that starts at 5 at depth 1 begins with "e.".
    const numbers = [...this.starts].map((start) => ({
      reference: `numbers from ${start}`,
      levels: levels((depth) => ({
        format: [LevelFormat.DECIMAL, LevelFormat.LOWER_LETTER, LevelFormat.LOWER_ROMAN][depth % 3]!,
        text: `%${depth + 1}.`,
        start,
      })),
    }));
    return [{ reference: "bullets", levels: bullets }, ...numbers];
  }

  /**
   * One node can become no block, one or several, as a list or table does. A node without content
   * gives an empty list.
   */
  blocks(nodes: readonly DocumentNode[] = [], place: Place): (Paragraph | Table)[] {
    return nodes.flatMap((node) => this.block(node, place));
  }

  private block(node: DocumentNode, place: Place): (Paragraph | Table)[] {
    const { type, attrs = {}, content } = node;
    switch (type) {
      case "paragraph":
        return [this.paragraph(this.words(content), place, sideOf(textOf(node)))];
      case "heading": {
        // A level that is missing, zero or no number becomes 1, and 9 becomes 6.
        const level = Math.min(6, Math.max(1, Number(attrs.level) || 1)) as 1 | 2 | 3 | 4 | 5 | 6;
        const heading = HeadingLevel[`HEADING_${level}`];
        return [this.paragraph(this.words(content), place, { heading, ...sideOf(textOf(node)) })];
      }
      case "blockquote":
        return this.blocks(content, { ...place, style: "Quote" });
      case "codeBlock": {
        // Word doesn't break a line at a newline inside a run. "a\nb" therefore becomes a run "a"
        // and a run "b" with a break before it, all in one paragraph so that the shading stays one
        // piece.
        const lines = textOf(node).split("\n");
        const runs = lines.map(
          (text, index) => new TextRun({ text: visible(text), break: index > 0 ? 1 : 0 }),
        );
        return [this.paragraph(runs, { ...place, style: "SourceCode" })];
      }
      case "bulletList":
      case "orderedList":
      case "taskList":
        return this.list(node, place);
      case "table":
        // The place isn't handed on: a table takes the whole room in this.width, and lists in its
        // cells start again at depth 0.
        return this.table(node);
      case "horizontalRule":
        return [
          new Paragraph({
            border: { bottom: { style: BorderStyle.SINGLE, size: 6, color: "D8D2CB", space: 1 } },
          }),
        ];
      case "mathematicsBlock":
        return [this.paragraph([formulaOf(String(attrs.latex ?? ""), true) as ParagraphChild], place)];
      case "youtube":
        // The check only decides whether the block is written at all. The link leads to the
        // address as the document has it, and an address that isn't recognised leaves nothing
        // behind.
        return youtubeEmbedAddress(attrs.src)
          ? [this.paragraph([link(String(attrs.src), [new TextRun(LINKED(String(attrs.src)))])], place)]
          : [];
      case "kivdataBlock":
      case "htmlBlock":
      case "kivwhiteboard":
        return attrs.title ? [this.paragraph([new TextRun(visible(String(attrs.title)))], place)] : [];
      default:
        // An unknown block is looked through, and its children are written in its place. One
        // without content may be an inline node standing among blocks, such as a picture, and gets
        // a paragraph of its own.
        return content ? this.blocks(content, place) : [this.paragraph(this.words([node]), place)];
    }
  }

  /**
   * What is given in more comes last and wins. To-dos rely on this to replace the plain indent
   * with a hanging one.
   */
  private paragraph(children: ParagraphChild[], place: Place, more: IParagraphOptions = {}): Paragraph {
    const { depth = 0, style, alignment } = place;
    return new Paragraph({
      children,
      ...(style && { style }),
      ...(alignment && { alignment }),
      ...(depth > 0 && { indent: { left: depth * STEP } }),
      ...more,
    });
  }

  /**
   * The first paragraph of an item shares the line with its bullet, number or box; the rest
   * follows as blocks one step further in. If the item begins with something else, such as another
   * list, the line stays empty and all the content follows it.
   */
  private list({ type, attrs, content = [] }: DocumentNode, place: Place): (Paragraph | Table)[] {
    const depth = place.depth ?? 0;
    // Only levels 0 to 8 are defined. Lists nested deeper keep the look of the last one, while
    // their further blocks still move in.
    const level = Math.min(depth, MAX_LEVEL);
    // A missing start counts as 1, 2.7 becomes 2, and a negative one or one that is no number
    // becomes 0.
    const start = Math.max(0, Math.trunc(Number(attrs?.start ?? 1)) || 0);
    if (type === "orderedList") this.starts.add(start);
    // lists() builds the same words for its definitions. If the two differ, the items lose their
    // numbers.
    const reference = type === "orderedList" ? `numbers from ${start}` : "bullets";
    const instance = (this.count += 1);

    return content.flatMap((item) => {
      const [first, ...others] = item.content ?? [];
      const isWords = first?.type === "paragraph";
      const within = { ...place, depth: depth + 1 };
      const words = isWords ? this.words(first.content) : [];
      const side = isWords ? sideOf(textOf(first)) : {};
      const box = new CheckBox({
        checked: item.attrs?.checked === true,
        checkedState: CHECKED,
        uncheckedState: OPEN,
      });
      // A to-do has a box in place of a numbering. The first line hangs back by 350, the same as
      // in levels(), so the words line up with those of other lists. wordToHtml knows a to-do by
      // the box at the start of its paragraph.
      const head =
        type === "taskList"
          ? this.paragraph([box, new TextRun(" "), ...words], within, {
              indent: { left: within.depth * STEP, hanging: STEP * 0.7 },
              ...side,
            })
          : new Paragraph({
              children: words,
              numbering: { reference, level, instance },
              ...side,
              ...(place.style && { style: place.style }),
            });
      return [head, ...this.blocks(isWords ? others : item.content, within)];
    });
  }

  private table({ content = [] }: DocumentNode): (Paragraph | Table)[] {
    const rows = content.map((row) => row.content ?? []);
    // The first row tells the number of columns, as no cell from above can reach into it: cells
    // spanning 1 and 2 make 3. A table whose first row is empty or absent isn't written.
    const count = (rows[0] ?? []).reduce((sum, cell) => sum + spanOf(cell, "colspan"), 0);
    if (count === 0) return [];
    // Kept because this.width is overwritten for each cell below. A table inside a cell finds that
    // cell's room here as its own whole.
    const whole = this.width;
    const isDense = count > MANY_COLUMNS;
    const letter = isDense ? 95 : 120;
    const widths = columnWidths(rows, count, { whole, letter, margins: 2 * CELL_MARGIN });
    const columns = columnsOf(rows);
    // True as long as all rows so far are heads. The rows have to be gone through from the top for
    // this to hold.
    let isTop = true;
    const table = new Table({
      width: { size: whole, type: WidthType.DXA },
      columnWidths: widths,
      margins: { top: 60, bottom: 60, left: CELL_MARGIN, right: CELL_MARGIN },
      borders: Object.fromEntries(
        ["top", "bottom", "left", "right", "insideHorizontal", "insideVertical"].map((side) => [side, LINE]),
      ),
      rows: rows.map((cells, row) => {
        // The length is checked because every() is true for a row without cells.
        const isHead = cells.length > 0 && cells.every(({ type }) => type === "tableHeader");
        isTop &&= isHead;
        return new TableRow({
          cantSplit: true,
          // also written as "false" it counts as one for some programs
          ...(isHead && isTop && { tableHeader: true }),
          children: cells.map((cell, at) => {
            // A cell's column isn't its place in the row once a cell from above reaches down
            // beside it.
            const start = columns[row]![at]!;
            // A cell is as wide as all columns it spans: with columns of 1000, 2000 and 3000, one
            // that starts at the second and spans two gets 5000.
            const width = widths
              .slice(start, start + spanOf(cell, "colspan"))
              .reduce((sum, each) => sum + each, 0);
            const isHeader = cell.type === "tableHeader";
            const alignment = ALIGNMENTS[String(cell.attrs?.align)];
            // Set before the cell's blocks are written, since pictures and inner tables read it. A
            // cell of 4513 leaves them 4313.
            this.width = Math.max(MIN_WIDTH, width - 2 * CELL_MARGIN);
            // Put together, the name has to be one of the four table styles in stylesWith, such as
            // "TableHeadingSmall".
            const inner = this.blocks(cell.content, {
              style: `${isHeader ? "TableHeading" : "TableText"}${isDense ? "Small" : ""}`,
              ...(alignment && { alignment }),
            });
            return new TableCell({
              columnSpan: spanOf(cell, "colspan"),
              rowSpan: spanOf(cell, "rowspan"),
              width: { size: width, type: WidthType.DXA },
              ...(isHeader && { shading: { type: ShadingType.CLEAR, fill: "F5F3F0" } }),
              // a cell ends with a paragraph, or the file counts as damaged
              children: inner.at(-1) instanceof Paragraph ? inner : [...inner, new Paragraph({})],
            });
          }),
        });
      }),
    });
    // Without this, everything after the table would be fitted to the room of its last cell.
    this.width = whole;
    // tables that follow each other would grow together
    return [table, new Paragraph({ spacing: { after: 0, line: 120, lineRule: LineRuleType.AUTO } })];
  }

  /**
   * Neighbours with the same target go into one link, so a linked phrase with a bold word in it
   * stays one link rather than three. Nodes without a link are grouped the same way and added as
   * plain runs.
   */
  private words(nodes: readonly DocumentNode[] = []): ParagraphChild[] {
    const children: ParagraphChild[] = [];
    for (let from = 0; from < nodes.length;) {
      const href = linkOf(nodes[from]!);
      let to = from + 1;
      while (to < nodes.length && linkOf(nodes[to]!) === href) to += 1;
      const runs = nodes.slice(from, to).flatMap((node) => this.word(node, href !== undefined));
      if (href === undefined) children.push(...runs);
      else children.push(link(href, runs));
      from = to;
    }
    return children;
  }

  private word({ type, text = "", attrs = {}, marks, content }: DocumentNode, isLinked: boolean) {
    const look = lookOf(marks, isLinked);
    switch (type) {
      case "text":
        // The direction is set on the run as well as on the paragraph, so Arabic words inside an
        // English line still get it.
        return [new TextRun({ ...look, text: visible(text), rightToLeft: isRightToLeft(text) })];
      case "hardBreak":
        return [new TextRun({ break: 1 })];
      case "emoji":
        return [new TextRun({ ...look, text: visible(String(attrs.name ?? "")) })];
      case "mathematics":
      case "math":
        return [formulaOf(String(attrs.latex ?? ""), false) as ParagraphChild];
      case "image":
        return [this.picture(attrs, look)];
      default:
        return this.words(content);
    }
  }

  private picture(
    { fileId, alt, width, height }: Record<string, unknown>,
    look: IRunOptions,
  ): ParagraphChild {
    const picture = this.pictures.get(String(fileId));
    // A picture that isn't in the map leaves its alternative text in its place.
    if (!picture) return new TextRun({ ...look, text: visible(String(alt ?? "")) });
    const ratio = picture.height / picture.width;
    // The width set in the document comes first, then one reckoned from its height, then the
    // picture's own. For 1200 by 600 the ratio is 0.5, so a height of 300 asks for a width of 600.
    const wanted = Number(width) || (Number(height) ? Number(height) / ratio : picture.width);
    // The same picture without a set size wants 1200, but the page has room for about 601.7 and
    // the height would allow 1600. It becomes 602 by 301.
    const shown = Math.min(wanted, this.width / PIXEL, MAX_PICTURE_HEIGHT / ratio);
    const name = String(alt || "");
    return new ImageRun({
      type: picture.type,
      data: picture.data,
      transformation: { width: Math.round(shown), height: Math.max(1, Math.round(shown * ratio)) },
      altText: { name, title: name, description: name },
    });
  }
}

const sideOf = (text: string) => (isRightToLeft(text) ? { bidirectional: true } : {});

const MAX_LEVEL = 8;
/**
 * The left indent is one step more than the level, which is where paragraph() puts the further
 * blocks of an item at that depth.
 */
const levels = (of: (depth: number) => Pick<ILevelsOptions, "format" | "text" | "start">): ILevelsOptions[] =>
  Array.from({ length: MAX_LEVEL + 1 }, (_, level) => ({
    ...of(level),
    level,
    alignment: AlignmentType.LEFT,
    style: {
      paragraph: { indent: { left: (level + 1) * STEP, hanging: STEP * 0.7 }, spacing: { after: 60 } },
    },
  }));

/**
 * The values are code points in hexadecimal, as the library expects them for the signs of a
 * checkbox.
 */
const CHECKED = { value: "2612", font: "MS Gothic" };
const OPEN = { value: "2610", font: "MS Gothic" };
const LINE = { style: BorderStyle.SINGLE, size: 4, color: "CFC8C0" };
const ALIGNMENTS: Record<string, IParagraphOptions["alignment"]> = {
  center: AlignmentType.CENTER,
  right: AlignmentType.RIGHT,
};
const LINKED = (text: string): IRunOptions => ({ text: visible(text), style: "Hyperlink" });

/**
 * The address ends up in XML just as the words do, so it is cleared of the same signs.
 */
const link = (href: string, children: ParagraphChild[]) =>
  new ExternalHyperlink({ link: visible(href), children });

/**
 * A mark whose target isLinkTarget refuses counts as no link, and its words are written plainly.
 */
function linkOf({ marks }: DocumentNode): string | undefined {
  const href = marks?.find(({ type }) => type === "link")?.attrs?.href;
  return isLinkTarget(href) ? href : undefined;
}

/**
 * Marks go by two names for bold and italic, and either is taken. A highlight without a usable
 * colour gets a yellow one. A run has only one character style, so code inside a link looks like
 * code, though it still leads somewhere.
 */
function lookOf(marks: DocumentMark[] = [], isLinked: boolean): IRunOptions {
  const find = (...names: string[]) => marks.find(({ type }) => names.includes(type));
  const color = hexOf(find("textStyle")?.attrs?.color);
  const marked = find("highlight");
  const fill = marked && (hexOf(marked.attrs?.color) ?? "FFF0A8");
  return {
    ...(find("bold", "strong") && { bold: true }),
    ...(find("italic", "em") && { italics: true }),
    ...(find("strike") && { strike: true }),
    ...(find("underline") && { underline: {} }),
    ...(color && { color }),
    ...(fill && { shading: { type: ShadingType.CLEAR, fill } }),
    ...(find("code") ? { style: "VerbatimChar" } : isLinked && { style: "Hyperlink" }),
  };
}

/** A colour in six digits, the only ones that Word knows. */
function hexOf(color: unknown): string | undefined {
  const text = String(color ?? "").trim();
  // "#abc" becomes AABBCC. A fourth digit, or a seventh and eighth, stands for transparency and is
  // dropped.
  const [, short, long] = /^#(?:([\da-f]{3})[\da-f]?|([\da-f]{6})(?:[\da-f]{2})?)$/i.exec(text) ?? [];
  if (long) return long.toUpperCase();
  if (short)
    return [...short]
      .map((digit) => digit + digit)
      .join("")
      .toUpperCase();
  // "rgb(255, 0, 16)" becomes FF0010, and a channel above 255 counts as 255. Transparency is
  // passed over here too. Colours by name or in per cent give undefined, and the run keeps its
  // usual colour.
  const [, ...channels] = /^rgba?\(\s*(\d+)[\s,]+(\d+)[\s,]+(\d+)/i.exec(text) ?? [];
  if (channels.length === 0) return undefined;
  return channels
    .map((value) => Math.min(255, Number(value)).toString(16).padStart(2, "0"))
    .join("")
    .toUpperCase();
}

/** Signs that XML can't hold would make the whole file unreadable. */
const visible = (text: string) => text.toWellFormed().replace(/[^\P{Cc}\t\n\r]|\ufffe|\uffff/gu, "");
