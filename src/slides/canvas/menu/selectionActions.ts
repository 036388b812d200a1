/*
 * Gathers what the canvas menu needs to know and do about the selection. The flags are worked out
 * from the page's elements and the selected ids and change with them, while the actions built here
 * read the store when they run and so keep their identity as long as the store does.
 */
import { useMemo } from "react";
import type { SlideElement } from "#protocol/slides/model.ts";
import { useDeck, useSlideEditorStore } from "../../store/deckScope.tsx";
import { movable, wholeGroups } from "../../store/layers.ts";
import { useSlideClipboard } from "../clipboard/elementClipboard.ts";
import { type AlignCommand, buildAlignUnits, computeAlignment } from "../geometry/align.ts";

/**
 * One shared array: a new `[]` at each call would look like a change to the store's subscription
 * and could render without end.
 */
const NOTHING: readonly SlideElement[] = [];

/** What can be done with what is selected. None of it makes a step to undo: whoever calls it does that first. */
export function useCanvasSelectionActions() {
  const { store } = useDeck();
  const selectedIds = useSlideEditorStore((deck) => deck.selectedElementIds);
  const all = useSlideEditorStore((deck) => deck.currentPage()?.elements ?? NOTHING);
  const { copy, cut, paste, hasClipboard } = useSlideClipboard();

  const flags = useMemo(() => {
    const selected = all.filter(({ id }) => selectedIds.includes(id));
    // Aligning needs two units, spreading evenly a third between the outer two.
    const units = buildAlignUnits(selected).length;
    const [first] = selected;
    // Elements a and b of one group can be ungrouped but not grouped again; with an ungrouped c
    // beside them both are possible.
    const isOneGroup =
      first?.groupId !== undefined && selected.every(({ groupId }) => groupId === first.groupId);
    // `every` is true for an empty list, hence the checks of length. A missing `visible` counts as
    // shown.
    return {
      singleId: selectedIds.length === 1 ? selectedIds[0] : undefined,
      hasSelection: selectedIds.length > 0,
      hasDeletableSelection: selected.some(({ locked }) => !locked),
      hasMovableLayerSelection: movable(all, wholeGroups(all, selectedIds)).size > 0,
      allLocked: selected.length > 0 && selected.every(({ locked }) => locked),
      allHidden: selected.length > 0 && selected.every(({ visible }) => visible === false),
      canAlign: units >= 2,
      canDistribute: units >= 3,
      canGroup: selectedIds.length >= 2 && !isOneGroup,
      canUngroup: selected.some(({ groupId }) => groupId),
    };
  }, [all, selectedIds]);

  const actions = useMemo(() => {
    const deck = store.getState;
    // Takes the ids at the click, not those of the last render.
    const onSelected = (act: (ids: readonly string[]) => void) => () => act(deck().selectedElementIds);
    return {
      selectAll: () => deck().selectAll(),
      duplicateElements: (ids: readonly string[]) => deck().duplicateElements(ids),
      deleteElements: (ids: readonly string[]) => deck().deleteElements(ids),
      setLocked: (ids: readonly string[], locked: boolean) => deck().setLocked(ids, locked),
      setVisibility: (ids: readonly string[], visible: boolean) => deck().setVisibility(ids, visible),
      bringSelectionToFront: onSelected((ids) => deck().bringSelectionToFront(ids)),
      bringForwardSelection: onSelected((ids) => deck().bringForwardSelection(ids)),
      sendBackwardSelection: onSelected((ids) => deck().sendBackwardSelection(ids)),
      sendSelectionToBack: onSelected((ids) => deck().sendSelectionToBack(ids)),
      groupSelected: onSelected((ids) => ids.length >= 2 && deck().groupElements(ids)),
      ungroupSelected: onSelected((ids) => deck().ungroupElements(ids)),
      handleAlign(command: AlignCommand) {
        const { selectedElements, presentation, updateElements } = deck();
        // The defaults serve when there is no presentation or it names no size.
        const { canvasWidth = 1280, canvasHeight = 720 } = presentation ?? {};
        const places = computeAlignment(command, selectedElements(), canvasWidth, canvasHeight);
        // Writes positions alone, all in one update, and nothing when no place came back.
        if (places.length > 0) updateElements(places.map(({ id, x, y }) => ({ id, updates: { x, y } })));
      },
    };
  }, [store]);

  return { selectedIds, ...flags, copy, cut, paste, hasClipboard, ...actions };
}

export type CanvasSelectionActions = ReturnType<typeof useCanvasSelectionActions>;
