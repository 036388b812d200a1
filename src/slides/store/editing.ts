/*
 * Builds the store's actions for selection, view, text entry and save status, and those that
 * replace the deck or all its pages. They read the state afresh with `get`; `set` writes it as it
 * stands, while `edit` also marks the deck as unsaved. Save status is kept in the fields for the
 * deck on screen and in a record by deck id, from which `setPresentation` restores it when a deck
 * is shown again.
 */
import type { SlidePage } from "#protocol/slides/model.ts";
import { normalizeSlideElement } from "#protocol/slides/normalize.ts";
import { NO_FONTS, withFonts } from "../fonts/deckFonts.ts";
import {
  DEFAULT_EDITOR_CONFIG,
  INITIAL_STATE,
  NOT_WRITING,
  type SlideEditorActions,
  type StoreTools,
} from "./state.ts";

type EditingActions = Pick<
  SlideEditorActions,
  | "currentPage"
  | "selectedElements"
  | "pageCount"
  | "setPresentation"
  | "bringFonts"
  | "updatePresentationMeta"
  | "reset"
  | "resetStore"
  | "selectElement"
  | "selectElements"
  | "selectAll"
  | "clearSelection"
  | "setZoom"
  | "setPan"
  | "zoomToFit"
  | "setEditing"
  | "setEditingCell"
  | "updateEditorConfig"
  | "resetEditorConfig"
  | "markDirty"
  | "markClean"
  | "setSaveStatus"
  | "setVersion"
  | "applyHistoryPages"
  | "applyRemote"
>;

