/*
 * Turns the HTML of a text element into the runs that a slide's addText takes. The parsed tree is
 * walked twice over: collectParagraphs and collectListItem find the paragraphs and their places in
 * lists, then walkTextRuns goes through the inside of each paragraph and makes one run for each
 * text node or line break. Lists and looks travel downwards as plain objects, ListPlace and Style,
 * made anew at each step, so siblings do not affect each other. At the end textRunsFromHtml
 * flattens the paragraphs into one row of runs, where the first run of a paragraph also carries
 * the paragraph's settings and the last one its line break.
 */
import type { SlideColumns, SlideTextElement } from "#protocol/slides/model.ts";
import { PAGE_NUMBER_MARK } from "#protocol/slides/text.ts";
import { pxToInch, pxToPt } from "#protocol/slides/units.ts";
import { normalizeThemeColorKey } from "#protocol/slides/themeColors.ts";
import { colorAlpha, cssColorToHex, fillWithAlpha, runColor, toPptxColor } from "./colors.ts";
import { objectSettings, outlineOf, resolveAnchorLink, shadowOf } from "./common.ts";
import type { PptxExportContext } from "./context.ts";
import {
  alignmentOf,
  cssFontSizeToPt,
  cssLengthToPt,
  cssLengthToPx,
  fontSizeAttrToPt,
  isBold,
  isElement,
  isText,
  normalizeFontFace,
  orderedListNumberTypes,
  parseHtml,
} from "./htmlStyles.ts";
import type { Bullet, Hyperlink, RunOptions, TextRun } from "./writer/settings.ts";
import type { SlidePart } from "./writer/slidePart.ts";

/** What holds for letters of which the text itself says nothing. */
export type TextDefaults = Partial<
  Pick<
    SlideTextElement,
    | "defaultFontName"
    | "defaultFontSize"
    | "defaultColor"
    | "defaultColorThemeKey"
    | "defaultFontWeight"
    | "defaultTextAlign"
    | "lineHeight"
    | "paragraphSpace"
    | "wordSpace"
  >
>;

const MARGIN = { top: 3.6, right: 7.2, bottom: 3.6, left: 7.2 };

/**
 * The element is passed twice to textRunsFromHtml, once for its content and once as the defaults,
 * because it has the fields of TextDefaults itself.
 */
export function exportTextElement(
  slide: SlidePart,
  element: SlideTextElement,
  context: PptxExportContext,
): void {
  const { fill, autoFit, verticalAlign, vertical, textType } = element;
  // The element's margin is laid over the standard one side by side, so an element that names only
  // left keeps the other three. The list handed on runs top, right, bottom, left.
  const { top, right, bottom, left } = { ...MARGIN, ...element.margin };
  slide.addText(textRunsFromHtml(element.content, element, context), {
    ...objectSettings(element, context),
    margin: [top, right, bottom, left],
    anchor: verticalAlign ?? "top",
    fit: autoFit,
    scale: autoFit === "shrink" ? context.options.textScaleOf?.(element.id) : undefined,
    fill: fillWithAlpha(fill),
    line: outlineOf(element.outline),
    shadow: shadowOf(element.shadow),
    isVertical: vertical,
    columns: columnsOf(element),
    placeholder: textType === "title" ? "title" : undefined,
  });
}

/**
 * A missing count or a count of 0 means no column setting at all, and then the gap is dropped too.
 * The gap comes in pixels and leaves in inches.
 */
export const columnsOf = ({ columns, columnGap = 0 }: SlideColumns) =>
  columns ? { count: columns, gap: pxToInch(columnGap) } : undefined;

/**
 * In points. It stands in for a missing defaultFontSize both in the letters and in the lengths of
 * lists, so that these keep their proportion.
 */
const DEFAULT_SIZE = 10.5;

/**
 * A paragraph's settings are kept apart from its runs until textRunsFromHtml merges them, since a
 * paragraph may turn out to have no run that could carry them.
 */
interface Paragraph {
  options: RunOptions;
  runs: TextRun[];
}

