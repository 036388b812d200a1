/*
 * Turns the XML of a table on a slide into the fields of a table here, with its size, cells,
 * borders and colours. The style that the table names is looked up once and gives a function that
 * tells a cell's look by its row and column. Each cell then lays its own fill, lines and words
 * over that look. Row heights come last, since they need the finished cells. Styles come either
 * from the file's own list or from a few built-in ids, and both kinds hand on words as a list of
 * styles, so that readText treats them like any other.
 */
import type { BorderSide, SlideCellStyle, SlideOutline, TableBorders } from "#protocol/slides/model.ts";
import { emuToPx, ptToPx, pxToPt, roundTo } from "#protocol/slides/units.ts";
import { wordsOfHtml } from "#protocol/slides/words.ts";
import { colorIn, plainKey } from "./colors.ts";
import { fillNode, readFill, readOutline } from "./fills.ts";
import { boxFields, type Frame } from "./frames.ts";
import type { Fields } from "./shapes.ts";
import { ANCHORS } from "./textBoxes.ts";
import { hrefOf, type Surroundings } from "./surroundings.ts";
import { LINE_HEIGHT, readText } from "./text.ts";
import { child, children, isOn, numberOf, textOf, type XmlNode } from "./xml.ts";

export async function readTable(table: XmlNode, frame: Frame, around: Surroundings): Promise<Fields> {
  const about = child(table, "tblPr");
  const rows = children(table, "tr");
  const style = await styleOf(about, around);
  // The grid says how many columns there are, and the style needs that number to find the last
  // one.
  const place = { rows: rows.length, columns: children(child(table, "tblGrid"), "gridCol").length };
  const data: Fields[][] = [];
  for (const [row, node] of rows.entries()) {
    const cells: Fields[] = [];
    // A cell's column is its place among the row's cells. Cells beneath a merged one are therefore
    // read and kept as well, or those after them would get the look of another column.
    for (const [column, cell] of children(node, "tc").entries())
      cells.push(await readCell(cell, style?.at(row, column, place), around));
    data.push(cells);
  }
  // a row is at least as high as its words
  const heights = rows.map((row, at) =>
    roundTo(Math.max(emuToPx(numberOf(row, "h") ?? 0), ...data[at]!.map(leastHeight))),
  );
  const height = sumOf(heights);
  // a table is as wide as its columns, whatever its frame says
  const columns = children(child(table, "tblGrid"), "gridCol").map((each) => numberOf(each, "w") ?? 0);
  // Without widths in the grid the sum is 0: the frame's width stands in, and colWidths is left
  // out, which also avoids dividing by zero. Widths of 3,000,000 and 1,000,000 give shares of 0.75
  // and 0.25.
  const width = emuToPx(sumOf(columns));
  return {
    type: "table",
    ...boxFields({ ...frame, width: width || frame.width, height: height || frame.height }),
    data,
    ...(width > 0 && { colWidths: columns.map((each) => each / sumOf(columns)) }),
    rowHeights: heights,
    cellMinHeight: 10,
    borders: style?.borders ?? Object.fromEntries(SIDES.map((side) => [side, NO_LINE])),
    ...(style?.theme && { theme: style.theme }),
  };
}

/** Files for other programs take a border's width as points. */
const borderOf = (outline: SlideOutline | undefined): BorderSide =>
  outline ? { ...outline, width: roundTo(pxToPt(outline.width), 2) } : NO_LINE;

/**
 * Gives the least height of a cell in pixels, from letters in points and padding already in
 * pixels. At 96 pixels to the inch, two lines of 18 points with the standard padding need 2 × 24 ×
 * 1.2 + 4.8 + 4.8 = 67.2.
 */
