/*
 * Shows a formula as an image whose address is made from SVG text. A stored drawing is preferred;
 * otherwise the source is rendered once and kept in a map that all formulas share. If rendering
 * fails, the element's raster picture is used, and after that a substitute built from its path or
 * source.
 */
import { useEffect, useMemo, useState } from "react";
import {
  buildLatexFallbackSvg,
  isLatexFallbackSvg,
  isViewBox,
  setLatexSvgTools,
} from "#protocol/slides/formulas.ts";
import type { SlideLatexElement } from "#protocol/slides/model.ts";
import { useAssetAddress } from "../assets.ts";
import {
  buildLatexSvgFromPath,
  sanitizeSvg,
  setLatexSvgStroke,
  setSvgColor,
  svgAddress,
} from "./latexSvg.ts";
import { keepPending } from "../pending.ts";
import { renderLatexToSvg } from "./renderLatex.ts";

const inColor = (svg: string, color: string, strokeWidth: number) =>
  setLatexSvgStroke(setSvgColor(svg, color), strokeWidth);

// before any deck is read
setLatexSvgTools({ sanitizeSvg, prepareLatexSvg: inColor });

/** A formula by its stored drawing, or drawn anew where there is none. A picture can do nothing on the page. */
export function LatexElementView({ element }: { element: SlideLatexElement }) {
  const { latex, svg, color, strokeWidth } = element;
  // A stored fallback counts as no drawing, so the formula is rendered from its source after all.
  const stored = svg && !isLatexFallbackSvg(svg) ? svg : undefined;
  // Hooks must run on each render, so an empty source tells this one that there is nothing to do.
  const drawn = useDrawing(stored === undefined ? latex : "");
  const raster = useAssetAddress(element.rasterSrc);
  const drawing = stored ?? drawn;
  // Undefined means still rendering and shows nothing, while "" means there will be no drawing and
  // leads to the raster or the substitute.
  const address = useMemo(() => {
    if (drawing) return svgAddress(inColor(drawing, color, strokeWidth));
    return drawing === undefined ? undefined : raster || svgAddress(substitute(element));
  }, [drawing, color, strokeWidth, raster, element]);
  if (!address) return null;
  return (
    <img
      src={address}
      alt={latex}
      draggable={false}
      style={{ display: "block", width: "100%", height: "100%", maxWidth: "none", objectFit: "contain" }}
    />
  );
}

function substitute({ path, viewBox, color, strokeWidth, latex, width, height }: SlideLatexElement): string {
  return path && isViewBox(viewBox)
    ? buildLatexSvgFromPath(path, viewBox, color, strokeWidth)
    : buildLatexFallbackSvg(latex, color, width, height);
}

/** Drawn formulas by their sources; "" for one that can't be read. */
const drawings = new Map<string, string>();
const MOST = 500;

/** The drawn formula; nothing while it is being drawn. */
function useDrawing(latex: string): string | undefined {
  // The value is never read; setting it only causes a render that looks into the map again.
  const [, setDrawn] = useState("");
  const known = drawings.get(latex);
  useEffect(() => {
    // A failed formula is known as "", not undefined, so it isn't tried again while it stays in
    // the map.
    if (!latex || known !== undefined) return undefined;
    let isAsked = true;
    const keep = (svg: string) => {
      // A Map keeps the order of insertion, so the first key is the oldest entry.
      if (drawings.size >= MOST) drawings.delete(drawings.keys().next().value!);
      drawings.set(latex, svg);
      if (isAsked) setDrawn(latex);
    };
    keepPending(renderLatexToSvg(latex)).then(
      ({ svg }) => keep(svg),
      () => keep(""),
    );
    // A late result still goes into the map, but no longer sets state here.
    return () => void (isAsked = false);
  }, [latex, known]);
  return latex ? known : "";
}
