import { frameOf } from "#protocol/slides/boxes.ts";
import type { SlideElement } from "#protocol/slides/model.ts";
import type { CanvasTools } from "../canvasTools.ts";
import type { Drafts } from "../geometry/drafts.ts";

/**
 * How many shapes get their corners and heads drawn anew at each movement; more of them are stretched until the end.
 */
const MOST_REDRAWN = 20;

/**
 * Moves the frames of elements themselves, past React: only so can hundreds of them follow the pointer. Lines, and shapes
 * that get another size, are drawn anew (`redrawnOf`).
 */
export function createDraftDrawing(tools: CanvasTools) {
  const touched = new Map<string, HTMLElement>();
  const elementsNow = () => tools.deck.store.getState().currentPage()?.elements ?? [];

  function clear() {
    const now = new Map(elementsNow().map((element) => [element.id, element]));
    for (const [id, { style }] of touched) {
      style.translate = "";
      style.rotate = "";
      const element = now.get(id);
      if (element) Object.assign(style, { width: `${element.width}px`, height: `${element.height}px` });
    }
    touched.clear();
  }

  return {
    show(drafts: Drafts) {
      // somebody else may have moved them meanwhile, and React puts frames where the deck has them
      for (const element of elementsNow()) {
        const draft = drafts.get(element.id);
        if (!draft || isRedrawn(element, draft, drafts)) continue;
        const frame = touched.get(element.id) ?? tools.frame(element.id);
        if (!frame) continue;
        touched.set(element.id, frame);
        const { style } = frame;
        style.translate = `${draft.x - element.x}px ${draft.y - element.y}px`;
        style.rotate = `${frameOf(draft).turn - frameOf(element).turn}deg`;
        if (draft.width !== element.width) style.width = `${draft.width}px`;
        if (draft.height !== element.height) style.height = `${draft.height}px`;
      }
      tools.live.setState({ drafts });
    },
    clear,
  };
}

/** The page's elements with those in place that React draws as they are now. */
export function redrawnOf(elements: SlideElement[], drafts: Drafts | null): SlideElement[] {
  if (!drafts) return elements;
  let hasChanged = false;
  const drawn = elements.map((element) => {
    const draft = drafts.get(element.id);
    if (!draft || !isRedrawn(element, draft, drafts)) return element;
    hasChanged = true;
    return draft;
  });
  return hasChanged ? drawn : elements;
}

function isRedrawn(element: SlideElement, draft: SlideElement, drafts: Drafts): boolean {
  if (element.type === "line") return true;
  const isResized = element.width !== draft.width || element.height !== draft.height;
  return element.type === "shape" && isResized && drafts.size <= MOST_REDRAWN;
}
