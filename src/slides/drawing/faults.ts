import type { DrawingFault } from "#protocol/slides/drawing.ts";
import { groundOfElement, isVisible } from "#protocol/slides/inks.ts";
import type { Presentation, SlidePage, SlideTheme } from "#protocol/slides/model.ts";
import { normalizeHexColor } from "#protocol/slides/themeColors.ts";

/** By how much words may stand over without being a fault: rounding, and shadows of letters. */
const TOLERATED_PX = 2;
const WORDS = ".kivslide-text-content, .kivslide-shape-text";

interface Words {
  id: string;
  box: DOMRect;
}

/** What looks wrong on drawn pages, which have their ids in `data-page-id`. */
export const findFaults = (root: ParentNode, { pages, theme }: Presentation): DrawingFault[] =>
  [...root.querySelectorAll<HTMLElement>("[data-page-id]")].flatMap((drawn) =>
    faultsOnPage(
      drawn,
      pages.find(({ id }) => id === drawn.dataset["pageId"]),
      theme,
    ),
  );

function faultsOnPage(page: HTMLElement, stored: SlidePage | undefined, theme: SlideTheme): DrawingFault[] {
  const pageId = page.dataset["pageId"]!;
  // what stands around it is as wide as the window
  const paper = page.querySelector(".kivslide-slide")!.getBoundingClientRect();
  const texts = new Array<Words>();
  const faults = [...page.querySelectorAll<HTMLElement>("[data-element-id]")].flatMap((frame) => {
    const about = { page: pageId, element: frame.dataset["elementId"]! };
    const found = new Array<DrawingFault>();
    const box = frame.getBoundingClientRect();
    const table = frame.querySelector(".kivslide-table")?.getBoundingClientRect();
    if (isBeyond(box, paper) || (table && isBeyond(table, paper))) found.push({ ...about, kind: "outside" });
    if (frame.querySelector(".kivslide-missing")) found.push({ ...about, kind: "missingPicture" });
    const words = frame.querySelector<HTMLElement>(WORDS);
    if (words?.textContent?.trim()) {
      const missing = missingRoom(words);
      // a line is higher than its letters: the room below the last ones may be missing
      const tolerated = Math.max(TOLERATED_PX, parseFloat(getComputedStyle(words).fontSize) / 5);
      if (missing > tolerated) found.push({ ...about, kind: "overflow", missing: Math.ceil(missing) });
      const color = stored && faintColor(words, about.element, stored, theme);
      if (color) found.push({ ...about, kind: "faint", color });
      texts.push({ id: about.element, box: boxOfWords(words) });
    }
    if (table) {
      // its rows are never lower than their words
      const missing = table.height - box.height;
      if (missing > TOLERATED_PX) found.push({ ...about, kind: "overflow", missing: Math.ceil(missing) });
      texts.push({ id: about.element, box: table });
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

/** The colour of words that are lost on what they lie on. */
function faintColor(words: HTMLElement, id: string, page: SlidePage, theme: SlideTheme): string | undefined {
  const elements = [...(page.masterElements ?? []), ...page.elements];
  const at = elements.findIndex((element) => element.id === id);
  const ground = at < 0 ? undefined : groundOfElement(elements[at]!, elements.slice(0, at), page, theme);
  if (!ground) return undefined;
  const texts = document.createTreeWalker(words, NodeFilter.SHOW_TEXT);
  while (texts.nextNode()) {
    const around = texts.currentNode.parentElement!;
    // marked words have a ground of their own
    if (!texts.currentNode.textContent?.trim() || around.closest("mark")) continue;
    const { color } = getComputedStyle(around);
    if (!isVisible(color, ground)) return normalizeHexColor(color);
  }
  return undefined;
}

/** The box of the letters themselves: that around them may be much larger. */
function boxOfWords(words: HTMLElement): DOMRect {
  const range = document.createRange();
  range.selectNodeContents(words);
  return range.getBoundingClientRect();
}

const isOver = (above: DOMRect, below: DOMRect) =>
  Math.min(above.right, below.right) - Math.max(above.left, below.left) > TOLERATED_PX &&
  Math.min(above.bottom, below.bottom) - Math.max(above.top, below.top) > TOLERATED_PX;