function leastHeight({ text, rowspan, style }: Fields): number {
  // The words of a cell that spans rows have room in all of these, so they mustn't stretch the
  // first one. A span of 0 marks a cell that is covered from above.
  if (rowspan !== undefined && rowspan !== 1) return 0;
  const { fontSize = 0, padding = {} } = style as SlideCellStyle;
  // Only breaks within the text count, not lines that wrap at the column's width.
  const lines = String(text).split("\n").length;
  return lines * ptToPx(fontSize) * LINE_HEIGHT + (padding.paddingTop ?? 0) + (padding.paddingBottom ?? 0);
}

const SIDES = ["top", "right", "bottom", "left", "insideH", "insideV"];
/** A border that isn't drawn. Without one, a table of ours draws lines of its own. */
const NO_LINE: BorderSide = { style: "solid", width: 0, color: "#000000" };

const sumOf = (sizes: readonly number[]) => sizes.reduce((sum, size) => sum + size, 0);

const LINES = { lnL: "left", lnR: "right", lnT: "top", lnB: "bottom" } as const;

/**
 * Reads one cell, with `styled` as the look that its own settings lie over. Cells covered by a
 * merge get a span of 0, which leastHeight relies on for rows.
 */
async function readCell(cell: XmlNode, styled: CellLook | undefined, around: Surroundings): Promise<Fields> {
  // what lies beneath a merged cell
  const spans = {
    ...(isOn(textOf(cell, "hMerge")) ? { colspan: 0 } : { colspan: numberOf(cell, "gridSpan") }),
    ...(isOn(textOf(cell, "vMerge")) ? { rowspan: 0 } : { rowspan: numberOf(cell, "rowSpan") }),
  };
  const about = child(cell, "tcPr");
  // The table style stands between the deck's default text and the cell's own list, as later lists
  // count more in readText.
  const styledWords = styled?.words ? [styled.words] : [];
  const { html, look, align, hasWords } = readText(child(cell, "txBody"), {
    palette: around.palette,
    fonts: around.theme.fonts,
    styles: [around.defaultText, ...styledWords, child(cell, "txBody/lstStyle")],
    href: (link) => hrefOf(link, around),
  });
  // Any fill of the cell's own shuts out the style's, even one that yields no colour: the cell
  // then has no background. Of a gradient, the first stop may stand in.
  const own = fillNode(about);
  const { color: fill } = await readFill(own, around);
  // a cell has one colour
  const background = own ? (fill ?? colorIn(child(own, "gsLst/gs"), around.palette)) : styled?.fill;
  // Starts from the style's sides, so that a side the cell says nothing about keeps its line.
  const borders: TableBorders = { ...styled?.borders };
  for (const [name, side] of Object.entries(LINES)) {
    const line = child(about, name);
    // A line that is named but yields no outline becomes NO_LINE, and so hides the style's line on
    // that side.
    if (line) borders[side] = borderOf(readOutline(line, undefined, around));
  }
  // Margins are in EMU, 914,400 to the inch, so the standard ones are 0.05 inches above and below
  // and 0.1 at the sides. A margin of 0 that the file states is kept.
  const inset = (name: string, standard: number) => roundTo(emuToPx(numberOf(about, name) ?? standard), 2);
  const style: SlideCellStyle = {
    color: look.color,
    ...(look.colorKey && { colorThemeKey: look.colorKey }),
    ...(background && { bgColor: background.color }),
    ...(plainKey(background) && { bgColorThemeKey: plainKey(background)! }),
    fontSize: roundTo(look.size, 2),
    ...(look.font && { fontName: look.font }),
    align,
    verticalAlign: ANCHORS[textOf(about, "anchor") ?? ""] ?? "top",
    padding: {
      paddingTop: inset("marT", 45_720),
      paddingRight: inset("marR", 91_440),
      paddingBottom: inset("marB", 45_720),
      paddingLeft: inset("marL", 91_440),
    },
    ...(Object.keys(borders).length > 0 && { cellBorders: borders }),
  };
  return { text: wordsOfHtml(html), ...(hasWords && { richText: html }), ...spans, style };
}

// ---- Styles that tables name