/** Words of which each has its looks; the first one of a paragraph also has those of the paragraph. */
export function textRunsFromHtml(
  html: string | undefined,
  defaults: TextDefaults,
  context: PptxExportContext,
): TextRun[] {
  const paragraphs = new Array<Paragraph>();
  // The empty place means "in no list": paragraphs found under it get neither a mark nor a list
  // margin.
  if (html) collectParagraphs(parseHtml(html), paragraphs, defaults, context, {});
  // The result has at least one run, even for missing HTML or HTML without words.
  if (paragraphs.length === 0) return [{ text: "", options: {} }];
  // Below the last paragraph nothing follows that it should be kept away from. The options belong
  // to this call alone, so they may be changed in place.
  delete paragraphs.at(-1)!.options.spaceAfter;
  return paragraphs.flatMap(({ options, runs }, at) => {
    // For two paragraphs with the runs a, b and c, breakLine is true on b, absent on a, and
    // undefined on c, which ends the text.
    const breakLine = at < paragraphs.length - 1 || undefined;
    // A paragraph without runs gets an empty one, or its settings and its line break would be lost
    // and the lines below would move up.
    const written = runs.length > 0 ? runs : [{ text: "", options: {} }];
    return written.map((run, place) => ({
      ...run,
      options: {
        ...(place === 0 ? withDefaults(run.options, options) : run.options),
        ...(place === written.length - 1 && { breakLine }),
      },
    }));
  });
}

/** A run's settings with defaults. Whatever the run says itself counts, also when that is "no". */
function withDefaults(own: RunOptions, defaults: RunOptions): RunOptions {
  // Entries that are undefined must go before the spread, as they would wipe out the defaults. An
  // own bold of undefined over a default of true gives true, while an own false stays false.
  const said = Object.entries(own).filter(([, value]) => value !== undefined);
  return { ...defaults, ...Object.fromEntries(said) };
}

/** The list in which a paragraph stands. */
interface ListPlace {
  /**
   * Missing for paragraphs outside lists and for the later paragraphs of a point, which then get
   * no bullet or number.
   */
  kind?: "bullet" | "number";
  level?: number;
  /**
   * Handed down through lists that name no type themselves, also through a bullet list that lies
   * between two numbered ones.
   */
  numbering?: string | undefined;
  startAt?: number | undefined;
  bulletChar?: string | undefined;
  /** The way from the box's edge to its words in points, and from there back to what marks them. */
  margin?: number;
  /**
   * At most as long as the list's own inset, so the mark does not stand further left than the list
   * begins.
   */
  hanging?: number;
  /** Whether the paragraph stands below the first one of a point. */
  isWithin?: boolean;
}

/**
 * Adds to the given array in document order. Elements that are neither P nor a list are only
 * passed through, with the same place, so paragraphs in nested wrappers are found as well.
 */
function collectParagraphs(
  node: Node,
  paragraphs: Paragraph[],
  defaults: TextDefaults,
  context: PptxExportContext,
  place: ListPlace,
): void {
  for (const child of node.childNodes) {
    if (isText(child)) {
      const text = child.data;
      // Words that stand outside a P become a paragraph of their own with the default look. Blank
      // text, such as the line ends between two tags, would otherwise show up as empty paragraphs.
      if (text.trim()) paragraphs.push({ options: {}, runs: [{ text, options: defaultLook(defaults) }] });
    } else if (!isElement(child)) continue;
    else if (child.tagName === "P") paragraphs.push(paragraphOf(child, defaults, context, place));
    else if (isList(child)) {
      // Lists met here are outermost ones, as the place does not change on the way down. Deeper
      // lists are handled by collectListItem, which raises the level.
      const inner = listPlace(child, { level: place.level ?? 0 }, defaults);
      for (const item of itemsOf(child)) collectListItem(item, paragraphs, defaults, context, inner);
    } else collectParagraphs(child, paragraphs, defaults, context, place);
  }
}

const isList = ({ tagName }: Element): boolean => tagName === "UL" || tagName === "OL";
/**
 * Only direct children count, so the items of a nested list are not taken for items of the outer
 * one.
 */
const itemsOf = (list: Element): HTMLElement[] =>
  [...list.children].filter((child): child is HTMLElement => child.tagName === "LI");

