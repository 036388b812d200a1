/*
 * Writes the paragraphs of a text body as one HTML string with inline styles, and returns it with
 * the defaults it has to be shown with. A first pass over the runs finds the largest font size; a
 * second writes the paragraphs with lengths in em of that size. Both look properties up in lists
 * of sources ordered from weakest to strongest, where the last source that has the property wins.
 * The counters for numbered lists are shared by the paragraphs of one body, so these must be
 * written in document order.
 */
import { colorIn, type Palette } from "./colors.ts";
import { child, children, numberOf } from "./xml.ts";

export interface TextLook {
  palette: Palette;
  fonts: { major: string; minor: string };
  /** Lists of styles by level, from the one that counts least: of the master, the layout, the shape. */
  styles: readonly (Element | undefined)[];
  /** What the shape says of its own text's colour. */
  color: string | undefined;
  /** The text was made smaller to fit. */
  shrunk: number;
  /** Of the slide, for fields that name it. */
  slideNumber: number;
}

/**
 * The size is in CSS pixels before any zoom. The em values in content are relative to it, so a
 * viewer can scale the whole text by changing this one number.
 */
export interface SlideWords {
  content: string;
  defaultFontSize: number;
  defaultColor: string;
  defaultFontName?: string;
  align: "left" | "center" | "right";
}

const POINT_PX = 96 / 72;
/**
 * There are 914,400 EMU to an inch and 96 CSS pixels, so a marL of 342900 is 36 pixels.
 */
const EMU_PX = 9_525;

/** The paragraphs of a shape as HTML; undefined where it has no words. */
export function textToHtml(body: Element | undefined, look: TextLook): SlideWords | undefined {
  const paragraphs = children(body, "p");
  if (!body?.textContent.trim()) return undefined;
  const sizes = paragraphs.flatMap((paragraph) => {
    const { run } = levelOf(paragraph, look);
    return runsOf(paragraph, look.slideNumber).map(({ properties }) => sizeOf([...run, properties]));
  });
  // The floor of 1 keeps the unit that em values are divided by above zero when no runs are found.
  // With runs of 18 and 24 points and no shrinking, the unit is 32 pixels and the smaller run is
  // written as 0.750em.
  const defaultFontSize = Math.max(...sizes, 1) * look.shrunk * POINT_PX;
  const counts: number[] = [];
  const content = paragraphs.map((paragraph) => writeParagraph(paragraph, look, defaultFontSize, counts));
  // The defaults come from the styles for the first paragraph's level; what its runs say
  // themselves goes into their spans.
  const { paragraph: first, run } = levelOf(paragraphs[0]!, look);
  const font = fontOf(run, look);
  return {
    content: content.join(""),
    defaultFontSize,
    defaultColor: colorOf(run, look) ?? look.color ?? look.palette.get("tx1") ?? "#000",
    ...(font && { defaultFontName: font }),
    align: ALIGNMENTS[last(first, "algn") ?? ""] ?? "left",
  };
}

const ALIGNMENTS: Partial<Record<string, SlideWords["align"]>> = { ctr: "center", r: "right" };

interface Run {
  text: string;
  properties: Element | undefined;
}

/**
 * Parts other than breaks, runs and fields are left out. A break becomes a newline, which turns
 * into a br tag after escaping, and a slidenum field shows the number passed in, not its stored
 * text.
 */
const runsOf = (paragraph: Element, slideNumber: number): Run[] =>
  children(paragraph).flatMap((part) => {
    if (part.localName === "br") return [{ text: "\n", properties: child(part, "rPr") }];
    if (part.localName !== "r" && part.localName !== "fld") return [];
    const isNumber = part.getAttribute("type") === "slidenum";
    const text = isNumber ? String(slideNumber) : (child(part, "t")?.textContent ?? "");
    return [{ text, properties: child(part, "rPr") }];
  });

/** What counts for a paragraph and its runs, from what counts least. */
function levelOf(paragraph: Element, { styles }: TextLook) {
  const own = child(paragraph, "pPr");
  // The attribute counts from 0 and the style names from 1: lvl="1" reads lvl2pPr, and a paragraph
  // without it reads lvl1pPr.
  const name = `lvl${(numberOf(own, "lvl") ?? 0) + 1}pPr`;
  const levels = styles.flatMap((style) => child(style, name) ?? []);
  return {
    paragraph: [...levels, ...(own ? [own] : [])],
    run: levels.flatMap((level) => child(level, "defRPr") ?? []),
  };
}

type Sources = readonly (Element | undefined)[];

/**
 * Presence decides, not the value, so b="0" on a run cancels b="1" from a master.
 */
const last = (sources: Sources, name: string): string | undefined =>
  sources.findLast((source) => source?.hasAttribute(name))?.getAttribute(name) ?? undefined;

/** In points; 18 is what programs take when nothing is said. */
const sizeOf = (sources: Sources) => Number(last(sources, "sz") ?? 1_800) / 100;

function colorOf(sources: Sources, { palette }: TextLook): string | undefined {
  const fill = sources.findLast((source) => child(source, "solidFill"));
  return colorIn(child(fill, "solidFill"), palette);
}

function fontOf(sources: Sources, { fonts }: TextLook): string | undefined {
  const named = sources.findLast((source) => child(source, "latin"));
  const face = child(named, "latin")?.getAttribute("typeface") ?? undefined;
  // A leading plus refers to the theme: names starting with +mj take the major font, other plus
  // names the minor one.
  if (face?.startsWith("+")) return face.startsWith("+mj") ? fonts.major : fonts.minor;
  return face ?? fonts.minor;
}

