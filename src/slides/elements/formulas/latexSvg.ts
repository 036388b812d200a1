/*
 * Cuts SVG drawings of formulas down to listed elements, attributes and styles, and recolours,
 * thickens or converts them. Markup is parsed, changed as a document and serialised again. The
 * setters for colour and stroke take and give strings through `changed`, so each of them cleans
 * anew, and what one writes must be on the lists to outlast the next. `cleanLatexSvg` gives the
 * outline of a drawing that is one plain path, and `buildLatexSvgFromPath` makes a drawing of such
 * an outline again.
 */
import { stripUnsafeSvgMarkup } from "#protocol/slides/formulas.ts";
import { cssColor } from "#protocol/slides/cssColor.ts";

/**
 * Drawings of formulas come from files, servers and agents. What enters a page as markup passes `sanitizeSvg`; on a slide
 * they show as pictures, which can do nothing.
 */

const SVG = "http://www.w3.org/2000/svg";

/**
 * In lower case, since `clean` lowers a name before it looks: `clipPath` is found as `clippath`.
 */
const ELEMENTS = new Set(
  (
    "svg g defs path use title desc rect circle ellipse line polyline polygon text tspan symbol clippath " +
    "lineargradient radialgradient stop"
  ).split(" "),
);
/**
 * Compared with their case, so `viewBox` passes and `viewbox` goes. The stroke mark must stay
 * listed: after the next cleaning `setLatexSvgStroke` would no longer know its own strokes.
 */
const ATTRIBUTES = new Set(
  (
    "xmlns xmlns:xlink viewBox width height preserveAspectRatio id class role focusable transform d x y x1 y1 x2 y2 " +
    "cx cy r rx ry dx dy points fill fill-rule fill-opacity clip-rule clip-path clipPathUnits opacity stroke " +
    "stroke-width stroke-linecap stroke-linejoin stroke-miterlimit stroke-dasharray stroke-dashoffset stroke-opacity " +
    "vector-effect font-size font-family font-style font-weight text-anchor dominant-baseline offset stop-color " +
    "stop-opacity gradientUnits gradientTransform data-kivslide-latex-stroke data-mml-node data-latex data-c"
  ).split(" "),
);
const STYLES = /^(?:color|fill|stroke|opacity|vertical-align|font-(?:size|family|style|weight))$/;
/** Marks strokes that can be taken away again. */
const STROKE_MARK = "data-kivslide-latex-stroke";
/**
 * The width only keeps a place; `setLatexSvgStroke` puts the real one over it, and uses the keys
 * to take the strokes away.
 */
const STROKE = {
  stroke: "currentColor",
  "stroke-width": "0",
  "vector-effect": "non-scaling-stroke",
  [STROKE_MARK]: "1",
};

/** An SVG without what could do harm; "" for what is none. */
export function sanitizeSvg(svg: string): string {
  const root = parseSvg(svg);
  if (!root) return "";
  cleanAttributes(root);
  clean(root);
  return new XMLSerializer().serializeToString(root);
}

function parseSvg(svg: string): Element | undefined {
  const read = new DOMParser().parseFromString(svg, "image/svg+xml");
  const root = read.documentElement;
  // The XML parser doesn't throw; broken markup gives a document with a `parsererror` in it.
  return read.querySelector("parsererror") || root.localName.toLowerCase() !== "svg" ? undefined : root;
}

function clean(parent: Element): void {
  // `children` is live, so a copy is walked: removing while walking the list itself would skip the
  // next sibling. An unlisted element goes with all that is in it.
  for (const child of Array.from(parent.children)) {
    if (!ELEMENTS.has(child.localName.toLowerCase())) {
      child.remove();
      continue;
    }
    cleanAttributes(child);
    clean(child);
  }
}