/** How far lists are moved in on the page, as a share of the letters' size. */
const LIST_INDENT = 1.5;
/** And as far as a bullet stands before its words, as a share of the letters' size. */
const BULLET_ROOM = 0.75;

/**
 * Works out what the items of one list share. All lengths are in points and measured by the
 * default letter size, not by the size of the letters within the list.
 */
function listPlace(list: HTMLElement, outer: ListPlace, { defaultFontSize }: TextDefaults): ListPlace {
  const level = outer.level ?? 0;
  const size = defaultFontSize ?? DEFAULT_SIZE;
  // The list's own padding wins. Without it, letters of 20 points give an inset of 30.
  const inset = cssLengthToPt(list.style.paddingLeft) ?? LIST_INDENT * size;
  // A bullet list without the attribute counts as narrow too. Another character may be wider and
  // gets the same room as a number.
  const isNarrow = list.tagName === "UL" && /^[•◦▪–-]?$/.test(list.getAttribute("data-bullet-char") ?? "");
  // With letters of 20 points and no padding, a narrow bullet hangs 15 and a number 30 points. A
  // padding of 10 points cuts both down to 10. Margins add up over the levels: a second list
  // within the first one has 60.
  const lengths = {
    hanging: Math.min(inset, (isNarrow ? BULLET_ROOM : LIST_INDENT) * size),
    margin: (outer.margin ?? 0) + inset,
  };
  if (list.tagName === "UL")
    return {
      kind: "bullet",
      level,
      ...lengths,
      numbering: outer.numbering,
      bulletChar: list.getAttribute("data-bullet-char") ?? outer.bulletChar,
    };
  const type = list.getAttribute("type");
  // Only whole numbers above 1 are passed on. A missing start, 0, a negative number, 2.5 or a word
  // all leave startAt undefined, and the numbering begins as usual.
  const startAt = Number(list.getAttribute("start") ?? 1);
  return {
    kind: "number",
    level,
    ...lengths,
    numbering: type === null ? outer.numbering : orderedListNumberTypes(type),
    startAt: startAt > 1 && Number.isInteger(startAt) ? startAt : undefined,
  };
}

/**
 * Takes the paragraphs and nested lists of one item in order. Wrappers that hold blocks are
 * entered with the same place, and other children do not count as content of their own.
 */
function collectListItem(
  item: HTMLElement,
  paragraphs: Paragraph[],
  defaults: TextDefaults,
  context: PptxExportContext,
  place: ListPlace,
): void {
  // Becomes true after the first child that was taken, be it a paragraph, a nested list or a
  // wrapper. From then on paragraphs count as continuing the point.
  let hasOwn = false;
  const add = (element: HTMLElement) => {
    // only the first one has the mark, and the numbers count on behind those that stand further in
    const { level = 0, margin = 0 } = place;
    // Later paragraphs keep the margin but have no hanging, so their lines start right below the
    // words of the first one and not below its mark.
    const own = hasOwn ? { level: level + 1, margin, isWithin: true } : place;
    paragraphs.push(paragraphOf(element, defaults, context, own));
  };
  for (const child of item.children as HTMLCollectionOf<HTMLElement>) {
    if (child.tagName === "P") add(child);
    else if (isList(child)) {
      // The whole place goes along, and not just the level as for outermost lists, because
      // listPlace adds the new inset to the outer margin and passes on numbering and bullet
      // character.
      const inner = listPlace(child, { ...place, level: (place.level ?? 0) + 1 }, defaults);
      for (const nested of itemsOf(child)) collectListItem(nested, paragraphs, defaults, context, inner);
    } else if (child.querySelector("p, ul, ol"))
      // it says how all within it looks
      collectListItem(child, paragraphs, defaults, context, place);
    else continue;
    hasOwn = true;
  }
  // An item with nothing but words and inline elements is itself the paragraph.
  if (!hasOwn) add(item);
}

/** Signs that nobody sees, around words that run from right to left. */
const FROM_RIGHT = "\u2067";
/**
 * U+2069 closes the isolate that U+2067 opens. The pattern is bound to the end, so a closing sign
 * in the middle of the last run stays.
 */
const AS_BEFORE = /\u2069$/;

