import type {
  ElementOf,
  SlideElement,
  SlideElementType,
  SlideElementUpdate,
} from "#protocol/slides/model.ts";
import { useDeck, useSelectionInPanels, useSlideEditorStore } from "../../store/deckScope.tsx";

/** Writes into all selected elements. What follows quickly, such as a colour that is looked for, is one step to undo. */
export function useElementEdits() {
  const { store, history } = useDeck();
  return (change: SlideElementUpdate | ((element: SlideElement) => SlideElementUpdate | undefined)) => {
    const { presentation, selectedElements, updateElements } = store.getState();
    if (!presentation) return;
    const changes = selectedElements().flatMap((element) => {
      const updates = typeof change === "function" ? change(element) : change;
      return updates && !element.locked ? [{ id: element.id, updates }] : [];
    });
    if (changes.length === 0) return;
    history.getState().pushSnapshotDebounced(presentation.pages);
    updateElements(changes);
  };
}

/** The same for those of one kind alone. */
export function useEditsOf<Type extends SlideElementType>(type: Type) {
  const edit = useElementEdits();
  return (change: (element: ElementOf<Type>) => SlideElementUpdate) =>
    edit((element) => (element.type === type ? change(element as ElementOf<Type>) : undefined));
}

/** The same for one element, whatever is selected by then. */
export function useEditOne() {
  const { store, history } = useDeck();
  return (id: string, updates: SlideElementUpdate) => {
    const { presentation, updateElement } = store.getState();
    if (!presentation) return;
    history.getState().pushSnapshotDebounced(presentation.pages);
    updateElement(id, updates);
  };
}

/** What the panel shows: the element that lies in front. */
export function useShownElement(): { shown: SlideElement | undefined; count: number } {
  const page = useSlideEditorStore((deck) => deck.currentPage());
  const ids = useSelectionInPanels();
  const selected = page?.elements.filter(({ id }) => ids.includes(id)) ?? [];
  return { shown: selected.at(-1), count: selected.length };
}