function writeParagraph(paragraph: Element, look: TextLook, unit: number, counts: number[]): string {
  const { paragraph: sources, run } = levelOf(paragraph, look);
  const level = numberOf(child(paragraph, "pPr"), "lvl") ?? 0;
  const em = (pixels: number) => `${(pixels / unit).toFixed(3)}em`;
  const length = (name: string) => Number(last(sources, name) ?? 0) / EMU_PX;
  const runs = runsOf(paragraph, look.slideNumber).map(({ text, properties }) => {
    const all = [...run, properties];
    const size = sizeOf(all) * look.shrunk * POINT_PX;
    const raised = Number(last(all, "baseline") ?? 0);
    // Looks at the run's own properties alone; a run that names no font gets no font-family and
    // inherits the default one.
    const font = fontOf([properties], look);
    const style = [
      `font-size:${em(raised ? size * 0.65 : size)}`,
      raised && `vertical-align:${raised > 0 ? "super" : "sub"}`,
      `color:${colorOf(all, look) ?? look.color ?? "inherit"}`,
      last(all, "b") === "1" && "font-weight:bold",
      last(all, "i") === "1" && "font-style:italic",
      (last(all, "u") ?? "none") !== "none" && "text-decoration:underline",
      last(all, "strike")?.endsWith("Strike") &&
        last(all, "strike") !== "noStrike" &&
        "text-decoration:line-through",
      child(properties, "latin") && font && `font-family:${cssName(font)}`,
    ];
    return `<span style="${attribute(style.filter(Boolean).join(";"))}">${escape(text).replaceAll("\n", "<br>")}</span>`;
  });

  const bullet = runs.length > 0 ? bulletOf(sources, level, counts) : "";
  // A paragraph without a sign ends the lists at its level and deeper, while shallower ones go on:
  // at level 1, counts of [2, 3] become [2].
  if (!bullet) counts.length = Math.min(counts.length, level);
  const [indent, hanging] = [length("marL"), length("indent")];
  const spacing = child(
    sources.findLast((source) => child(source, "lnSpc")),
    "lnSpc/spcPct",
  );
  const before = child(
    sources.findLast((source) => child(source, "spcBef")),
    "spcBef",
  );
  // Points are stored in hundredths and percentages in thousandths, the latter taken of the
  // level's font size: 50000 at 18 points gives 9 points.
  const above =
    (numberOf(child(before, "spcPts"), "val") ?? 0) / 100 ||
    ((numberOf(child(before, "spcPct"), "val") ?? 0) / 100_000) * sizeOf(run);
  // Full line spacing is written as 1.2, so 90000 becomes 1.08. A negative indent pulls the first
  // line back into the padding, where the sign stands.
  const style = [
    `text-align:${{ ctr: "center", r: "right", just: "justify" }[last(sources, "algn") ?? ""] ?? "left"}`,
    `margin:${em(above * look.shrunk * POINT_PX)} 0 0`,
    `line-height:${(((numberOf(spacing, "val") ?? 100_000) / 100_000) * 1.2).toFixed(2)}`,
    indent > 0 && `padding-left:${em(indent)}`,
    bullet && hanging < 0 && `text-indent:${em(hanging)}`,
  ];
  // As wide as the hanging indent, so the first line's text starts level with the lines below. The
  // text-indent is inherited and must be reset inside the box.
  const sign =
    bullet && `<span style="display:inline-block;text-indent:0;min-width:${em(-hanging)}">${bullet}</span>`;
  return `<p style="${style.filter(Boolean).join(";")}">${sign}${runs.join("") || "<br>"}</p>`;
}

/** A sign, or the number that the paragraph has in its list. */
function bulletOf(sources: Sources, level: number, counts: number[]): string {
  // The strongest source that names a kind wins, so buNone in a paragraph removes the sign its
  // master gives.
  const kind = sources
    .flatMap((source) =>
      children(source).filter(({ localName }) => /^bu(None|Char|AutoNum)$/.test(localName)),
    )
    .at(-1);
  if (kind?.localName === "buChar") {
    const sign = kind.getAttribute("char") ?? "•";
    // Symbol fonts keep their signs in this private range, where other fonts have no agreed glyph.
    return /[\uf000-\uf0ff]/.test(sign) ? "•" : escape(sign);
  }
  if (kind?.localName !== "buAutoNum") return "";
  // Cutting the list here drops deeper counters, so a sublist starts afresh under the next item.
  counts.length = level + 1;
  // With startAt 3 the first item gets (3 - 1) + 1 = 3 and the next one 4.
  const count = (counts[level] ?? (numberOf(kind, "startAt") ?? 1) - 1) + 1;
  counts[level] = count;
  const type = kind.getAttribute("type") ?? "";
  // Letters start over after 26: a count of 27 gives a again. Types that don't start with alpha
  // are shown in digits.
  const letter = String.fromCharCode((type.startsWith("alphaUc") ? 64 : 96) + (((count - 1) % 26) + 1));
  return `${type.startsWith("alpha") ? letter : count}${type.endsWith("ParenR") ? ")" : "."}`;
}

/**
 * Removes the characters that could end the quoted name, the declaration or the style attribute
 * around it.
 */
const cssName = (font: string) => `'${font.replaceAll(/["'\\;<>]/g, "")}'`;
const attribute = (text: string) => text.replaceAll(/["<>&]/g, "");

export const escape = (text: string): string =>
  text.replaceAll(/[&<>"]/g, (sign) => `&#${sign.charCodeAt(0)};`);
