import type { Presentation } from "#protocol/slides/model.ts";
import { SlidePageView } from "./slidePageView.tsx";

/** What is rounded up on paper would begin a new page. */
const PAPER_BELOW_PX = 1;

interface PrintedPagesProps {
  presentation: Presentation;
  /** The numbers of the pages, where they are only some of a deck. */
  numbers?: readonly number[];
  /** The numbers of pages that aren't here, to which links lead all the same: on paper, a link to nothing is none. */
  elsewhere?: readonly number[];
}

/** All pages of a deck below each other at their own size, each on its own sheet of paper. */
export function PrintedPages({ presentation, numbers, elsewhere = [] }: PrintedPagesProps) {
  const { pages, ...deck } = presentation;
  const size = `${deck.canvasWidth}px ${deck.canvasHeight + PAPER_BELOW_PX}px`;
  return (
    <>
      <style>{`@page { size: ${size}; margin: 0 }`}</style>
      <div style={{ position: "absolute" }}>
        {elsewhere.map((number) => (
          <i key={number} id={placeOfPage(number)} />
        ))}
      </div>
      {pages.map((page, at) => (
        <div
          key={page.id}
          id={placeOfPage(numbers?.[at] ?? at + 1)}
          data-page-id={page.id}
          style={{ breakAfter: "page" }}
        >
          <SlidePageView page={page} {...deck} mode="print" />
        </div>
      ))}
    </>
  );
}

/** The name of a page's place, to which links within the deck lead. */
const placeOfPage = (number: number) => `page-${number}`;
