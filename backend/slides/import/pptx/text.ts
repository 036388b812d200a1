import type { ThemeFonts } from "#protocol/api/slide.ts";
import { escapeHtml } from "#protocol/docs/escape.ts";
import { PAGE_NUMBER_MARK } from "#protocol/slides/text.ts";
import type { ThemeColorKey } from "#protocol/slides/themeColors.ts";
import { roundTo } from "#protocol/slides/units.ts";
import { colorIn, type Palette, plainKey, themeKeyOf } from "./colors.ts";
import { isFormula, lineOfFormula } from "./formulas.ts";
import { openTag } from "./html.ts";
import { isSymbolFont, withShownSigns } from "./symbolFonts.ts";
import { type Block, writeBlocks } from "./textBlocks.ts";
import { child, chosenForms, isOn, numberOf, textOf, within, type XmlNode } from "./xml.ts";

const EMU_PER_POINT = 12_700;
const DEFAULT_SIZE = 18;
/** A single line, as pages draw it: as many times as high as its letters. */
export const LINE_HEIGHT = 1.2;
/** Stands for the page's number in what many pages share. */
export const PAGE_NUMBER = "\u{F0000}";

export interface TextSurroundings {
  palette: Palette;
  fonts: ThemeFonts;
  /** Lists of styles by level, from the one that counts least. */
  styles: readonly (XmlNode | undefined)[];
  /** Where a link leads, as texts keep it. */
  href: (link: XmlNode) => string | undefined;
  /** How much smaller than it says all of the text is drawn. */
  scale?: number;
}

/** How the first words look: a deck keeps it beside the text, which only says what differs. */
interface WordLook {
  /** The size of letters in points. */
  size: number;
  color: string;
  colorKey: ThemeColorKey | undefined;
  font: string | undefined;
  /** The room between letters in points. */
  spacing: number;
}

export interface ReadText {
  html: string;
  look: WordLook;
  align: Align;
  hasWords: boolean;
}

type Align = "left" | "center" | "right" | "justify";
const ALIGNS: Readonly<Record<string, Align>> = {
  ctr: "center",
  r: "right",
  just: "justify",
  justLow: "justify",
  dist: "justify",
  thaiDist: "justify",
};

export function readText(body: XmlNode | undefined, around: TextSurroundings): ReadText {
  const paragraphs = (body?.children ?? [])
    .filter(({ name }) => name === "p")
    .map((each) => readParagraph(each, around));
  const first = paragraphs.find(({ runs }) => runs.length > 0) ?? paragraphs[0];
  const look = first ? (first.runs[0]?.look ?? first.empty) : lookOf([], "", around);
  const align = first?.align ?? "left";
  return {
    html: writeBlocks(
      paragraphs.map((paragraph, at) => writeParagraph(paragraph, paragraphs[at - 1], { look, align })),
      look.size,
    ),
    look,
    align,
    hasWords: paragraphs.some(({ runs }) => runs.some(({ text }) => text.trim())),
  };
}

/** The words alone, a line for each paragraph. */
export const plainText = (body: XmlNode | undefined): string =>
  (body?.children ?? [])
    .filter(({ name }) => name === "p")
    .map((paragraph) =>
      paragraph.children.map((part) => (part.name === "br" ? "\n" : (child(part, "t")?.text ?? ""))).join(""),
    )
    .join("\n")
    .trim();

// ---- Reading

interface Run {
  text: string;
  look: FullLook;
}

interface FullLook extends WordLook {
  bold: boolean;
  italic: boolean;
  underline: string | undefined;
  struck: boolean;
  /** Whether the letters stand above or below the line. */
  raised: "sup" | "sub" | undefined;
  capitals: string | undefined;
  highlight: string | undefined;
  href: string | undefined;
  /** Whether a link has the theme's colour: it does unless it says otherwise. */
  isColoredLink: boolean;
}