interface CellLook {
  fill?: NonNullable<ReturnType<typeof colorIn>>;
  /** The look of the cell's words, as a list of styles. */
  words?: XmlNode;
  borders?: TableBorders;
}

/**
 * What is known of a table's style. Only built-in styles set `borders` or `theme`; one described
 * in the file gives its lines cell by cell through `at`, whose rows and columns count from 0.
 */
interface TableStyle {
  borders?: Fields;
  theme?: Fields;
  at: (row: number, column: number, size: { rows: number; columns: number }) => CellLook | undefined;
}

/** Office programs know these without the file saying how they look. */
const ACCENTS: Readonly<Record<string, string>> = {
  "{5C22544A-7EE6-4342-B048-85BDC9FD1C3A}": "accent1",
  "{21E4AEA4-8DFA-4A89-87EB-49C32662AFE0}": "accent2",
  "{F5AB1C69-6EDB-4FF4-983F-18BD219EF322}": "accent3",
  "{00A15C55-8517-42AA-B614-E9B94910E393}": "accent4",
  "{7DF18680-E054-41AD-8BC1-D1AEF772440D}": "accent5",
  "{93296810-A885-4BE3-A3E7-6D5BEEA58F35}": "accent6",
  "{073A0DAA-6AF3-43AB-8588-CEC1D06C72B9}": "tx1",
};
const WITH_GRID = "{5940675A-B579-460E-94D1-54222C63F5DA}";

/**
 * Finds the style by its id: first in the file's list, then among the built-in ones. Without an id
 * there is none, and readTable draws no lines.
 */
async function styleOf(about: XmlNode | undefined, around: Surroundings): Promise<TableStyle | undefined> {
  const id = child(about, "tableStyleId")?.text.trim();
  if (!about || !id) return undefined;
  const on = (name: string) => isOn(textOf(about, name));
  const styles = await around.parts.readShared("ppt/tableStyles.xml");
  const said = children(styles?.xml, "tblStyle").find((each) => textOf(each, "styleId") === id);
  if (said) return { at: (row, column, size) => lookAt(said, { row, column, ...size, on }, around) };

  const accent = around.palette.get(ACCENTS[id] ?? "");
  const line = (color: string): Fields =>
    Object.fromEntries(SIDES.map((side) => [side, { ...NO_LINE, width: 1, color }]));
  // An id without an accent colour fills no cell. The one with a grid still gets lines in the text
  // colour, and for others readTable falls back to no lines.
  if (!accent)
    return { ...(id === WITH_GRID && { borders: line(around.palette.get("tx1")!) }), at: () => undefined };
  // The table's theme calls these flags by other names than the file does.
  const flags = { headerRow: "firstRow", footerRow: "lastRow", headerCol: "firstCol", lastCol: "lastCol" };
  const theme = Object.fromEntries(Object.entries(flags).map(([name, flag]) => [name, on(flag)]));
  // the paler rows of these styles are tinted, too
  const tinted = (share: string) =>
    colorIn(
      node("solidFill", {}, [node("schemeClr", { val: ACCENTS[id]! }, [node("tint", { val: share }, [])])]),
      around.palette,
    )!;
  return {
    borders: line(around.palette.get("bg1")!),
    theme: { color: accent, ...theme },
    at(row, column, { rows, columns }) {
      const isHead =
        (on("firstRow") && row === 0) ||
        (on("lastRow") && row === rows - 1) ||
        (on("firstCol") && column === 0) ||
        (on("lastCol") && column === columns - 1);
      if (isHead)
        return {
          fill: colorIn(
            node("solidFill", {}, [node("schemeClr", { val: ACCENTS[id]! }, [])]),
            around.palette,
          )!,
          words: HEAD,
        };
      // Bands are counted from below the head row: with one, row 1 is darker and row 2 paler;
      // without one, row 0 is darker. If bands are off, all of these rows are paler.
      const isDarker = on("bandRow") && (row - (on("firstRow") ? 1 : 0)) % 2 === 0;
      return { fill: tinted(isDarker ? "40000" : "20000") };
    },
  };
}

