/*
 * Reads what paints a shape: the fill of its area, its outline and its outer shadow. Colours are
 * looked up in the palette, and a shape that refers to a style of the theme also hands its own
 * colour to that style. An outline takes from the theme what the line itself leaves open. Where no
 * colour can be read, the fill, outline or shadow is left out rather than made up.
 */
import type { LineStyle, SlideGradient, SlideOutline, SlideShadow } from "#protocol/slides/model.ts";
import { normalizeHexColor } from "#protocol/slides/themeColors.ts";
import { emuToPx, roundTo } from "#protocol/slides/units.ts";
import { colorIn, mixed, type Palette, plainKey, type ReadColor } from "./colors.ts";
import { mediumAt, type Surroundings } from "./surroundings.ts";
import { child, numberOf, textOf, type XmlNode } from "./xml.ts";

/** What an area is filled with; none of it for one that shows what lies behind. */
export interface Fill {
  color?: ReadColor;
  gradient?: SlideGradient;
  /** The address of a picture. */
  picture?: string;
}

const FILLS = ["noFill", "solidFill", "gradFill", "blipFill", "pattFill", "grpFill"];

/**
 * noFill is an answer too: readOutline finds it on the line and doesn't go on to the theme, so
 * that a line that is switched off stays off.
 */
export const fillNode = (properties: XmlNode | undefined): XmlNode | undefined =>
  properties?.children.find(({ name }) => FILLS.includes(name));

export async function readFill(
  node: XmlNode | undefined,
  around: Surroundings,
  own?: ReadColor,
): Promise<Fill> {
  const { palette, groupFill } = around;
  switch (node?.name) {
    case "solidFill": {
      const color = colorIn(node, palette, own);
      return color ? { color } : {};
    }
    case "gradFill": {
      const gradient = readGradient(node, palette, own);
      return gradient ? { gradient } : {};
    }
    case "blipFill": {
      const picture = await mediumAt(textOf(child(node, "blip"), "r:embed"), around);
      // A medium of any other kind than an image leaves the area without a fill.
      return picture?.kind === "image" ? { picture: picture.src } : {};
    }
    case "pattFill": {
      const [ink, paper] = ["fgClr", "bgClr"].map((name) => colorIn(child(node, name), palette, own));
      // When only one of the two colours can be read, it covers the whole area.
      const color = ink && paper ? mixed(ink, paper, densityOf(textOf(node, "prst"))) : (ink ?? paper);
      return color ? { color } : {};
    }
    case "grpFill":
      // The group's fill is taken out of the surroundings before it is read. If it is a grpFill
      // itself, the second call ends with no fill instead of going round forever.
      return groupFill ? readFill(groupFill, { ...around, groupFill: undefined }, own) : {};
    default:
      return {};
  }
}

/** How much of an area a pattern covers: from afar it looks like a mixture of its two colours. */
function densityOf(pattern = ""): number {
  const said = /^pct(\d+)$/.exec(pattern)?.[1];
  // A name such as pct20 says its share itself, here 0.2. The other names are only sorted into
  // rough classes of 0.5, 0.1 and 0.25.
  if (said) return Number(said) / 100;
  if (/^dk|^sm(?:Check|Confetti)|^lgCheck|^solidDmnd|^sphere/.test(pattern)) return 0.5;
  return /^dot|^lgGrid/.test(pattern) ? 0.1 : 0.25;
}

function readGradient(node: XmlNode, palette: Palette, own?: ReadColor): SlideGradient | undefined {
  const colors = (child(node, "gsLst")?.children ?? [])
    .flatMap((stop) => {
      const color = colorIn(stop, palette, own)?.color;
      // Places come in 100,000ths and are held between 0 and 1; a stop without one stands at 0.
      const pos = Math.min(1, Math.max(0, (numberOf(stop, "pos") ?? 0) / 100_000));
      return color ? [{ pos, color }] : [];
    })
    .toSorted((one, other) => one.pos - other.pos);
  const [first] = colors;
  if (!first) return undefined;
  // A single stop is repeated at the end, so that a gradient always has at least two.
  if (colors.length === 1) colors.push({ ...first, pos: 1 });
  const path = child(node, "path");
  const rotate = (numberOf(child(node, "lin"), "ang") ?? 0) / 60_000;
  if (!path) return { type: "linear", rotate, colors };
  const focus = child(path, "fillToRect");
  const share = (name: string) => (numberOf(focus, name) ?? 0) / 100_000;
  // The focus is given by its distances from two opposite sides, and its middle becomes the
  // centre. With l = 1 and r = 0 that is (1 + 1 - 0) / 2 = 1, the right edge; with 0.5 for both it
  // is 0.5.
  const middle = (from: number, to: number) => roundTo(Math.min(1, Math.max(0, (from + 1 - to) / 2)));
  return {
    type: "radial",
    rotate: 0,
    colors,
    center: { x: middle(share("l"), share("r")), y: middle(share("t"), share("b")) },
  };
}