interface Paragraph {
  runs: Run[];
  /** The look of a paragraph without words, which is as high as they would be. */
  empty: FullLook;
  align: Align;
  /** The room before the paragraph, in points, as are all lengths here. */
  before: number;
  after: number;
  lineHeight: string | undefined;
  margin: number;
  indent: number;
  level: number;
  list: Block["list"];
  isFromRight: boolean;
}

function readParagraph(paragraph: XmlNode, around: TextSurroundings): Paragraph {
  const own = child(paragraph, "pPr");
  const level = Math.min(8, Math.max(0, numberOf(own, "lvl") ?? 0));
  const levels = around.styles.flatMap(
    (style) => child(style, `lvl${level + 1}pPr`) ?? child(style, "defPPr") ?? [],
  );
  const sources = [...levels, ...(own ? [own] : [])];
  const words = levels.flatMap((each) => child(each, "defRPr") ?? []);
  const last = (name: string) => sources.findLast((each) => textOf(each, name) !== undefined);
  const length = (name: string) => (numberOf(last(name), name) ?? 0) / EMU_PER_POINT;

  const runs = paragraph.children.flatMap(chosenForms).flatMap((part): Run[] => {
    const own = child(part, "rPr");
    const face = (name: string) => textOf(child(own, name), "typeface");
    const text = withShownSigns(wordsOfRun(part), face("latin"), face("sym"));
    return text ? [{ text, look: lookOf([...words, own], text, around) }] : [];
  });
  const empty = lookOf([...words, child(paragraph, "endParaRPr")], "", around);
  const { size } = runs[0]?.look ?? empty;
  const space = (name: string) => {
    const said = child(
      sources.findLast((each) => child(each, name)),
      name,
    );
    const points = numberOf(child(said, "spcPts"), "val");
    return points === undefined
      ? ((numberOf(child(said, "spcPct"), "val") ?? 0) / 100_000) * size * LINE_HEIGHT
      : points / 100;
  };
  const spacing = child(
    sources.findLast((each) => child(each, "lnSpc")),
    "lnSpc",
  );
  const exact = numberOf(child(spacing, "spcPts"), "val");
  const share = (numberOf(child(spacing, "spcPct"), "val") ?? 100_000) / 100_000;
  return {
    runs,
    empty,
    align: ALIGNS[textOf(last("algn"), "algn") ?? ""] ?? "left",
    isFromRight: isOn(textOf(last("rtl"), "rtl")),
    before: space("spcBef"),
    after: space("spcAft"),
    lineHeight: exact
      ? `${roundTo(exact / 100, 2)}pt`
      : share !== 1 && share > 0
        ? String(roundTo(share * LINE_HEIGHT, 3))
        : undefined,
    margin: Math.max(0, length("marL")),
    indent: length("indent"),
    level,
    list: runs.length > 0 ? markOf(sources, size, around) : undefined,
  };
}

function wordsOfRun(part: XmlNode): string {
  if (part.name === "br") return "\n";
  if (part.name === "fld" && /^slidenum$/i.test(textOf(part, "type") ?? "")) return PAGE_NUMBER;
  if (part.name === "r" || part.name === "fld")
    return (child(part, "t")?.text ?? "").replace(/_x000[BD]_|\v/g, "\n");
  return isFormula(part) ? lineOfFormula(part) : "";
}

const EASTERN = /[\u2e80-\u9fff\uac00-\ud7af\uf900-\ufaff\uff00-\uffef]/g;

/** Words have one font here, in files one for each script: that of most letters. */
const isMostlyEastern = (text: string): boolean => {
  const letters = text.match(EASTERN)?.length ?? 0;
  return letters > 0 && letters >= (text.match(/[a-z]/gi)?.length ?? 0);
};

