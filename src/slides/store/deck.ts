/*
 * Builds the store of one deck from the starting state and four groups of actions, which share one
 * set of tools. Changes run down a chain: editPage alters one page, editPages puts the list into
 * the presentation, and edit writes it and marks the deck unsaved in one step.
 */
import { createStore, type StoreApi } from "zustand";
import { editingActions } from "./editing.ts";
import { elementActions } from "./elements.ts";
import { createHistory, type SlideHistoryStore } from "./history.ts";
import { layerActions } from "./layers.ts";
import { pageActions } from "./pages.ts";
import { INITIAL_STATE, type SlideEditorStore, type StoreTools } from "./state.ts";

/** A deck that a pane has open, with all that the person does in it. Two panes never share one. */
export interface Deck {
  store: StoreApi<SlideEditorStore>;
  history: StoreApi<SlideHistoryStore>;
}

export const createDeck = (): Deck => ({ store: createEditorStore(), history: createHistory() });

const createEditorStore = () =>
  createStore<SlideEditorStore>((set, get) => {
    // What goes through set directly leaves the save status alone; only edit and what calls it
    // mark a change.
    const edit: StoreTools["edit"] = (changes) =>
      set({ ...changes, isDirty: true, saveStatus: "unsaved", saveError: null });
    const editPages: StoreTools["editPages"] = (pages, changes) => {
      const { presentation } = get();
      if (presentation) edit({ presentation: { ...presentation, pages: [...pages] }, ...changes });
    };
    // Returning the same page, or nothing, means no change: the status stays. Otherwise only that
    // page is replaced, and the others keep their identity.
    const editPage: StoreTools["editPage"] = (index, change, changes) => {
      const pages = get().presentation?.pages;
      const page = pages?.[index];
      const changed = page && change(page);
      if (pages && changed && changed !== page) editPages(pages.with(index, changed), changes);
    };
    const tools: StoreTools = { get, set, edit, editPages, editPage };
    return {
      ...INITIAL_STATE,
      ...pageActions(tools),
      ...elementActions(tools),
      ...layerActions(tools),
      ...editingActions(tools),
    };
  });
