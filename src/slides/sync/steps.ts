import { type Doc, UndoManager } from "yjs";
import { slideDocument } from "#protocol/slides/document.ts";
import { takeStep } from "#src/realtime/ownSteps.ts";
import type { Deck } from "../store/deck.ts";
import type { SlideEditorStore } from "../store/state.ts";

/** How long after a change the next one belongs to the same step, unless it begins one of its own. */
const ONE_STEP_MS = 500;

/** Where the person was, on one page and with these elements chosen. */
interface Place {
  pageId: string | undefined;
  elementIds: readonly string[];
}

const [BEFORE, AFTER] = ["before", "after"] as const;

/**
 * Gives a pane's deck a history in which each person takes back only what they did themselves, and which takes them to
 * where it happens. `origin` marks what was done in the pane. Ends when the returned function is called.
 */
export function followSteps(
  { store, history }: Deck,
  document: Doc,
  { origin, mayEdit }: { origin: object; mayEdit(): boolean },
): () => void {
  const { pages, pageOrder } = slideDocument(document);
  // a step looks for its place beside what has gone since
  document.gc = false;
  const manager = new UndoManager([pages, pageOrder], {
    trackedOrigins: new Set([origin]),
    captureTimeout: ONE_STEP_MS,
  });

  // an edit is in the document before this hears of it
  let before = placeIn(store.getState());
  const endPlaces = store.subscribe((state) => void (before = placeIn(state)));

  type Step = (typeof manager.undoStack)[number];
  const note = ({ stackItem: { meta }, origin: from }: { stackItem: Step; origin: unknown }) => {
    if (from !== origin) return;
    if (!meta.has(BEFORE)) meta.set(BEFORE, before);
    meta.set(AFTER, placeIn(store.getState()));
  };
  manager.on("stack-item-added", note);
  manager.on("stack-item-updated", note);
  const go = (way: "undo" | "redo") => {
    const meta = mayEdit() ? takeStep(manager, way)?.meta : undefined;
    if (!meta) return;
    const isUndo = way === "undo";
    // the way back leads to the same places
    const counterpart = (isUndo ? manager.redoStack : manager.undoStack).at(-1);
    for (const [key, place] of meta) counterpart?.meta.set(key, place);
    goTo(store.getState(), meta.get(isUndo ? BEFORE : AFTER) as Place | undefined);
  };
  const refresh = () => history.getState().refresh();
  for (const event of ["stack-item-added", "stack-item-popped", "stack-cleared"] as const)
    manager.on(event, refresh);

  history.getState().setCollabUndoRedo({
    undo: () => go("undo"),
    redo: () => go("redo"),
    canUndo: () => mayEdit() && manager.canUndo(),
    canRedo: () => mayEdit() && manager.canRedo(),
    beginStep: () => manager.stopCapturing(),
    joinStep: () => void (manager.lastChange = Date.now()),
  });
  return () => {
    endPlaces();
    history.getState().setCollabUndoRedo(null);
    manager.destroy();
  };
}

const placeIn = ({
  presentation,
  currentPageIndex,
  selectedElementIds: elementIds,
}: SlideEditorStore): Place => ({ pageId: presentation?.pages[currentPageIndex]?.id, elementIds });

function goTo({ presentation, currentPageIndex, ...actions }: SlideEditorStore, place: Place | undefined) {
  const index = presentation?.pages.findIndex(({ id }) => id === place?.pageId) ?? -1;
  if (!place || index < 0) return;
  if (index !== currentPageIndex) actions.setCurrentPage(index);
  const there = new Set(presentation!.pages[index]!.elements.map(({ id }) => id));
  actions.selectElements(place.elementIds.filter((id) => there.has(id)));
}
