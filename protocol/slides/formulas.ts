import { MAX_ALT_TEXT, readAltText, writeAltText } from "./altText.ts";

/** The longest formula: nobody writes longer ones, and deeply nested ones would hold up the window. */
export const LONGEST_LATEX = 4096;

/** A formula within the alternative text of its picture, by which a presentation of another program carries it. */
export interface LatexAltText {
  latex: string;
  svg?: string;
  path?: string;
  viewBox?: [width: number, height: number];
  color?: string;
  strokeWidth?: number;
  fixedRatio?: boolean;
}

/** Exported files keep it: it never changes. */
const PREFIX = "norvane-latex:";
const LEAST_SOURCE = 256;

/** What makes it too long goes: first the drawing, which can be made again, at last the end of the source. */
export function encodeLatexAltText({
  latex,
  svg,
  path,
  viewBox,
  color,
  strokeWidth,
  fixedRatio,
}: LatexAltText): string {
  const settings = {
    ...(color && { color }),
    ...(strokeWidth !== undefined && { strokeWidth }),
    ...(fixedRatio !== undefined && { fixedRatio }),
  };
  const drawing = { ...(path && { path }), ...(viewBox && { viewBox }) };
  const forms: LatexAltText[] = [
    { latex, ...(svg && { svg }), ...drawing, ...settings },
    { latex, ...drawing, ...settings },
    { latex, ...(viewBox && { viewBox }), ...settings },
    { latex, ...settings },
  ];
  let encoded = "";
  for (const form of forms) {
    encoded = written(form);
    if (encoded.length <= MAX_ALT_TEXT) return encoded;
  }
  const length = Math.max(LEAST_SOURCE, Math.floor((latex.length * MAX_ALT_TEXT) / encoded.length));
  return written({ latex: latex.slice(0, length), ...settings });
}

const written = (fields: LatexAltText) => writeAltText(PREFIX, fields);

/** The formula of which a picture was made; nothing for one that is no formula. */
export function decodeLatexAltText(altText: string | undefined): LatexAltText | undefined {
  const read = readAltText(PREFIX, altText);
  if (typeof read?.["latex"] !== "string") return undefined;
  const { latex, svg, path, color, strokeWidth, fixedRatio, viewBox } = read;
  return {
    latex,
    ...(typeof svg === "string" && svg && { svg }),
    ...(typeof path === "string" && path && { path }),
    ...(typeof color === "string" && color && { color }),
    ...(typeof strokeWidth === "number" && { strokeWidth }),
    ...(typeof fixedRatio === "boolean" && { fixedRatio }),
    ...(isViewBox(viewBox) && { viewBox }),
  };
}

export const isViewBox = (value: unknown): value is [width: number, height: number] =>
  Array.isArray(value) &&
  value.length === 2 &&
  value.every((each) => typeof each === "number" && Number.isFinite(each) && each > 0);

// ---- Drawing: only pages can, with what they register

export type LatexDrawing = { svg: string; path?: string; viewBox?: [width: number, height: number] };
export type LatexRenderer = (latex: string, color: string) => LatexDrawing | undefined;

/** Needs a document in which to read the markup. */
export interface LatexSvgTools {
  /** "" for what is no SVG. */
  sanitizeSvg(svg: string): string;
  /** A formula's drawing in its colour, with its stroke. */
  prepareLatexSvg(svg: string, color: string, strokeWidth: number): string;
}

let renderer: LatexRenderer | undefined;
/** Where nobody draws, drawings are passed on as they are. */
export let latexSvgTools: LatexSvgTools = {
  sanitizeSvg: stripUnsafeSvgMarkup,
  prepareLatexSvg: (svg) => svg,
};

export const setLatexRenderer = (draw: LatexRenderer): void => void (renderer = draw);
export const setLatexSvgTools = (tools: LatexSvgTools): void => void (latexSvgTools = tools);

/** Draws a formula; nothing while no renderer is there, or when it can't read the source. */
export const renderLatexSvg = (latex: string, color: string): LatexDrawing | undefined =>
  renderer?.(latex, color);

/** Takes out of a drawing what could run, without reading it as a document. */
export function stripUnsafeSvgMarkup(svg: string): string {
  return svg
    .replace(/<\?xml[\s\S]*?\?>/gi, "")
    .replace(/<!doctype[^>]*>/gi, "")
    .replace(/<script[\s\S]*?<\/script\s*>/gi, "")
    .replace(/<foreignObject[\s\S]*?<\/foreignObject\s*>/gi, "")
    .replace(/\son[a-z]+\s*=\s*(?:"[^"]*"|'[^']*')/gi, "")
    .replace(/\s(?:xlink:)?href\s*=\s*(?:"\s*javascript:[^"]*"|'\s*javascript:[^']*')/gi, "")
    .trim();
}

const MAX_SHOWN = 240;

/** The source itself, where a formula can't be drawn. */
export function buildLatexFallbackSvg(latex: string, color = "#111111", width = 320, height = 96): string {
  const w = Math.max(120, Math.round(Number.isFinite(width) ? width : 320));
  const h = Math.max(40, Math.round(Number.isFinite(height) ? height : 96));
  const line = latex.trim().replace(/\s+/g, " ") || "LaTeX";
  const shown = line.length > MAX_SHOWN ? `${line.slice(0, MAX_SHOWN - 3)}...` : line;
  const size = Math.min(28, Math.max(12, Math.round(0.28 * h)));
  return (
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${w} ${h}" width="${w}" height="${h}" ` +
    `preserveAspectRatio="xMidYMid meet"><rect x="0" y="0" width="${w}" height="${h}" fill="transparent"/>` +
    `<text x="12" y="${Math.round(h / 2)}" fill="${escapeXml(color || "#111111")}" dominant-baseline="middle" ` +
    `text-anchor="start" font-family="Times New Roman, serif" font-size="${size}">${escapeXml(shown)}</text></svg>`
  );
}

/** Whoever can draw the formula itself does so. */
export const isLatexFallbackSvg = (svg: string): boolean =>
  /<rect [^>]*fill="transparent"\s*\/><text x="12"/.test(svg);

const ENTITIES: Readonly<Record<string, string>> = {
  "&": "&amp;",
  "<": "&lt;",
  ">": "&gt;",
  '"': "&quot;",
  "'": "&apos;",
};
const escapeXml = (text: string) => text.replace(/[&<>"']/g, (sign) => ENTITIES[sign]!);
