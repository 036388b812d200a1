/*
 * Connects the list of layers to the deck's store: the current page's elements and the selection
 * go down, and what a person does in the list comes back as calls of store actions. Selecting goes
 * straight to the store, while changes to elements pass through `editInStep`. Without a current
 * page nothing is drawn.
 */
import type { SlideEditorActions } from "../../store/state.ts";
import { editInStep } from "../../store/editInStep.ts";
import { useDeck, useSelectionInPanels, useSlideEditorStore } from "../../store/deckScope.tsx";
import { LayersList } from "./layersList.tsx";

/** The layers of the current page. */
export function LayersContainer() {
  const deck = useDeck();
  const page = useSlideEditorStore((state) => state.currentPage());
  const index = useSlideEditorStore((state) => state.currentPageIndex);
  const selected = useSelectionInPanels();
  // Has to stay below the hooks, since React needs them to run in the same order whether or not
  // there is a page.
  if (!page) return null;
  // Binds the deck, so that a handler merely picks its action. A cleared name is handed on as
  // undefined, not as an empty string.
  const inStep = (edit: (actions: SlideEditorActions) => void) => editInStep(deck, edit);
  return (
    <LayersList
      // another page begins with its groups closed, and at the top
      key={index}
      elements={page.elements}
      selectedIds={selected}
      onSelect={(id, additive) => deck.store.getState().selectElement(id, additive)}
      onSelectDirect={(ids) => deck.store.getState().selectElements(ids)}
      onSetVisibility={(ids, visible) => inStep(({ setVisibility }) => setVisibility(ids, visible))}
      onToggleVisibility={(id) => inStep(({ toggleVisibility }) => toggleVisibility(id))}
      onSetLock={(ids, locked) => inStep(({ setLocked }) => setLocked(ids, locked))}
      onToggleLock={(id) => inStep(({ toggleLock }) => toggleLock(id))}
      onSetName={(id, name) => inStep(({ updateElement }) => updateElement(id, { name: name || undefined }))}
      onSetGroupName={(ids, name) => inStep(({ setGroupName }) => setGroupName(ids, name))}
      onBringForward={(ids) => inStep(({ bringForwardSelection }) => bringForwardSelection(ids))}
      onSendBackward={(ids) => inStep(({ sendBackwardSelection }) => sendBackwardSelection(ids))}
      onBringToFront={(ids) => inStep(({ bringSelectionToFront }) => bringSelectionToFront(ids))}
      onSendToBack={(ids) => inStep(({ sendSelectionToBack }) => sendSelectionToBack(ids))}
      onReorder={(from, to) => inStep(({ reorderElements }) => reorderElements(from, to))}
    />
  );
}