/** What a style of the theme has at the place that a shape refers to, and the colour that the shape gives to it. */
export function fromTheme(reference: XmlNode | undefined, list: string, { theme, palette }: Surroundings) {
  const index = numberOf(reference, "idx") ?? 0;
  const own = colorIn(reference, palette);
  // The named list counts from 1 and the backgrounds from 1001: 3 means the third style, 1002 the
  // second background. An index of 0, or none, refers to no style.
  const isBackground = index > 1000;
  const styles = child(theme.formats, isBackground ? "bgFillStyleLst" : list)?.children ?? [];
  return { own, node: index > 0 ? styles[isBackground ? index - 1001 : index - 1] : undefined };
}

const DASHES: Readonly<Record<string, LineStyle>> = {
  dash: "dashed",
  sysDash: "dashed",
  dot: "dotted",
  sysDot: "dotted",
  dashDot: "dashDot",
  sysDashDot: "dashDot",
  lgDash: "longDash",
  lgDashDot: "longDashDot",
  lgDashDotDot: "longDashDot",
  sysDashDotDot: "longDashDot",
};

/** The outline of a shape; undefined where no line is seen. `line` is what the shape says, `reference` its style. */
export function readOutline(
  line: XmlNode | undefined,
  reference: XmlNode | undefined,
  around: Surroundings,
): SlideOutline | undefined {
  const styled = fromTheme(reference, "lnStyleLst", around);
  const fill = fillNode(line) ?? fillNode(styled.node);
  // An outline has room for one colour, so a gradient is reduced to that of a stop. noFill holds
  // no colour and so ends in the undefined below.
  const color =
    fill?.name === "gradFill"
      ? firstColor(fill, around, styled.own)
      : colorIn(fill, around.palette, styled.own);
  if (!color) return undefined;
  // The line's own width goes before that of the style, even when it is 0, which ends as 0.5
  // below. When neither says one, 9525 EMU make one pixel.
  const width = numberOf(line, "w") ?? numberOf(styled.node, "w") ?? 9525;
  const dash = textOf(child(line, "prstDash") ?? child(styled.node, "prstDash"), "val") ?? "";
  const cap = { rnd: "round", sq: "square", flat: "butt" }[textOf(line, "cap") ?? ""];
  const join = (["round", "bevel", "miter"] as const).find((name) => child(line, name));
  const themeKey = plainKey(color);
  return {
    style: DASHES[dash] ?? (child(line, "custDash") ? "dashed" : "solid"),
    // the thinnest line of a screen is still one
    width: Math.max(0.5, roundTo(emuToPx(width), 2)),
    color: color.color,
    ...(themeKey && { themeKey }),
    ...(cap && { lineCap: cap as "round" }),
    ...(join && { lineJoin: join }),
  };
}

const firstColor = (fill: XmlNode, { palette }: Surroundings, own: ReadColor | undefined) =>
  colorIn(child(fill, "gsLst/gs"), palette, own);

export function readShadow(
  properties: XmlNode | undefined,
  { palette }: Surroundings,
): SlideShadow | undefined {
  // Only an outer shadow is read; other effects give none.
  const shadow = child(properties, "effectLst/outerShdw");
  const color = colorIn(shadow, palette);
  if (!shadow || !color) return undefined;
  const pixels = (name: string) => emuToPx(numberOf(shadow, name) ?? 0);
  // Angles run clockwise from the right, as y grows downwards. 5,400,000 is 90 degrees, so that a
  // distance of 4 pixels gives h = 0 and v = 4, a shadow straight below.
  const direction = ((numberOf(shadow, "dir") ?? 0) / 60_000 / 180) * Math.PI;
  return {
    h: roundTo(pixels("dist") * Math.cos(direction), 2),
    v: roundTo(pixels("dist") * Math.sin(direction), 2),
    blur: roundTo(Math.max(0, pixels("blurRad")), 2),
    // how much shows through stands beside it
    color: normalizeHexColor(color.color) ?? "#000000",
    ...(color.alpha < 1 && { opacity: color.alpha }),
  };
}
