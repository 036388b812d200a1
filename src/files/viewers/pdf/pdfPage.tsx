import { type PDFDocumentProxy, type PDFPageProxy, TextLayer } from "pdfjs-dist";
import { type CSSProperties, type ReactNode, use, useEffect, useRef, useState } from "react";
import { createLogger } from "#src/services/log.ts";
import { LinkContext } from "#src/ui/linkContext.ts";
import { askPdf } from "./askPdf.ts";
import { type PdfPageSize, sizeOf } from "./pageLayout.ts";
import "./textLayer.css";

export interface PdfPageProps {
  pdf: PDFDocumentProxy;
  /** The page's number, from 1. */
  number: number;
  /** The page's size, as it is believed to be until it has been read. */
  size: PdfPageSize;
  /** The page's box, with its width in pixels. */
  style: CSSProperties & { width: number };
  /** Whether the page is in sight; others have their text, to be found and marked, and no picture. */
  isInSight: boolean;
  onSize: (number: number, size: PdfPageSize) => void;
  onGoTo: (destination: unknown) => void;
  /** What lies on the page. */
  children?: ReactNode;
}

/** Most pixels that are drawn of a page: browsers draw no more at once. */
const MAX_PIXELS = 16_000_000;

const log = createLogger("Files");

export function PdfPage({ pdf, number, size, style, isInSight, onSize, onGoTo, children }: PdfPageProps) {
  const [page, setPage] = useState<PDFPageProxy>();
  const { width } = style;
  useEffect(() => {
    let isOver = false;
    const read = async () => {
      const next = await askPdf(() => pdf.getPage(number));
      if (isOver || !next) return;
      setPage(next);
      onSize(number, sizeOf(next));
    };
    read().catch((error: unknown) => {
      if (!isOver) log.warn("a page can't be read:", error);
    });
    return () => {
      isOver = true;
    };
  }, [pdf, number, onSize]);
  const canvas = useCanvas(page, isInSight ? width : 0);
  const text = useText(page);
  return (
    <div
      data-page-number={number}
      style={{ ...style, "--total-scale-factor": width / size.w } as CSSProperties}
      className="absolute overflow-hidden bg-white ring-1 ring-line"
    >
      <div ref={canvas} className="absolute inset-0 [&>canvas]:size-full" />
      <div ref={text} className="textLayer" />
      {page && <Annotations page={page} onGoTo={onGoTo} />}
      {children}
    </div>
  );
}

/** Draws the page as sharp as the screen is. The last picture stays until the next one is ready. */
export function useCanvas(page: PDFPageProxy | undefined, width: number) {
  const place = useRef<HTMLDivElement>(null);
  const drawn = useRef(0);
  useEffect(() => {
    const box = place.current;
    if (!box || drawn.current === width) return undefined;
    if (width === 0) {
      drawn.current = 0;
      return box.replaceChildren();
    }
    if (!page) return undefined;
    const full = page.getViewport({ scale: 1 });
    const sharp = (width / full.width) * devicePixelRatio;
    const most = Math.sqrt(MAX_PIXELS / (full.width * full.height));
    const viewport = page.getViewport({ scale: Math.min(sharp, most) });
    const canvas = document.createElement("canvas");
    canvas.width = Math.max(1, Math.floor(viewport.width));
    canvas.height = Math.max(1, Math.floor(viewport.height));
    const task = askPdf(() => page.render({ canvas, viewport }));
    if (!task) return undefined;
    task.promise.then(
      () => {
        drawn.current = width;
        box.replaceChildren(canvas);
      },
      (error: Error) => {
        if (error.name !== "RenderingCancelledException") log.warn("a page can't be drawn:", error);
      },
    );
    return () => task.cancel();
  }, [page, width]);
  return place;
}

/** Lays the text over the page, to be marked, copied and found. It grows with that by itself. */
function useText(page: PDFPageProxy | undefined) {
  const place = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const container = place.current;
    if (!container || !page || container.hasChildNodes()) return undefined;
    const textContentSource = askPdf(() => page.streamTextContent());
    if (!textContentSource) return undefined;
    const layer = new TextLayer({
      container,
      textContentSource,
      viewport: page.getViewport({ scale: 1 }),
    });
    let isWhole = false;
    layer.render().then(
      () => {
        isWhole = true;
      },
      (error: Error) => {
        if (error.name !== "AbortException") log.warn("a page's text can't be read:", error);
      },
    );
    return () => {
      if (isWhole) return;
      layer.cancel();
      container.replaceChildren();
    };
  }, [page]);
  return place;
}

interface Annotation {
  id: string;
  subtype: string;
  /** Where the note lies: two corners, from the lower left of the page. */
  rect: [number, number, number, number];
  url?: string;
  dest?: unknown;
  contentsObj?: { str: string };
}

/** Links, and what somebody has written on the page. The page's picture has the look of both. */
function Annotations({ page, onGoTo }: { page: PDFPageProxy; onGoTo: (destination: unknown) => void }) {
  const [found, setFound] = useState<Annotation[]>([]);
  const openLink = use(LinkContext);
  useEffect(() => {
    askPdf(() => page.getAnnotations())?.then(setFound, (error: unknown) =>
      log.debug("a page's links can't be read:", error),
    );
  }, [page]);
  const viewport = page.getViewport({ scale: 1 });
  const share = (part: number, whole: number) => `${(part / whole) * 100}%`;
  return found.map(({ id, subtype, rect, url, dest, contentsObj }) => {
    const [x0, y0] = viewport.convertToViewportPoint(rect[0], rect[1]) as [number, number];
    const [x1, y1] = viewport.convertToViewportPoint(rect[2], rect[3]) as [number, number];
    const style = {
      left: share(Math.min(x0, x1), viewport.width),
      top: share(Math.min(y0, y1), viewport.height),
      width: share(Math.abs(x1 - x0), viewport.width),
      height: share(Math.abs(y1 - y0), viewport.height),
    };
    const note = contentsObj?.str;
    if (subtype === "Link" && (url || dest))
      return (
        <button
          key={id}
          type="button"
          title={url ?? note}
          aria-label={url ?? note ?? "↪"}
          style={style}
          onClick={() => (url ? openLink(url, true) : onGoTo(dest))}
          className="absolute z-1 cursor-pointer hover:bg-[#3b82f6]/10"
        />
      );
    return note ? <div key={id} title={note} style={style} className="absolute z-1" /> : null;
  });
}
