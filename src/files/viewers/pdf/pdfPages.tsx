import type { PDFDocumentProxy } from "pdfjs-dist";
import {
  type Ref,
  type RefObject,
  useCallback,
  useEffect,
  useImperativeHandle,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from "react";
import { keepInWindow, readFromWindow } from "#src/services/windowMemory.ts";
import { useElementSize } from "#src/ui/useElementSize.ts";
import { askPdf } from "./askPdf.ts";
import { BboxHighlightLayer, type PdfBbox } from "./bboxHighlightLayer.tsx";
import {
  clampPdfPage,
  getPdfPageLayout,
  PDF_VIRTUALIZE_THRESHOLD,
  type PdfPageSize,
  resolvePdfToolbarPage,
  sizeOf,
} from "./pageLayout.ts";
import { PdfPage } from "./pdfPage.tsx";

export interface PdfPagesHandle {
  goTo: (page: number) => void;
}

export interface PdfPagesProps {
  pdf: PDFDocumentProxy;
  /** The pages' name for screen readers. */
  label: string;
  zoom: number;
  /** The page that somebody has come to, from 1. */
  onPage: (page: number) => void;
  bboxes: Readonly<Record<number, readonly PdfBbox[]>> | undefined;
  onBboxClick: ((bbox: PdfBbox) => void) | undefined;
  scrollerRef: RefObject<HTMLDivElement | null>;
  handleRef: Ref<PdfPagesHandle>;
  /** Under which the window remembers where somebody was; none for what has no place of its own. */
  place: string | undefined;
}

const GAP_PX = 12;
/** How much is drawn above and below the pane, as a share of its height. */
const AHEAD = 0.75;

interface Place {
  /** The page's index, from 0. */
  index: number;
  /** How much of the page's height lies above the pane's upper edge. */
  part: number;
}

/** All pages below each other. Whatever changes their sizes, the words in sight stay in sight. */
export function PdfPages(props: PdfPagesProps) {
  const { pdf, label, zoom, onPage, bboxes, onBboxClick, scrollerRef, handleRef, place } = props;
  const count = pdf.numPages;
  const pane = useElementSize(scrollerRef);
  const [sizes, setSizes] = useState<ReadonlyMap<number, PdfPageSize>>(new Map());
  const [scrollTop, setScrollTop] = useState(0);
  const at = useRef<Place>((place && (readFromWindow(place) as Place)) || { index: 0, part: 0 });

  const noteSize = useCallback(
    (number: number, size: PdfPageSize) =>
      setSizes((known) => {
        const { w, h } = known.get(number) ?? {};
        return w === size.w && h === size.h ? known : new Map(known).set(number, size);
      }),
    [],
  );
  useEffect(() => {
    askPdf(() => pdf.getPage(1))?.then(
      (page) => noteSize(1, sizeOf(page)),
      () => undefined,
    );
  }, [pdf, noteSize]);

  const { boxes, height, width } = useMemo(
    () => placePages({ count, sizes, width: pane.width, zoom }),
    [count, sizes, pane.width, zoom],
  );

  const goTo = ({ index, part }: Place) => {
    const [scroller, box] = [scrollerRef.current, boxes[index]];
    at.current = { index, part };
    if (scroller && box) scroller.scrollTop = box.top + part * box.displayHeight - (part > 0 ? 0 : GAP_PX);
  };
  useImperativeHandle(handleRef, () => ({
    goTo: (page) => goTo({ index: clampPdfPage(page, count) - 1, part: 0 }),
  }));
  const stay = useRef(goTo);
  useLayoutEffect(() => {
    stay.current = goTo;
  });
  useLayoutEffect(() => {
    stay.current(at.current);
    const scroller = scrollerRef.current!;
    scroller.scrollLeft = (scroller.scrollWidth - scroller.clientWidth) / 2;
  }, [boxes, scrollerRef]);

  const noteScroll = () => {
    const scroller = scrollerRef.current!;
    const { scrollTop: top, clientHeight, scrollHeight } = scroller;
    if (clientHeight === 0 || boxes.length === 0) return;
    const index = Math.max(
      0,
      boxes.findIndex((box) => box.top + box.displayHeight > top + GAP_PX),
    );
    const box = boxes[index]!;
    at.current = { index, part: Math.max(0, (top - box.top) / box.displayHeight) };
    setScrollTop(top);
    const isAtEnd = top > 0 && top + clientHeight >= scrollHeight - 1;
    onPage(resolvePdfToolbarPage({ startIndex: isAtEnd ? count - 1 : index }, count));
    if (place) keepInWindow(place, at.current);
  };

  const [from, to] = [scrollTop - pane.height * AHEAD, scrollTop + pane.height * (1 + AHEAD)];
  return (
    <div
      ref={scrollerRef}
      role="region"
      aria-label={label}
      // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- for the keys that scroll
      tabIndex={0}
      onScroll={noteScroll}
      className="relative min-h-0 flex-1 overflow-auto bg-sunken [overflow-anchor:none] focus-visible:-outline-offset-2"
    >
      <div className="relative" style={{ height, width }}>
        {boxes.map(({ top, left, displayWidth, displayHeight, size }, index) => {
          const isInSight = top + displayHeight > from && top < to;
          if (!isInSight && count >= PDF_VIRTUALIZE_THRESHOLD) return null;
          return (
            <PdfPage
              key={index}
              pdf={pdf}
              number={index + 1}
              size={size}
              style={{ top, left, width: displayWidth, height: displayHeight }}
              isInSight={isInSight}
              onSize={noteSize}
              onGoTo={(destination) =>
                void findPage(pdf, destination).then((page) => goTo({ index: page, part: 0 }))
              }
            >
              <BboxHighlightLayer
                bboxes={bboxes?.[index + 1] ?? []}
                pageWidth={size.w}
                pageHeight={size.h}
                scale={displayWidth / size.w}
                onBboxClick={onBboxClick}
              />
            </PdfPage>
          );
        })}
      </div>
    </div>
  );
}

interface Pages {
  count: number;
  sizes: ReadonlyMap<number, PdfPageSize>;
  width: number;
  zoom: number;
}

/** Where the pages lie; nothing before the first one and the pane have a size. */
function placePages({ count, sizes, width, zoom }: Pages) {
  const first = sizes.get(1);
  if (!first || width === 0) return { boxes: [], height: 0, width: 0 };
  let top = GAP_PX;
  const rows = Array.from({ length: count }, (_, index) => {
    const size = sizes.get(index + 1) ?? first;
    const { displayWidth, displayHeight } = getPdfPageLayout(width, size, zoom);
    const box = { top, size, displayWidth, displayHeight };
    top += displayHeight + GAP_PX;
    return box;
  });
  const whole = rows.reduce((most, { displayWidth }) => Math.max(most, displayWidth + 2 * GAP_PX), width);
  const boxes = rows.map((row) => ({ ...row, left: (whole - row.displayWidth) / 2 }));
  return { boxes, height: top, width: whole };
}

/** The index of the page that is the target of a link, from 0. */
async function findPage(pdf: PDFDocumentProxy, destination: unknown): Promise<number> {
  const target = typeof destination === "string" ? await pdf.getDestination(destination) : destination;
  const [page] = Array.isArray(target) ? (target as unknown[]) : [];
  if (typeof page === "number") return page;
  return page ? pdf.getPageIndex(page as Parameters<PDFDocumentProxy["getPageIndex"]>[0]) : 0;
}
