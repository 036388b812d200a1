/*
 * Turns the HTML of a table's cell into one flat list of text runs. tableCellRichText splits the
 * cell into paragraphs, with lists flattened to one entry for each item, and cellParagraphRuns
 * collects the runs of each. Styles are handed down the tree by styleWithin, which makes a new
 * object at every element. Paragraphs exist only through their runs: the first run carries
 * alignment, spacing and bullet, and the last one carries the break.
 */
import { cssColorToHex, toPptxColor } from "./colors.ts";
import { resolveAnchorLink } from "./common.ts";
import type { PptxExportContext } from "./context.ts";
import {
  type Alignment,
  alignmentOf,
  cssFontSizeToPt,
  firstFontFamily,
  fontSizeAttrToPt,
  isBold,
  isElement,
  isText,
  orderedListNumberTypes,
  parseHtml,
} from "./htmlStyles.ts";
import { bulletOf, isList, itemsOf } from "./text.ts";
import type { Bullet, RunOptions, TextRun } from "./writer/settings.ts";

export interface CellText {
  runs: TextRun[];
  /** Of the first paragraph that says one. */
  firstParagraphAlign: Alignment | undefined;
}

/**
 * One paragraph to be written. The level counts from 0 for an outer list and is also 0 for plain
 * text.
 */
interface Entry {
  node: Node;
  bullet?: Bullet | undefined;
  level: number;
}

/** The words of a table's cell; nothing for none, or what can't be read. */
export function tableCellRichText(html: string, context: PptxExportContext): CellText | undefined {
  if (!html) return undefined;
  // Blank text between blocks would otherwise become empty paragraphs.
  const entries = [...parseHtml(html).childNodes]
    .filter((node) => !isText(node) || node.data.trim())
    .flatMap((node): Entry[] =>
      isElement(node) && isList(node) ? flattenCellList(node, 0) : [{ node, level: 0 }],
    );
  if (entries.length === 0) return undefined;
  let firstParagraphAlign: Alignment | undefined;
  const runs = entries.flatMap(({ node, bullet, level }, at) => {
    const style = isElement(node) ? node.style : undefined;
    const align = alignmentOf(style?.textAlign);
    firstParagraphAlign ??= align;
    // Only a plain number counts as a multiple: "1.5" is taken, while "24px" and an empty value
    // give NaN, which fails both comparisons below.
    const spacing = Number(style?.lineHeight || NaN);
    const options: RunOptions = {
      align,
      lineSpacingMultiple: spacing > 0 && spacing <= 9.99 ? spacing : undefined,
      bullet,
      indentLevel: level || undefined,
    };
    const words = cellParagraphRuns(node, context);
    // A paragraph without words gets an empty run, since its settings and its break need one to
    // sit on.
    const written = words.length > 0 ? words : [{ text: "", options: {} }];
    // The last paragraph gets no break, which would add an empty line to the cell.
    const breakLine = at < entries.length - 1 || undefined;
    // Of three runs, the first gets the paragraph's options and the third the break; a single run
    // gets both.
    return written.map((run, place) => ({
      ...run,
      options: {
        ...(place === 0 && options),
        ...run.options,
        ...(place === written.length - 1 && { breakLine }),
      },
    }));
  });
  return { runs, firstParagraphAlign };
}

/**
 * Goes down into nested lists, each with a bullet or numbering of its own.
 */
function flattenCellList(list: HTMLElement, level: number): Entry[] {
  const isNumbered = list.tagName === "OL";
  const bullet = bulletOf({
    kind: isNumbered ? "number" : "bullet",
    numbering: isNumbered ? orderedListNumberTypes(list.getAttribute("type")) : undefined,
    bulletChar: list.getAttribute("data-bullet-char") ?? undefined,
  });
  // An item comes before the lists inside it: A with a nested B gives A at level 0, then B at
  // level 1.
  return itemsOf(list).flatMap((node) => [
    { node, bullet, level },
    ...([...node.children] as HTMLElement[])
      .filter(isList)
      .flatMap((nested) => flattenCellList(nested, level + 1)),
  ]);
}

function cellParagraphRuns(node: Node, context: PptxExportContext): TextRun[] {
  const runs = new Array<TextRun>();
  walkCellRuns(node, {}, runs, context, true);
  return runs;
}

function walkCellRuns(
  node: Node,
  style: RunOptions,
  runs: TextRun[],
  context: PptxExportContext,
  isTop = false,
): void {
  if (isText(node)) {
    // Line ends in the source are only spaces in HTML; real breaks come from BR.
    const text = node.data.replace(/[\r\n]+/g, " ");
    if (text) runs.push({ text, options: { ...style } });
  } else if (isElement(node)) {
    // A break within the paragraph, not the end of it, so it is a run of its own.
    if (node.tagName === "BR") runs.push({ text: "", isLineBreak: true, options: { ...style } });
    else if (isTop || !isList(node)) {
      // Nested lists are skipped, as flattenCellList has made entries of them and their words
      // would appear twice. The node that the walk starts from is let through whatever it is.
      const within = styleWithin(node, style, context);
      for (const child of node.childNodes) walkCellRuns(child, within, runs, context);
    }
  }
}

function styleWithin(element: HTMLElement, inherited: RunOptions, context: PptxExportContext): RunOptions {
  const { tagName: tag, style } = element;
  // The decoration may be said in either property, so both are searched.
  const decoration = `${style.textDecoration} ${style.textDecorationLine}`;
  // The old attributes of FONT count only where the style says nothing.
  const isFont = tag === "FONT";
  const color = cssColorToHex(style.color || (isFont ? (element.getAttribute("color") ?? "") : ""));
  const face = firstFontFamily(style.fontFamily || (isFont ? element.getAttribute("face") : ""));
  const size =
    cssFontSizeToPt(style.fontSize) ?? (isFont ? fontSizeAttrToPt(element.getAttribute("size")) : undefined);
  const link = tag === "A" ? resolveAnchorLink(element.getAttribute("href") ?? "", context) : undefined;
  // Later lines win. A link sets isColoredLink to false even if the anchor has a colour, and a
  // coloured element inside the anchor sets it to true again for its own words.
  return {
    ...inherited,
    ...((/^(?:B|STRONG)$/.test(tag) || isBold(style.fontWeight)) && { bold: true }),
    ...((/^(?:I|EM)$/.test(tag) || style.fontStyle === "italic") && { italic: true }),
    ...((tag === "U" || decoration.includes("underline")) && { underline: "sng" }),
    ...((/^(?:S|DEL|STRIKE)$/.test(tag) || decoration.includes("line-through")) && { strike: "sngStrike" }),
    ...(color && { color: toPptxColor(color), isColoredLink: true }),
    ...(size && { fontSize: size }),
    ...(face && { fontFace: face }),
    ...(link && { hyperlink: link, isColoredLink: false }),
  };
}
