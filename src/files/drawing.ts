import { widgetColorStyle } from "./widgetColors.ts";
import { widgetLetterStyle } from "./widgetLetters.ts";

/** An SVG that stands by itself: as a picture its scripts don't run, and it loads nothing. */
export interface Drawing {
  svg: string;
  width: number;
  height: number;
  /** Whether there is no line in the drawing yet. */
  isEmpty: boolean;
}

/** The size of drawings that don't say how large they are. */
const UNSIZED = { width: 680, height: 400 };

/** Reads a drawing as agents write it: without its namespace, with words around it, or only as far as it has come. */
export function normalizeSvgCode(code: string): Drawing | null {
  // read as HTML, which forgives everything; nothing in such a document runs or loads
  const svg = new DOMParser().parseFromString(withoutHandlers(code), "text/html").querySelector("svg");
  if (!svg) return null;
  const { width, height } = sizeOf(svg);
  svg.setAttribute("width", String(width));
  svg.setAttribute("height", String(height));
  if (!svg.hasAttribute("viewBox")) svg.setAttribute("viewBox", `0 0 ${width} ${height}`);
  // else it would be pulled out of shape
  if (svg.getAttribute("preserveAspectRatio") === "none") svg.removeAttribute("preserveAspectRatio");
  // an empty one, too, keeps its end tag, so that something can be put inside
  const written = new XMLSerializer().serializeToString(svg).replace(/^(<svg[^>]*)\/>$/, "$1></svg>");
  return { svg: written, width, height, isEmpty: svg.childElementCount === 0 };
}

/** Takes scripts out of a drawing: they would do nothing, and the page's policy would report each. */
const withoutHandlers = (code: string) =>
  code.replace(/<[a-z][^>]*>/gi, (tag) => tag.replace(/\son(?=[a-z]+\s*=)/gi, " data-on"));

function sizeOf(svg: Element) {
  const [, , boxWidth, boxHeight] = (svg.getAttribute("viewBox") ?? "")
    .trim()
    .split(/[\s,]+/)
    .map(Number);
  const width = positive(boxWidth) ?? positive(lengthOf(svg, "width"));
  const height = positive(boxHeight) ?? positive(lengthOf(svg, "height"));
  if (!width && !height) return UNSIZED;
  return { width: (width ?? height)!, height: (height ?? width)! };
}

/** "100%" says nothing of its size. */
const lengthOf = (svg: Element, name: string) =>
  Number(/^\s*([\d.]+)\s*(px)?\s*$/.exec(svg.getAttribute(name) ?? "")?.[1]);

const positive = (value: number | undefined) =>
  value !== undefined && Number.isFinite(value) && value > 0 ? value : undefined;

/** A drawing in the colours that the window has now. */
export function withColors({ svg }: Drawing): string {
  const [tag = ""] = /^<svg[^>]*>/.exec(svg) ?? [];
  // a drawing that says nothing of its letters has black ones
  const letters = tag.includes(" fill=") ? "" : "svg { fill: var(--text); }";
  const style = `${widgetLetterStyle()} ${widgetColorStyle()} svg { color: var(--text); font-family: Inter, system-ui, sans-serif; } ${letters}`;
  return `${tag}<style>${style}</style>${svg.slice(tag.length)}`;
}

/** A drawing's address for an `img`. */
export const drawingAddress = (drawing: Drawing): string =>
  `data:image/svg+xml,${encodeURIComponent(withColors(drawing))}`;
