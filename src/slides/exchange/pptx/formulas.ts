/*
 * Writes a formula as a PNG with an SVG beside it. The drawing is found first, then coloured and
 * given its stroke, then fitted to the box, and both pictures are made from that one fitted SVG.
 * The alternative text holds the source and the settings. Without a drawing the slide gets a
 * placeholder.
 */
import { buildLatexFallbackSvg, encodeLatexAltText, isLatexFallbackSvg } from "#protocol/slides/formulas.ts";
import type { SlideLatexElement } from "#protocol/slides/model.ts";
import {
  buildLatexSvgFromPath,
  rasterizeSvgToPng,
  setLatexSvgStroke,
  setSvgColor,
} from "../../elements/formulas/latexSvg.ts";
import { renderLatexToSvg } from "../../elements/formulas/renderLatex.ts";
import { addElementPlaceholder, objectSettings } from "./common.ts";
import type { PptxExportContext } from "./context.ts";
import { pictureFromDataUri } from "./sources.ts";
import type { SlidePart } from "./writer/slidePart.ts";

const INK = "#111111";

/** A picture that carries the formula in its alternative text, by which it comes back as one. */
export async function exportLatexElement(
  slide: SlidePart,
  formula: SlideLatexElement,
  context: PptxExportContext,
): Promise<void> {
  const { latex, path, viewBox, fixedRatio, width, height } = formula;
  const color = formula.color || INK;
  // A missing or infinite stroke counts as 0, and so does a negative one.
  const strokeWidth = Number.isFinite(formula.strokeWidth) ? Math.max(0, formula.strokeWidth) : 0;
  const drawn = await drawingOf(formula, color, strokeWidth);
  const svg = drawn && setLatexSvgStroke(setSvgColor(drawn, color), strokeWidth);
  if (!svg) {
    addElementPlaceholder(slide, formula);
    return;
  }
  // The drawing is stored as it was found, before colour and stroke are applied; both are stored
  // beside it.
  const altText = encodeLatexAltText({
    latex,
    svg: drawn,
    ...(path && { path }),
    ...(viewBox && { viewBox }),
    color,
    strokeWidth,
    fixedRatio,
  });
  const fitted = fitInto(svg, width, height);
  const data = pictureFromDataUri(await rasterizeSvgToPng(fitted, width, height));
  await slide.addPicture(data, {
    ...objectSettings(formula, context),
    altText,
    // office programs know no current colour
    svg: new TextEncoder().encode(fitted.replaceAll("currentColor", color)),
  });
}

async function drawingOf(
  { svg, path, viewBox, latex, width, height }: SlideLatexElement,
  color: string,
  strokeWidth: number,
): Promise<string | undefined> {
  // The stored drawing wins unless it is a mere fallback; then the path is used, and only then is
  // the source rendered anew. If rendering fails a new fallback is built, while blank source gives
  // nothing.
  if (svg && !isLatexFallbackSvg(svg)) return svg;
  if (path && viewBox) return buildLatexSvgFromPath(path, viewBox, color, strokeWidth);
  if (!latex.trim()) return undefined;
  return renderLatexToSvg(latex, { color }).then(
    (drawing) => drawing.svg,
    () => buildLatexFallbackSvg(latex, color, width, height),
  );
}

/** A picture fills its box: the drawing gets the box's size, and keeps its own proportions within it. */
function fitInto(svg: string, width: number, height: number): string {
  const root = new DOMParser().parseFromString(svg, "image/svg+xml").documentElement;
  root.setAttribute("width", String(width));
  root.setAttribute("height", String(height));
  // A square drawing with a view box, in a box of 200 by 100, is shown at 100 by 100 with 50 free
  // on either side.
  root.setAttribute("preserveAspectRatio", "xMidYMid meet");
  return new XMLSerializer().serializeToString(root);
}