export function editingActions({ get, set, edit, editPages }: StoreTools): EditingActions {
  const currentPage = () => get().presentation?.pages[get().currentPageIndex] ?? null;

  /** Sets how saving goes, for the deck on screen, or for one that this pane has shown before. */
  const setSaveStatus: SlideEditorActions["setSaveStatus"] = (status, error = null, projectId) => {
    const { presentation, saveStatus, _projectSaveState } = get();
    const id = projectId ?? presentation?.id;
    if (!id) return;
    const dirty = status === "error" || status === "unsaved";
    const saveStates = { _projectSaveState: { ..._projectSaveState, [id]: { status, error, dirty } } };
    // A save that ends after the person went to another deck changes only the record, not what the
    // screen says.
    if (id !== presentation?.id) return set(saveStates);
    // edited again while it was being saved
    if (status === "saved" && saveStatus !== "saving") return set(saveStates);
    // Idle says nothing about edits, so the flag on screen stays as it was; saving and saved clear
    // it, unsaved and error set it.
    const isDirty = status === "idle" ? get().isDirty : dirty;
    set({ ...saveStates, isDirty, saveStatus: status, saveError: status === "error" ? error : null });
  };

  return {
    currentPage,
    selectedElements: () =>
      currentPage()?.elements.filter(({ id }) => get().selectedElementIds.includes(id)) ?? [],
    pageCount: () => get().presentation?.pages.length ?? 0,

    setPresentation(presentation) {
      const { editorConfig, _projectSaveState } = get();
      const { status, error, dirty } = _projectSaveState[presentation.id] ?? {
        status: "idle",
        error: null,
        dirty: false,
      };
      const saved = { isDirty: dirty, saveStatus: status, saveError: error };
      // The initial state comes first in the spread, so page index, selection, zoom and pan start
      // again; what follows it is kept or restored.
      set({ ...INITIAL_STATE, presentation, editorConfig, _projectSaveState, ...saved });
    },
    bringFonts(more) {
      const before = get().presentation?.fonts ?? NO_FONTS;
      const fonts = withFonts(before, more);
      // Compares the lists themselves: when `withFonts` hands back the one it got, the deck isn't
      // marked as unsaved.
      if (fonts !== before) get().updatePresentationMeta({ fonts });
    },
    updatePresentationMeta(changes) {
      const { presentation } = get();
      if (presentation) edit({ presentation: { ...presentation, ...changes } });
    },
    // Drops the editor settings and the save record of all decks too, which `resetStore` keeps.
    reset: () => set(INITIAL_STATE),
    resetStore() {
      const { editorConfig, _projectSaveState } = get();
      set({ ...INITIAL_STATE, editorConfig, _projectSaveState });
    },

    selectElement(id, additive = false) {
      const page = currentPage();
      const groupId = page?.elements.find((element) => element.id === id)?.groupId;
      const chosen = groupId
        ? page!.elements.filter((element) => element.groupId === groupId).map((element) => element.id)
        : [id];
      if (!additive || !page) return set({ selectedElementIds: chosen, ...NOT_WRITING });
      const before = get().selectedElementIds;
      const others = before.filter((each) => !chosen.includes(each));
      // Adding works as a toggle: with [a, b] chosen, b leaves [a]. A group counts as chosen only
      // when all of it is: with [a, b] chosen and b and c grouped, c gives [a, b, c].
      const isChosen = chosen.every((each) => before.includes(each));
      set({ selectedElementIds: isChosen ? others : [...others, ...chosen] });
    },
    selectElements: (ids) => set({ selectedElementIds: ids }),
    selectAll: () =>
      set({
        selectedElementIds: (currentPage()?.elements ?? [])
          .filter(({ locked, visible }) => !locked && visible !== false)
          .map(({ id }) => id),
        ...NOT_WRITING,
      }),
    clearSelection: () => set({ selectedElementIds: [], ...NOT_WRITING }),

    setZoom(wanted) {
      const { zoom: before, panX, panY, editorConfig } = get();
      // The wish is limited before the ratio is taken, so the pan fits the zoom really set: from
      // zoom 1 and panX 100, a wish for 10 with a limit of 5 gives panX 500.
      const zoom = Math.min(editorConfig.maxZoom, Math.max(editorConfig.minZoom, wanted));
      // what is in the middle stays there
      const ratio = zoom / before;
      set({ zoom, panX: panX * ratio, panY: panY * ratio, isFitted: false });
    },
    setPan: (panX, panY) => set({ panX, panY, isFitted: false }),
    zoomToFit: () => set({ panX: 0, panY: 0, isFitted: true }),
    setEditing(id) {
      const element = currentPage()?.elements.find((each) => each.id === id);
      // A null, unknown, locked or hidden element ends the writing. Opening one also forgets the
      // cell, so `setEditingCell` has to come after this.
      const canWrite = element && !element.locked && element.visible !== false;
      set(canWrite ? { isEditing: true, editingElementId: id, editingCellId: null } : NOT_WRITING);
    },
    setEditingCell: (id) => set({ editingCellId: id }),
    updateEditorConfig: (changes) => set({ editorConfig: { ...get().editorConfig, ...changes } }),
    resetEditorConfig: () => set({ editorConfig: DEFAULT_EDITOR_CONFIG }),

    markDirty() {
      setSaveStatus("unsaved");
      // Needed when no deck is open, since `setSaveStatus` returns early then.
      set({ isDirty: true, saveStatus: "unsaved", saveError: null });
    },
    markClean() {
      setSaveStatus("saved");
      // `setSaveStatus` shows "saved" only after "saving"; this sets it in any case.
      set({ isDirty: false, saveStatus: "saved", saveError: null });
    },
    setSaveStatus,
    setVersion: (version) => set({ version }),

    // The list can be shorter than the one on screen: index 4 with 3 pages becomes 2, and an empty
    // list gives 0.
    applyHistoryPages(pages) {
      const normalized = pages.map(normalizedPage);
      editPages(normalized, {
        currentPageIndex: Math.max(0, Math.min(get().currentPageIndex, pages.length - 1)),
        selectedElementIds: [],
        ...NOT_WRITING,
        version: 0,
      });
    },
    applyRemote(pages, changes) {
      const { presentation, currentPageIndex, selectedElementIds, editingElementId } = get();
      if (!presentation) return;
      // the page that the person sees stays, wherever it has gone
      const before = presentation.pages[currentPageIndex]?.id;
      // With page 1 in sight, a page added in front moves the index to 2. If the page is gone, the
      // index stays within the new list, and selection and writing end.
      const followed = pages.findIndex(({ id }) => id === before);
      const index = followed < 0 ? Math.max(0, Math.min(currentPageIndex, pages.length - 1)) : followed;
      const there = new Set(followed < 0 ? [] : pages[index]?.elements.map(({ id }) => id));
      // When all are still there, the selection keeps its very array, so a comparison by reference
      // sees no change.
      const isChosenThere = selectedElementIds.every((id) => there.has(id));
      set({
        presentation: { ...presentation, ...changes, pages: [...pages] },
        currentPageIndex: index,
        ...(!isChosenThere && { selectedElementIds: selectedElementIds.filter((id) => there.has(id)) }),
        ...(editingElementId && !there.has(editingElementId) && NOT_WRITING),
      });
    },
  };
}

const normalizedPage = (page: SlidePage): SlidePage => ({
  ...page,
  elements: page.elements.map((element) => normalizeSlideElement(element)),
  ...(page.masterElements && {
    masterElements: page.masterElements.map((element) => normalizeSlideElement(element)),
  }),
});