function paragraphOf(
  element: HTMLElement,
  defaults: TextDefaults,
  context: PptxExportContext,
  place: ListPlace,
): Paragraph {
  const options = paragraphOptions(element, defaults, place);
  const runs = paragraphRuns(element, defaults, context);
  const [first, last] = [runs[0], runs.at(-1)];
  // Only the very start of the first run decides. A paragraph without runs also leaves here, which
  // is why last surely exists below.
  if (!first?.text.startsWith(FROM_RIGHT)) return { options, runs };
  // files say it of the paragraph
  first.text = first.text.slice(FROM_RIGHT.length);
  // With a single run, first and last are the same object. The opening sign is already off by
  // then, and this takes the closing one from what is left.
  last!.text = last!.text.replace(AS_BEFORE, "");
  return { options: { ...options, isFromRight: true }, runs };
}

const colorOf = ({ defaultColor, defaultColorThemeKey }: TextDefaults) =>
  runColor(defaultColor, normalizeThemeColorKey(defaultColorThemeKey));

/**
 * Bold is undefined rather than false when the weight is not bold, so it reads as "nothing said".
 */
const defaultLook = (defaults: TextDefaults): RunOptions => ({
  fontSize: defaults.defaultFontSize ?? DEFAULT_SIZE,
  fontFace: normalizeFontFace(defaults.defaultFontName),
  ...colorOf(defaults),
  bold: defaults.defaultFontWeight === "bold" || undefined,
});

const PIXELS_PER_LEVEL = 24;
const MOST_LEVELS = 4;

/** A style of the nearest element that says it. */
const inherited = (element: HTMLElement | null, name: "textAlign" | "lineHeight"): string =>
  element ? element.style[name] || inherited(element.parentElement, name) : "";

/**
 * Alignment and line height are looked up through the elements around, as CSS inherits them.
 * Margins and padding are read from the paragraph alone, as CSS does not inherit those.
 */
function paragraphOptions(element: HTMLElement, defaults: TextDefaults, place: ListPlace): RunOptions {
  const { style } = element;
  // Zero, negative and unreadable lengths all become undefined, so the setting counts as not
  // given.
  const positive = (value: number | undefined) => (value && value > 0 ? value : undefined);
  // Used only if the paragraph has no margin-bottom. One that says 0 gets no space and does not
  // fall back to this.
  const space = defaults.paragraphSpace;
  const moved = positive(cssLengthToPx(style.paddingLeft));
  // A padding of 40 pixels is 1.67 steps and gives level 2, one of 200 pixels is cut to 4, and one
  // of 10 gives 0, which counts as no level. Within a list the list's own level goes first, unless
  // it is 0.
  const level = moved && Math.min(MOST_LEVELS, Math.round(moved / PIXELS_PER_LEVEL));
  return {
    ...defaultLook(defaults),
    align: alignmentOf(inherited(element, "textAlign")) ?? alignmentOf(defaults.defaultTextAlign),
    ...lineSpacing(inherited(element, "lineHeight"), defaults.lineHeight),
    spaceBefore: positive(cssLengthToPt(style.marginTop)),
    spaceAfter: style.marginBottom
      ? positive(cssLengthToPt(style.marginBottom))
      : positive(Number.isFinite(space) ? space : undefined),
    indentLevel: ((place.kind ?? place.isWithin) && place.level) || level || undefined,
    bullet: bulletOf(place),
    margin: place.margin,
    hanging: place.hanging,
  };
}

/**
 * Yields either a multiple of the line or a fixed height in points, not both. An own value that
 * cannot be used gives neither, and the standard is not taken in its place.
 */
function lineSpacing(own: string, standard: number | undefined): RunOptions {
  const text = own.trim().toLowerCase();
  if (!text) return { lineSpacingMultiple: standard };
  const number = parseFloat(text);
  // 150% becomes 1.5 and 133.33% becomes 1.333.
  if (text.endsWith("%")) return number > 0 ? { lineSpacingMultiple: Math.round(number * 10) / 1000 } : {};
  const points = cssLengthToPt(text);
  if (points !== undefined) return points > 0 ? { lineSpacing: points } : {};
  // Number is stricter than parseFloat: it refuses a number with an unknown unit behind it, which
  // parseFloat would take for a bare number.
  if (!(Number(text) > 0)) return {};
  // A bare number below 10 is a multiple, such as 1.5. From 10 on it is read as a height in
  // points, such as 20.
  return number < 10 ? { lineSpacingMultiple: number } : { lineSpacing: number };
}