function lookOf(sources: readonly (XmlNode | undefined)[], text: string, around: TextSurroundings): FullLook {
  const { palette, fonts } = around;
  const last = (name: string) =>
    textOf(
      sources.findLast((each) => textOf(each, name) !== undefined),
      name,
    );
  const lastChild = (name: string) =>
    child(
      sources.findLast((each) => child(each, name)),
      name,
    );
  const filled = sources.findLast((each) =>
    ["solidFill", "gradFill", "noFill"].some((name) => child(each, name)),
  );
  // letters of which only the edges show
  const fill = child(filled, "noFill") ? lastChild("ln") : filled;
  const color =
    colorIn(child(fill, "solidFill"), palette) ?? colorIn(child(fill, "gradFill/gsLst/gs"), palette);
  const isEastern = isMostlyEastern(text);
  const face = (name: "latin" | "ea") => {
    const typeface = textOf(lastChild(name), "typeface")?.trim();
    // its signs have become such as all fonts have
    const isOfTheme = !typeface || typeface.startsWith("+") || isSymbolFont(typeface);
    const kind = typeface?.startsWith("+mj") ? "major" : "minor";
    return isOfTheme ? fonts[`${kind}_${name}`] : typeface;
  };
  const baseline = Number(last("baseline") ?? 0);
  const underline = last("u");
  const link = child(sources.at(-1), "hlinkClick");
  return {
    size: Math.max(1, roundTo((Number(last("sz")) / 100 || DEFAULT_SIZE) * (around.scale ?? 1), 1)),
    color: color?.color ?? palette.get("tx1") ?? "#000000",
    colorKey: color ? plainKey(color) : themeKeyOf("tx1", palette),
    font: (isEastern ? face("ea") : undefined) ?? face("latin") ?? face("ea"),
    spacing: Number(last("spc") ?? 0) / 100 || 0,
    bold: isOn(last("b")),
    italic: isOn(last("i")),
    underline: underline === "none" ? undefined : underline,
    struck: /^(?:sng|dbl)Strike$/.test(last("strike") ?? ""),
    raised: baseline > 0 ? "sup" : baseline < 0 ? "sub" : undefined,
    capitals: last("cap"),
    highlight: colorIn(lastChild("highlight"), palette)?.color,
    href: link && around.href(link),
    isColoredLink: within(link, "hlinkClr").some((each) => textOf(each, "val") === "tx"),
  };
}

const NUMBERS: readonly [start: string, type: string][] = [
  ["alphaLc", "a"],
  ["alphaUc", "A"],
  ["romanLc", "i"],
  ["romanUc", "I"],
];

/** What stands before a paragraph of a list, whose `letters` are so many points large. */
function markOf(sources: readonly XmlNode[], letters: number, { palette }: TextSurroundings): Block["list"] {
  const kinds = ["buNone", "buChar", "buAutoNum", "buBlip"];
  const kind = sources.flatMap((each) => each.children.filter(({ name }) => kinds.includes(name))).at(-1);
  if (!kind || kind.name === "buNone") return undefined;
  if (kind.name === "buAutoNum") {
    const said = textOf(kind, "type") ?? "";
    const start = numberOf(kind, "startAt") ?? 1;
    const type = NUMBERS.find(([begin]) => said.startsWith(begin))?.[1];
    return { tag: "ol", attributes: { ...(type && { type }), ...(start > 1 && { start: String(start) }) } };
  }
  const last = (name: string) =>
    child(
      sources.findLast((each) => child(each, name)),
      name,
    );
  const font = textOf(last("buFont"), "typeface");
  const char = Array.from(withShownSigns(textOf(kind, "char") ?? "", font, font))[0] ?? "•";
  const color = colorIn(last("buClr"), palette)?.color;
  const [share, points] = [numberOf(last("buSzPct"), "val"), numberOf(last("buSzPts"), "val")];
  const isOther = points && points !== letters * 100;
  const size = share && share !== 100_000 ? `${Math.round(share / 1000)}%` : isOther && `${points / 100}pt`;
  return {
    tag: "ul",
    attributes: {
      ...(char !== "•" && { "data-bullet-char": char }),
      ...(color && { "data-bullet-color": color }),
      ...(size && { "data-bullet-font-size": size }),
    },
  };
}

// ---- Writing

