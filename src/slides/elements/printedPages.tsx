import type { Presentation } from "#protocol/slides/model.ts";
import { SlidePageView } from "./slidePageView.tsx";

/** What is rounded up on paper would begin a new page. */
const PAPER_BELOW_PX = 1;

/** All pages of a deck below each other at their own size, each on its own sheet of paper. */
export function PrintedPages({ presentation }: { presentation: Presentation }) {
  const { pages, ...deck } = presentation;
  const size = `${deck.canvasWidth}px ${deck.canvasHeight + PAPER_BELOW_PX}px`;
  return (
    <>
      <style>{`@page { size: ${size}; margin: 0 }`}</style>
      {pages.map((page, at) => (
        // links within the deck lead here
        <div key={page.id} id={`page-${at + 1}`} data-page-id={page.id} style={{ breakAfter: "page" }}>
          <SlidePageView page={page} {...deck} mode="print" />
        </div>
      ))}
    </>
  );
}