/**
 * A hyphen becomes the code 002D and a round bullet 2022, with zeros filling up to four digits.
 * Only the first character counts. Without one the answer is true, a bullet with no character
 * named.
 */
function bulletOf({ kind, numbering, startAt, bulletChar }: ListPlace): Bullet | undefined {
  if (!kind) return undefined;
  if (kind === "number") return { numbering: numbering ?? "arabicPeriod", ...(startAt && { startAt }) };
  const code = bulletChar?.codePointAt(0);
  return code === undefined ? true : { characterCode: code.toString(16).toUpperCase().padStart(4, "0") };
}

// ---- Words

interface Style {
  /**
   * A missing field means that nothing around the words has said anything about it. The defaults
   * come in only at the end, in lookOf.
   */
  bold?: boolean;
  italic?: boolean;
  underline?: string | undefined;
  strike?: boolean;
  capitals?: "all" | "small" | undefined;
  superscript?: boolean;
  subscript?: boolean;
  highlight?: string;
  size?: number;
  themeKey?: string | undefined;
  color?: string | undefined;
  face?: string;
  /** Room between letters, in pixels. */
  spacing?: number;
  link?: Hyperlink;
  /** Whether the colour was chosen within the link. */
  isColoredLink?: boolean;
}

/**
 * The starting style already holds what the paragraph and the elements around it say, so a colour
 * on a wrapper reaches the words too.
 */
function paragraphRuns(element: HTMLElement, defaults: TextDefaults, context: PptxExportContext): TextRun[] {
  const runs = new Array<TextRun>();
  const style = styleOf(element, context);
  for (const child of element.childNodes) walkTextRuns(child, defaults, runs, style, context);
  return runs;
}

/** What a paragraph and all around it say of its letters. */
function styleOf(element: HTMLElement, context: PptxExportContext): Style {
  const { parentElement: around } = element;
  // The climb ends at an element without a parent, which adds nothing itself. Outer styles are
  // worked out first, so inner ones win.
  return around ? styleWithin(element, styleOf(around, context), context) : {};
}

function walkTextRuns(
  node: Node,
  defaults: TextDefaults,
  runs: TextRun[],
  inherited: Style,
  context: PptxExportContext,
): void {
  if (isText(node)) {
    // editors and pages show line ends of the markup as one space
    const text = node.data.replace(/[\r\n]+/g, " ");
    // The text node must consist of digits alone and lie within a marked element. "12" passes,
    // "Page 12" does not.
    const isPageNumber = /^\d+$/.test(text) && node.parentElement?.closest(`[${PAGE_NUMBER_MARK}]`) != null;
    if (text)
      runs.push({ text, options: lookOf(inherited, defaults), ...(isPageNumber && { isPageNumber }) });
  } else if (isElement(node)) {
    if (node.tagName === "BR")
      runs.push({ text: "", isLineBreak: true, options: lookOf(inherited, defaults) });
    else {
      const style = styleWithin(node, inherited, context);
      for (const child of node.childNodes) walkTextRuns(child, defaults, runs, style, context);
    }
  }
}

/** The lines below letters that names in the format allow; whatever else a text says is a plain line. */
const UNDERLINES =
  /^(?:none|words|sng|dbl|heavy|dotted|dottedHeavy|dash|dashHeavy|dashLong|dashLongHeavy|dotDash|dotDashHeavy|dotDotDash|dotDotDashHeavy|wavy|wavyHeavy|wavyDbl)$/;

/**
 * Lays what one element says over the looks around it. The steps have an order: the link comes
 * before the colour, and the theme key before the colour that may clear it.
 */