function cleanAttributes(element: Element): void {
  for (const { name, value } of Array.from(element.attributes)) {
    if (name === "style") {
      const style = cleanStyle(value);
      if (style) element.setAttribute(name, style);
      else element.removeAttribute(name);
      continue;
    }
    const isOwnPart = /^(?:xlink:)?href$/.test(name) && element.localName === "use" && value.startsWith("#");
    // `url(#a)` alone may stay in a listed attribute; any other use of `url(` takes the whole
    // attribute away.
    const loads = /url\(/i.test(value) && !/^url\(["']?#[^)]*\)$/i.test(value.trim());
    if (!isOwnPart && (!ATTRIBUTES.has(name) || loads)) element.removeAttribute(name);
  }
}

const cleanStyle = (style: string): string =>
  declarationsOf(style)
    .filter((declaration) => {
      const [name = "", value = ""] = declaration.split(/:(.*)/s);
      // Colour functions are taken out before brackets are looked for: `fill:rgb(1,2,3)` leaves
      // nothing and stays, `fill:url(#a)` keeps its bracket and goes.
      return (
        STYLES.test(name.trim()) && !/[\\(@]|\/\*/.test(value.replace(/\b(?:rgb|hsl)a?\([\d\s.,%/]*\)/gi, ""))
      );
    })
    .join(";");

const declarationsOf = (style: string | null) =>
  (style ?? "")
    .split(";")
    .map((declaration) => declaration.trim())
    .filter(Boolean);

export interface SvgSize {
  width: number;
  height: number;
  viewBox: string;
}

/**
 * A view box counts if it has four numbers and a positive size: `0,0,120,40` gives 120 by 40 and
 * comes back as `0 0 120 40`. Else the first numbers in `width` and `height` count, whatever their
 * unit, so `12.5ex` is 12.5. If one is missing or not above zero, the size is 100 by 32.
 */
export function readSvgViewBox(svg: Element): SvgSize {
  const numbers = (svg.getAttribute("viewBox") ?? "")
    .split(/[\s,]+/)
    .map(parseFloat)
    .filter(Number.isFinite);
  const [, , boxWidth = 0, boxHeight = 0] = numbers;
  if (numbers.length === 4 && boxWidth > 0 && boxHeight > 0)
    return { width: boxWidth, height: boxHeight, viewBox: numbers.join(" ") };
  const [width = NaN, height = NaN] = ["width", "height"].map((name) =>
    parseFloat(/-?\d*\.?\d+/.exec(svg.getAttribute(name) ?? "")?.[0] ?? ""),
  );
  return width > 0 && height > 0
    ? { width, height, viewBox: `0 0 ${width} ${height}` }
    : { width: 100, height: 32, viewBox: "0 0 100 32" };
}

/** Changes a drawing that is safe, or made so; one that can't be read as a document stays as it is. */
function changed(svg: string, change: (root: Element) => void): string {
  // Markup that isn't well-formed XML comes back empty from `sanitizeSvg`. Its stripped text is
  // then read by the HTML parser, which forgives such errors.
  const safe = sanitizeSvg(svg) || stripUnsafeSvgMarkup(svg);
  const root = parseSvg(safe) ?? firstSvgIn(safe);
  if (!root) return safe;
  change(root);
  return new XMLSerializer().serializeToString(root);
}

const firstSvgIn = (html: string) =>
  new DOMParser().parseFromString(html, "text/html").querySelector("svg") ?? undefined;

/** Colours a drawing in `currentColor`. */
export const setSvgColor = (svg: string, color: string): string =>
  changed(svg, (root) => {
    // Earlier colours go, so that they don't pile up with each call; other declarations stay.
    const others = declarationsOf(root.getAttribute("style")).filter((each) => !/^color\s*:/i.test(each));
    root.setAttribute("style", [...others, `color:${cssColor(color) ?? "#111111"}`].join(";"));
  });

/** Makes the letters bolder; 0 takes that away again. */
export const setLatexSvgStroke = (svg: string, width: number): string =>
  changed(svg, (root) => {
    // A negative width or one that is no number counts as 0. Then only marked paths lose their
    // stroke, and strokes without the mark stay.
    const stroke = Number.isFinite(width) ? Math.max(0, width) : 0;
    for (const path of root.querySelectorAll("path"))
      if (stroke > 0) {
        for (const [name, value] of Object.entries({ ...STROKE, "stroke-width": String(stroke) }))
          path.setAttribute(name, value);
      } else if (path.hasAttribute(STROKE_MARK))
        for (const name of Object.keys(STROKE)) path.removeAttribute(name);
  });

/** A formula of which only its outline is stored. */
export function buildLatexSvgFromPath(
  path: string,
  [width, height]: readonly [width: number, height: number],
  color: string,
  strokeWidth = 0,
): string {
  const svg = document.createElementNS(SVG, "svg");
  svg.setAttribute("viewBox", `0 0 ${width} ${height}`);
  svg.setAttribute("width", String(width));
  svg.setAttribute("height", String(height));
  svg.setAttribute("preserveAspectRatio", "xMidYMid meet");
  const drawn = document.createElementNS(SVG, "path");
  drawn.setAttribute("d", path);
  // The colour is set on the root, and the path takes it up only through `currentColor`.
  drawn.setAttribute("fill", "currentColor");
  svg.append(drawn);
  return setLatexSvgStroke(setSvgColor(new XMLSerializer().serializeToString(svg), color), strokeWidth);
}

export interface CleanLatexSvg {
  svg: string;
  viewBox: [width: number, height: number];
  /** The path; only of a drawing that is nothing but this one. */
  path?: string;
}

/** A drawing as a formula is stored: it fits any box, and has its colour within it. */
export function cleanLatexSvg(text: string, color?: string): CleanLatexSvg {
  const safe = sanitizeSvg(stripUnsafeSvgMarkup(text));
  const root = safe && parseSvg(safe);
  if (!root) throw new Error("LaTeX SVG 解析失败");
  const { width, height, viewBox } = readSvgViewBox(root);
  const fields = {
    viewBox,
    width: String(width),
    height: String(height),
    preserveAspectRatio: "xMidYMid meet",
  };
  // This replaces sizes with units, such as `ex`, by the plain numbers of the view box.
  for (const [name, value] of Object.entries(fields)) root.setAttribute(name, value);
  const drawing = new XMLSerializer().serializeToString(root);
  const path = onlyPathOf(root, viewBox);
  return {
    svg: color ? setSvgColor(drawing, color) : drawing,
    viewBox: [width, height],
    ...(path && { path }),
  };
}

/** The first of several would be a single letter of the formula. */
function onlyPathOf(root: Element, viewBox: string): string | undefined {
  const [path, ...others] = root.querySelectorAll("path");
  // The path data alone would lose transforms, bars, text and any origin but 0 0, which
  // `buildLatexSvgFromPath` can't put back.
  const isPlain = !root.querySelector("[transform], use, rect, text") && viewBox.startsWith("0 0 ");
  return (isPlain && others.length === 0 && path?.getAttribute("d")) || undefined;
}

/**
 * Without the encoding, a `#` in the markup would end the data and begin a fragment.
 */
export const svgAddress = (svg: string): string =>
  `data:image/svg+xml;charset=utf-8,${encodeURIComponent(svg)}`;

const MOST_PIXELS = 16_000_000;

/** A drawing as a PNG in a data address, for programs that draw no formulas. */
export async function rasterizeSvgToPng(
  svg: string,
  width: number,
  height: number,
  scale = 3,
): Promise<string> {
  const [canvasWidth, canvasHeight] = rasterSize(width, height, scale);
  // The address has to last until the picture is decoded; `finally` frees it after a failure too.
  const address = URL.createObjectURL(new Blob([svg], { type: "image/svg+xml;charset=utf-8" }));
  try {
    const picture = new Image();
    picture.src = address;
    await picture.decode().catch(() => {
      throw new Error("SVG 转 PNG 失败");
    });
    const canvas = document.createElement("canvas");
    Object.assign(canvas, { width: canvasWidth, height: canvasHeight });
    const context = canvas.getContext("2d");
    if (!context) throw new Error("Canvas 初始化失败");
    context.drawImage(picture, 0, 0, canvasWidth, canvasHeight);
    return canvas.toDataURL("image/png");
  } finally {
    URL.revokeObjectURL(address);
  }
}

/**
 * Each side is at least 1 before and after scaling. Too many pixels shrink both sides by the same
 * factor: 2000 by 2000 at scale 4 is 64 million, the factor is √(16/64) = 0.5, and 4000 by 4000
 * remains. Rounding down keeps large results within the limit.
 */
export function rasterSize(width: number, height: number, scale: number): [width: number, height: number] {
  const sides = [width, height].map((side) => Math.max(1, Math.round(Math.max(1, Math.round(side)) * scale)));
  const [across = 1, down = 1] = sides;
  if (across * down <= MOST_PIXELS) return [across, down];
  const factor = Math.sqrt(MOST_PIXELS / (across * down));
  return [Math.max(1, Math.floor(across * factor)), Math.max(1, Math.floor(down * factor))];
}
