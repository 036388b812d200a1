/*
 * Turns runs of text and their options into the DrawingML text body of an object. textBody cuts
 * the flat list of runs into paragraphs; each paragraph takes its properties from its first run
 * and its closing properties from its last. The frame comes from the caller, and boxProperties can
 * make one. Unset options such as bold or colour reach xml() as undefined or false, which it
 * drops, so they leave nothing in the file.
 */
import { xml, type XmlElement } from "../xml.ts";
import { colorElement, emuOf, emuOfPoints, solidFill } from "./drawing.ts";
import type { Bullet, Hyperlink, RunOptions, TextBoxSettings, TextRun } from "./settings.ts";

/** Makes the element for a link, which the slide must know of. */
export type LinkElement = (link: Hyperlink, isColored?: boolean) => XmlElement;

interface BodySettings {
  link: LinkElement;
  /** How much the object lets through in which the words stand. */
  transparency?: number | undefined;
}

const ANCHORS = { top: "t", middle: "ctr", bottom: "b" } as const;
export const anchorOf = (anchor: keyof typeof ANCHORS): string => ANCHORS[anchor];

export function textBody(
  name: "p:txBody" | "a:txBody",
  frame: XmlElement,
  runs: readonly TextRun[],
  settings: BodySettings,
): XmlElement {
  // A run with breakLine ends its paragraph, except the last run, which would otherwise leave an
  // empty paragraph behind it. Runs A (breakLine), B, C (breakLine) give [A] and [B, C]. No runs
  // still give one empty paragraph, as the format wants at least one.
  const paragraphs: TextRun[][] = [[]];
  runs.forEach((run, at) => {
    paragraphs.at(-1)!.push(run);
    if (run.options.breakLine && at < runs.length - 1) paragraphs.push([]);
  });
  return xml(
    name,
    {},
    frame,
    xml("a:lstStyle"),
    paragraphs.map((paragraph) => paragraphElement(paragraph, settings)),
  );
}

export function boxProperties(settings: TextBoxSettings): XmlElement {
  const { margin, fit, scale = 1 } = settings;
  const [top, right, bottom, left] = margin.map(emuOfPoints);
  // Only a scale below 1 is written, in thousandths of a percent: 0.9 becomes 90000. Otherwise
  // fontScale is false and falls away.
  const isScaled = scale < 1;
  return xml(
    "a:bodyPr",
    {
      vert: settings.isVertical && "eaVert",
      wrap: "square",
      lIns: left,
      tIns: top,
      rIns: right,
      bIns: bottom,
      numCol: settings.columns?.count,
      spcCol: settings.columns && emuOf(settings.columns.gap),
      rtlCol: 0,
      anchor: anchorOf(settings.anchor),
    },
    fit === "resize"
      ? xml("a:spAutoFit")
      : fit === "shrink"
        ? xml("a:normAutofit", { fontScale: isScaled && Math.round(scale * 100_000) })
        : xml("a:noAutofit"),
  );
}

function paragraphElement(runs: readonly TextRun[], settings: BodySettings): XmlElement {
  // A run with empty text makes no a:r but still counts here, so a paragraph of just that run
  // keeps its font size through a:endParaRPr.
  const last = runs.at(-1);
  const { transparency } = settings;
  return xml(
    "a:p",
    {},
    paragraphProperties(runs[0]?.options ?? {}),
    runs.map((run) => {
      // Only the transparency is passed on: without link, runProperties writes no hyperlink for a
      // break.
      if (run.isLineBreak) return xml("a:br", {}, runProperties("a:rPr", run.options, { transparency }));
      const parts = [runProperties("a:rPr", run.options, settings), xml("a:t", {}, run.text)];
      if (run.isPageNumber) return xml("a:fld", { id: FIELD_ID, type: "slidenum" }, parts);
      return run.text !== "" && xml("a:r", {}, parts);
    }),
    last && runProperties("a:endParaRPr", last.options, { transparency }),
  );
}

/** The same for all of a kind. */
const FIELD_ID = "{6D22F896-40B5-4ADD-8801-0D06FADFA095}";

const ALIGNMENTS = { left: "l", center: "ctr", right: "r", justify: "just" } as const;
/** What office programs call single spacing, as a share of the letters' size. */
const SINGLE = 1.2;

function paragraphProperties(options: RunOptions): XmlElement {
  const {
    align,
    bullet,
    margin = 0,
    hanging = 0,
    indentLevel,
    lineSpacing,
    lineSpacingMultiple,
    spaceBefore,
    spaceAfter,
  } = options;
  // Zero leaves the element out just as undefined does; 6 points become 600.
  const points = (name: string, value: number | undefined) =>
    value ? xml(name, {}, xml("a:spcPts", { val: Math.round(value * 100) })) : undefined;
  // The schema prescribes this order of children. An exact lineSpacing wins over the multiple; a
  // multiple of 1.5 becomes 1.5 / 1.2 = 125%, written as 125000. The negative indent pulls the
  // first line left of marL.
  return xml(
    "a:pPr",
    {
      marL: emuOfPoints(margin),
      lvl: indentLevel || undefined,
      indent: -emuOfPoints(hanging),
      algn: align && ALIGNMENTS[align],
      rtl: options.isFromRight && 1,
    },
    lineSpacing
      ? points("a:lnSpc", lineSpacing)
      : lineSpacingMultiple
        ? xml("a:lnSpc", {}, xml("a:spcPct", { val: Math.round((lineSpacingMultiple / SINGLE) * 100_000) }))
        : undefined,
    points("a:spcBef", spaceBefore),
    points("a:spcAft", spaceAfter),
    bulletElement(bullet),
  );
}

function bulletElement(bullet: Bullet | undefined): XmlElement {
  // Says outright that there is no bullet, so that none is inherited.
  if (!bullet) return xml("a:buNone");
  // Has to come before the next test, as `in` throws on a boolean.
  if (bullet === true) return xml("a:buChar", { char: "•" });
  if ("numbering" in bullet) return xml("a:buAutoNum", { type: bullet.numbering, startAt: bullet.startAt });
  // The code is hexadecimal: "2022" gives "•".
  return xml("a:buChar", { char: String.fromCodePoint(parseInt(bullet.characterCode, 16)) });
}

const BASELINES = { superscript: 30_000, subscript: -25_000 };

function runProperties(
  name: string,
  options: RunOptions,
  { link, transparency }: Partial<BodySettings>,
): XmlElement {
  const { fontSize, fontFace, color, bold, italic, hyperlink, charSpacing } = options;
  // Sizes and spacing are in hundredths of a point: 10.5 becomes 1050. Superscript wins where both
  // are set. The face is named for Latin, East Asian and complex scripts alike, else Chinese words
  // would keep an inherited font.
  return xml(
    name,
    {
      sz: fontSize && Math.round(fontSize * 100),
      b: bold && 1,
      i: italic && 1,
      u: options.underline,
      strike: options.strike,
      cap: options.capitals,
      baseline: options.superscript
        ? BASELINES.superscript
        : options.subscript
          ? BASELINES.subscript
          : undefined,
      spc: charSpacing ? Math.round(charSpacing * 100) : undefined,
    },
    color !== undefined && solidFill({ color, transparency: options.transparency }, transparency),
    options.highlight && xml("a:highlight", {}, colorElement(options.highlight, transparency)),
    fontFace && ["a:latin", "a:ea", "a:cs"].map((script) => xml(script, { typeface: fontFace })),
    hyperlink && link?.(hyperlink, options.isColoredLink),
  );
}