function styleWithin(element: HTMLElement, inherited: Style, context: PptxExportContext): Style {
  const { tagName: tag, style } = element;
  // A copy, because the same inherited object is used again for the element's siblings.
  const within: Style = { ...inherited };
  // Both properties are joined and then searched by word, since one value may hold an underline
  // and a line-through at once.
  const decoration = `${style.textDecoration} ${style.textDecorationLine}`;
  if (/^(?:B|STRONG)$/.test(tag) || isBold(style.fontWeight)) within.bold = true;
  if (/^(?:I|EM)$/.test(tag) || style.fontStyle === "italic") within.italic = true;
  if (tag === "U" || decoration.includes("underline")) {
    const named = tag === "U" ? element.getAttribute("data-underline-style") : null;
    // Without a valid name an underline from further out stays: a plain underline within a wavy
    // one remains wavy.
    within.underline = named && UNDERLINES.test(named) ? named : (inherited.underline ?? "sng");
  }
  if (/^(?:S|DEL|STRIKE)$/.test(tag) || decoration.includes("line-through")) within.strike = true;
  if (style.fontVariant) within.capitals = style.fontVariant === "small-caps" ? "small" : undefined;
  // Read after fontVariant, so it wins where both are given. A value such as none takes away
  // capitals that came from outside.
  if (style.textTransform) within.capitals = style.textTransform === "uppercase" ? "all" : undefined;
  if (tag === "SUP") within.superscript = true;
  if (tag === "SUB") within.subscript = true;
  const link = tag === "A" ? resolveAnchorLink(element.getAttribute("href") ?? "", context) : undefined;
  // The flag is reset at each link, so a colour from outside it does not count as chosen. A colour
  // on the A itself does, as it is read further down.
  if (link) Object.assign(within, { link, isColoredLink: false });
  if (tag === "MARK")
    within.highlight = element.getAttribute("data-color") || style.backgroundColor || "#FFFF00";
  else if (tag === "SPAN" && style.backgroundColor && colorAlpha(style.backgroundColor) > 0)
    within.highlight = style.backgroundColor;
  const themeKey = normalizeThemeColorKey(element.getAttribute("data-theme-color-key"));
  if (themeKey) within.themeKey = themeKey;
  // of old texts
  const { color, face: family, size: step } = tag === "FONT" ? attributesOf(element) : {};
  const size = cssFontSizeToPt(style.fontSize) ?? fontSizeAttrToPt(step);
  if (size) within.size = size;
  if (style.color || color) {
    within.color = cssColorToHex(style.color || color);
    // A plain colour ends the theme colour from outside. Otherwise the old key would go along with
    // the new colour.
    if (!themeKey) within.themeKey = undefined;
    if (within.link) within.isColoredLink = true;
  }
  const face = normalizeFontFace(style.fontFamily || family);
  if (face) within.face = face;
  const spacing = cssLengthToPx(style.letterSpacing);
  // Compared with undefined, because 0 is a real value that ends a wider spacing from outside.
  if (spacing !== undefined) within.spacing = spacing;
  return within;
}

const attributesOf = ({ attributes }: Element): Partial<Record<string, string>> =>
  Object.fromEntries([...attributes].map(({ name, value }) => [name, value]));

/**
 * Fills the gaps of a style from the defaults. The default theme key is used only where the style
 * has no colour of its own, or it would be paired with a colour it does not belong to.
 */
function lookOf(style: Style, defaults: TextDefaults): RunOptions {
  const standard = defaultLook(defaults);
  const spacing = style.spacing ?? defaults.wordSpace;
  return {
    fontSize: style.size ?? standard.fontSize,
    fontFace: style.face ?? standard.fontFace,
    ...runColor(
      style.color ?? defaults.defaultColor,
      style.themeKey ?? (style.color ? undefined : normalizeThemeColorKey(defaults.defaultColorThemeKey)),
    ),
    bold: style.bold || standard.bold,
    italic: style.italic,
    superscript: style.superscript,
    subscript: style.subscript,
    underline: style.underline,
    strike: style.strike ? "sngStrike" : undefined,
    capitals: style.capitals,
    highlight: style.highlight && toPptxColor(style.highlight),
    hyperlink: style.link,
    isColoredLink: style.isColoredLink,
    charSpacing: spacing === undefined ? undefined : pxToPt(spacing),
  };
}