/**
 * Builds a node like those read from a file, so that colorIn and readText can work on looks made
 * here.
 */
const node = (name: string, attributes: Record<string, string>, inner: XmlNode[]): XmlNode => ({
  name,
  attributes,
  children: inner,
  text: "",
});
/**
 * Wraps a look of words as a list of styles. readText falls back to `defPPr` for levels without an
 * entry, so the look holds at any level. Without a color there is no fill node, and the color from
 * earlier lists stays.
 */
const words = (attributes: Record<string, string>, color: XmlNode[]): XmlNode =>
  node("lstStyle", {}, [
    node("defPPr", {}, [node("defRPr", attributes, color.length > 0 ? [node("solidFill", {}, color)] : [])]),
  ]);
const HEAD = words({ b: "1" }, [node("schemeClr", { val: "bg1" }, [])]);

interface CellPlace {
  row: number;
  column: number;
  rows: number;
  columns: number;
  on: (flag: string) => boolean;
}

/** Which pieces of a style a cell gets: what comes later counts more. */
function lookAt(
  style: XmlNode,
  { row, column, rows, columns, on }: CellPlace,
  around: Surroundings,
): CellLook {
  const [firstRow, firstColumn] = [on("firstRow") ? 1 : 0, on("firstCol") ? 1 : 0];
  // Names the band of a row or column, counted from the first one after the head: with a head row,
  // row 1 is in band1 and row 2 in band2.
  const band = (at: number, first: number) => ((at - first) % 2 === 0 ? "band1" : "band2");
  // Runs from the weakest piece to the strongest, so a corner cell in both the first row and the
  // first column follows the row where the two differ. Pieces that are switched off are `false`
  // and change nothing.
  const names = [
    "wholeTbl",
    on("bandCol") && `${band(column, firstColumn)}V`,
    on("bandRow") && `${band(row, firstRow)}H`,
    on("lastCol") && column === columns - 1 && "lastCol",
    on("firstCol") && column === 0 && "firstCol",
    on("lastRow") && row === rows - 1 && "lastRow",
    on("firstRow") && row === 0 && "firstRow",
  ];
  const look: CellLook = {};
  const looks: Record<string, string> = {};
  let color: XmlNode[] = [];
  for (const name of names) {
    const piece = name ? child(style, name) : undefined;
    const fill = colorIn(child(piece, "tcStyle/fill/solidFill"), around.palette);
    if (fill) look.fill = fill;
    const text = child(piece, "tcTxStyle");
    // A flag that is turned off is kept as "0", since leaving it out would let bold or italic from
    // a weaker list through.
    for (const flag of ["b", "i"]) if (textOf(text, flag)) looks[flag] = isOn(textOf(text, flag)) ? "1" : "0";
    const said = text?.children.filter((each) => each.name.endsWith("Clr")) ?? [];
    if (said.length > 0) color = said;
    const lines = child(piece, "tcStyle/tcBdr");
    const isEdge = {
      top: row === 0,
      bottom: row === rows - 1,
      left: column === 0,
      right: column === columns - 1,
    };
    for (const side of ["top", "bottom", "left", "right"] as const) {
      const inner = side === "top" || side === "bottom" ? "insideH" : "insideV";
      // For the whole table, a side within it takes the line between cells: in the middle row of
      // three, top and bottom both come from `insideH`. Other pieces are asked for the side
      // itself.
      const line = child(lines, name !== "wholeTbl" || isEdge[side] ? side : inner);
      const outline = line && readOutline(child(line, "ln"), child(line, "lnRef"), around);
      // A side that a piece doesn't name keeps the line of a weaker piece, while one named without
      // an outline clears it.
      if (line) look.borders = { ...look.borders, [side]: borderOf(outline) };
    }
  }
  return { ...look, words: words(looks, color) };
}