/** Signs that nobody sees: the words between them run from right to left. */
const [FROM_RIGHT, AS_BEFORE] = ["\u2067", "\u2069"];

function writeParagraph(
  paragraph: Paragraph,
  previous: Paragraph | undefined,
  { look, align }: { look: WordLook; align: Align },
): Block {
  const { runs, list, margin, indent, level, lineHeight, empty, isFromRight } = paragraph;
  // programs add up what two paragraphs want between them, and want nothing above the first
  const above = previous ? previous.after + paragraph.before : 0;
  const points = (name: string, value: number) => value && `${name}: ${roundTo(value, 2)}pt`;
  const style = [
    paragraph.align !== align && `text-align: ${paragraph.align}`,
    lineHeight && `line-height: ${lineHeight}`,
    points("margin-top", above),
    !list && points("padding-left", margin),
    !list && points("text-indent", indent),
  ];
  let rest = withShownSpaces(runs.map(({ text }) => text).join(""));
  const words = runs
    .map((run) => {
      const text = rest.slice(0, run.text.length);
      rest = rest.slice(text.length);
      return writeRun({ ...run, text }, look);
    })
    .join("");
  // a line break at the end only shows when something follows it
  const ended = words.endsWith("<br>") ? `${words}<br>` : words;
  const content = isFromRight && ended ? FROM_RIGHT + ended + AS_BEFORE : ended;
  const sizes = runs.map((run) => run.look.size);
  // words of the usual size don't say theirs
  const size = sizes.length > 0 ? Math.min(look.size, Math.max(...sizes)) : empty.size;
  return { style: style.filter(Boolean).join("; "), content, size, level, margin, list };
}

/** Pages leave out all spaces in a row but one, and those at the edges of a line. */
const withShownSpaces = (words: string): string => words.replace(/^ | $|(?<=\n) | (?=[ \n])/g, "\u00a0");

function writeRun({ text, look }: Run, standard: WordLook): string {
  const isColored = look.href ? look.isColoredLink : look.color !== standard.color;
  const style = [
    look.size !== standard.size && `font-size: ${roundTo(look.size, 2)}pt`,
    isColored && `color: ${look.color}`,
    look.font && look.font !== standard.font && `font-family: ${cssName(look.font)}`,
    look.spacing !== standard.spacing && `letter-spacing: ${roundTo(look.spacing, 2)}pt`,
    look.capitals === "all" && "text-transform: uppercase",
    look.capitals === "small" && "font-variant: small-caps",
  ]
    .filter(Boolean)
    .join("; ");
  const key = isColored ? look.colorKey : undefined;
  const wrap = (html: string, tag: string | false | undefined, attributes: Record<string, string> = {}) =>
    tag ? openTag(tag, attributes) + html + `</${tag}>` : html;
  let html = escapeHtml(text).replaceAll("\t", "\u00a0\u00a0\u00a0 ").replaceAll("\n", "<br>");
  html = html.replaceAll(PAGE_NUMBER, `<span ${PAGE_NUMBER_MARK}="true">${PAGE_NUMBER}</span>`);
  html = wrap(html, look.raised);
  html = wrap(html, look.struck && "s");
  // the line below a link has its words' colour, too
  const isUnderlined = look.href ? look.isColoredLink : look.underline !== undefined;
  html = wrap(html, isUnderlined && "u", underlineKind(look.underline));
  html = wrap(html, look.italic && "em");
  html = wrap(html, look.bold && "strong");
  if (look.highlight)
    html = wrap(html, "mark", { "data-color": look.highlight, style: `background-color: ${look.highlight}` });
  if (style || key)
    html = wrap(html, "span", { ...(style && { style }), ...(key && { "data-theme-color-key": key }) });
  return look.href ? wrap(html, "a", { href: look.href }) : html;
}

const underlineKind = (kind: string | undefined): Record<string, string> =>
  kind && kind !== "sng" ? { "data-underline-style": kind } : {};

const cssName = (font: string) => `'${font.replace(/["'\\;<>(){}@]/g, "")}'`;
