import type { SlidePage } from "#protocol/slides/model.ts";
import type { Deck } from "../store/deck.ts";
import type { SlideEditorStore } from "../store/state.ts";
import { mergePages } from "./merge.ts";

type Pages = readonly SlidePage[];

/** How long after a change the next one belongs to the same step, unless it begins one of its own. */
const ONE_STEP_MS = 500;

/** Where the person was, on one page and with these elements chosen. */
interface Place {
  pageId: string | undefined;
  elementIds: readonly string[];
}

interface Step {
  /** What the person changed, from the first to the last; others may have worked in between. */
  edits: { before: Pages; after: Pages }[];
  from: Place;
  to: Place;
}

interface Options {
  mayEdit(): boolean;
  /** Pages of before, with their files where these lie by now. */
  asStored(pages: Pages): Pages;
  /** Changes the deck for everybody. */
  write(pages: Pages): void;
}

/**
 * Gives a pane's deck a history in which each person takes back only what they did themselves, and which takes them to
 * where it happens. What others have done since stays. `note` is told of each of the person's edits.
 */
export function followSteps({ store, history }: Deck, { mayEdit, asStored, write }: Options) {
  const stacks: Record<"undo" | "redo", Step[]> = { undo: [], redo: [] };
  /** When the last change was made; long ago where the next one begins a step. */
  let lastChange = 0;
  /** Whether the program is about to write what follows from a change. */
  let isFollowing = false;

  // an edit is in the deck before this hears of it
  let place = placeIn(store.getState());
  const endPlaces = store.subscribe((state) => void (place = placeIn(state)));
  const pagesNow = () => store.getState().presentation!.pages;

  /** Pages that differ, and all others as the same objects. */
  const differing = (pages: Pages, others: Pages): Pages => {
    const same = new Set(others);
    const changed = asStored(pages.filter((page) => !same.has(page)));
    const storedOf = new Map(changed.map((page) => [page.id, page]));
    return pages.map((page) => (same.has(page) ? page : storedOf.get(page.id)!));
  };

  const go = (way: "undo" | "redo") => {
    lastChange = 0;
    for (;;) {
      const step = mayEdit() ? stacks[way].pop() : undefined;
      if (!step) return;
      const before = pagesNow();
      write(
        step.edits.reduceRight<Pages>(
          (pages, edit) =>
            mergePages(pages, differing(edit.before, edit.after), differing(edit.after, edit.before)).pages,
          before,
        ),
      );
      const after = pagesNow();
      // others have changed all of it since
      if (after === before) continue;
      const { from, to } = step;
      stacks[way === "undo" ? "redo" : "undo"].push({ edits: [{ before, after }], from: to, to: from });
      return goTo(store.getState(), from);
    }
  };

  history.getState().setCollabUndoRedo({
    undo: () => go("undo"),
    redo: () => go("redo"),
    canUndo: () => mayEdit() && stacks.undo.length > 0,
    canRedo: () => mayEdit() && stacks.redo.length > 0,
    beginStep: () => void (lastChange = 0),
    joinStep() {
      isFollowing = true;
      queueMicrotask(() => (isFollowing = false));
    },
  });
  return {
    note(before: Pages, after: Pages) {
      if (before === after) return;
      const now = Date.now();
      const isSameStep = isFollowing || now - lastChange < ONE_STEP_MS;
      lastChange = now;
      const to = placeIn(store.getState());
      const step = isSameStep ? stacks.undo.at(-1) : undefined;
      const last = step?.edits.at(-1);
      if (step) step.to = to;
      if (last?.after === before) last.after = after;
      else if (step) step.edits.push({ before, after });
      // what follows from nobody's step is none either
      else if (!isFollowing) stacks.undo.push({ edits: [{ before, after }], from: place, to });
      if (!isFollowing) stacks.redo = [];
    },
    end() {
      endPlaces();
      history.getState().setCollabUndoRedo(null);
    },
  };
}

const placeIn = ({
  presentation,
  currentPageIndex,
  selectedElementIds: elementIds,
}: SlideEditorStore): Place => ({ pageId: presentation?.pages[currentPageIndex]?.id, elementIds });

function goTo({ presentation, currentPageIndex, ...actions }: SlideEditorStore, place: Place) {
  const index = presentation?.pages.findIndex(({ id }) => id === place.pageId) ?? -1;
  if (index < 0) return;
  if (index !== currentPageIndex) actions.setCurrentPage(index);
  const there = new Set(presentation!.pages[index]!.elements.map(({ id }) => id));
  actions.selectElements(place.elementIds.filter((id) => there.has(id)));
}
