import type { DrawingFault } from "#protocol/slides/drawing.ts";

/** Rounding, and shadows of letters. */
const TOLERATED_PX = 2;
const WORDS = ".kivslide-text-content, .kivslide-shape-text";

interface Words {
  id: string;
  box: DOMRect;
}

/** What looks wrong on drawn pages, which have their ids in `data-page-id`. */
export const findFaults = (root: ParentNode): DrawingFault[] =>
  [...root.querySelectorAll<HTMLElement>("[data-page-id]")].flatMap(faultsOnPage);

function faultsOnPage(page: HTMLElement): DrawingFault[] {
  const pageId = page.dataset["pageId"]!;
  // what stands around it is as wide as the window
  const paper = page.querySelector(".kivslide-slide")!.getBoundingClientRect();
  const texts = new Array<Words>();
  const faults = [...page.querySelectorAll<HTMLElement>("[data-element-id]")].flatMap((frame) => {
    const about = { page: pageId, element: frame.dataset["elementId"]! };
    const found = new Array<DrawingFault>();
    if (isBeyond(frame.getBoundingClientRect(), paper)) found.push({ ...about, kind: "outside" });
    if (frame.querySelector(".kivslide-missing")) found.push({ ...about, kind: "missingPicture" });
    const words = frame.querySelector<HTMLElement>(WORDS);
    if (words?.textContent?.trim()) {
      const missing = missingRoom(words);
      if (missing > TOLERATED_PX) found.push({ ...about, kind: "overflow", missing: Math.ceil(missing) });
      texts.push({ id: about.element, box: boxOfWords(words) });
    }
    return found;
  });
  const covered = texts.flatMap(({ id, box }, at) =>
    texts
      .slice(at + 1)
      .filter((above) => isOver(above.box, box))
      .map((above): DrawingFault => ({ page: pageId, element: id, kind: "covered", by: above.id })),
  );
  return [...faults, ...covered];
}

const isBeyond = (box: DOMRect, paper: DOMRect) =>
  box.left < paper.left - TOLERATED_PX ||
  box.top < paper.top - TOLERATED_PX ||
  box.right > paper.right + TOLERATED_PX ||
  box.bottom > paper.bottom + TOLERATED_PX;

/** How much more its box would have to have; words that were shrunk to fit do. */
function missingRoom(words: HTMLElement): number {
  const box = words.parentElement!;
  if (words.style.transform) return 0;
  const { paddingTop, paddingBottom, paddingLeft, paddingRight, writingMode } = getComputedStyle(box);
  return writingMode.startsWith("vertical")
    ? words.scrollWidth - (box.clientWidth - parseFloat(paddingLeft) - parseFloat(paddingRight))
    : words.scrollHeight - (box.clientHeight - parseFloat(paddingTop) - parseFloat(paddingBottom));
}

/** Of the letters themselves: their box may be much larger. */
function boxOfWords(words: HTMLElement): DOMRect {
  const range = document.createRange();
  range.selectNodeContents(words);
  return range.getBoundingClientRect();
}

const isOver = (above: DOMRect, below: DOMRect) =>
  Math.min(above.right, below.right) - Math.max(above.left, below.left) > TOLERATED_PX &&
  Math.min(above.bottom, below.bottom) - Math.max(above.top, below.top) > TOLERATED_PX;
