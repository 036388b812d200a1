import type { PDFPageProxy } from "pdfjs-dist";

/** The size of a page as it says itself, unscaled. */
export interface PdfPageSize {
  w: number;
  h: number;
}

export function sizeOf(page: PDFPageProxy): PdfPageSize {
  const { width: w, height: h } = page.getViewport({ scale: 1 });
  return { w, h };
}

/** From how many pages on only those in sight are there. */
export const PDF_VIRTUALIZE_THRESHOLD = 40;
/** The room to the left and the right of a page together. */
const PADDING_PX = 48;

/** A page never gets wider than the pane nor, by itself, larger than it is. */
export function getPdfPageLayout(containerWidth: number, page: PdfPageSize, zoom: number) {
  const fit = Math.min(1, Math.max(1, containerWidth - PADDING_PX) / page.w);
  const pixels = (length: number) => Math.max(1, Math.round(length));
  const [renderWidth, renderHeight] = [pixels(page.w * fit), pixels(page.h * fit)];
  return {
    renderWidth,
    renderHeight,
    displayWidth: pixels(renderWidth * zoom),
    displayHeight: pixels(renderHeight * zoom),
  };
}

export function clampPdfPage(page: number, count: number): number {
  if (!Number.isFinite(page)) return 1;
  return Math.min(Math.max(1, Math.floor(page)), Math.max(1, count));
}

/** The page that somebody is at, when this is the first one in sight. */
export const resolvePdfToolbarPage = ({ startIndex }: { startIndex: number }, count: number): number =>
  count === 0 ? 1 : clampPdfPage(startIndex + 1, count);
