import { createStore } from "zustand";
import type { SlidePage } from "#protocol/slides/model.ts";

const MAX_STEPS = 50;
/** How long a pause ends a step: one drag, or one series of letters, is one. */
const QUIET_MS = 500;

type Pages = readonly SlidePage[];

interface CollabHistory {
  undo(): void;
  redo(): void;
  canUndo(): boolean;
  canRedo(): boolean;
  /** Makes the next change a step of its own. */
  beginStep?(): void;
  /** The next change belongs to the last step. */
  joinStep?(): void;
}

export interface SlideHistoryStore {
  /** Pages are never changed in place, so that a step is the list itself. */
  undoStack: readonly Pages[];
  redoStack: readonly Pages[];
  isCollabMode: boolean;

  canUndo(): boolean;
  canRedo(): boolean;
  pushSnapshot(pages: Pages): void;
  /** Notes a step for what goes on, such as dragging: the first call of a series counts. */
  pushSnapshotDebounced(pages: Pages): void;
  /**
   * Joins what the program writes next with the person's last step, from which it follows and with which it goes back.
   */
  joinStep(): void;
  /** The pages to apply; null where there is nothing to do, or where the shared document has done it. */
  undo(currentPages: Pages): Pages | null;
  redo(currentPages: Pages): Pages | null;
  clear(): void;
  /**
   * Sets the history that counts while the deck is edited together: each person undoes only what they did themselves.
   */
  setCollabUndoRedo(history: CollabHistory | null): void;
}

export function createHistory() {
  let lastPushed: Pages | undefined;
  let collab: CollabHistory | null = null;
  let quiet: ReturnType<typeof setTimeout> | undefined;

  return createStore<SlideHistoryStore>((set, get) => {
    const clear = () => {
      clearTimeout(quiet);
      [lastPushed, quiet] = [undefined, undefined];
      set({ undoStack: [], redoStack: [] });
    };
    const step = (from: "undoStack" | "redoStack", to: "undoStack" | "redoStack", current: Pages) => {
      const pages = get()[from].at(-1);
      if (!pages) return null;
      lastPushed = undefined;
      set({ [from]: get()[from].slice(0, -1), [to]: [...get()[to], current].slice(-MAX_STEPS) });
      return pages;
    };

    function pushSnapshot(pages: Pages) {
      if (collab) return collab.beginStep?.();
      if (pages === lastPushed) return set({ redoStack: [] });
      lastPushed = pages;
      set({ undoStack: [...get().undoStack, pages].slice(-MAX_STEPS), redoStack: [] });
    }

    return {
      undoStack: [],
      redoStack: [],
      isCollabMode: false,
      canUndo: () => collab?.canUndo() ?? get().undoStack.length > 0,
      canRedo: () => collab?.canRedo() ?? get().redoStack.length > 0,
      pushSnapshot,
      pushSnapshotDebounced(pages) {
        if (quiet === undefined) pushSnapshot(pages);
        clearTimeout(quiet);
        quiet = setTimeout(() => (quiet = undefined), QUIET_MS);
      },
      joinStep: () => collab?.joinStep?.(),
      undo(currentPages) {
        if (!collab) return step("undoStack", "redoStack", currentPages);
        collab.undo();
        return null;
      },
      redo(currentPages) {
        if (!collab) return step("redoStack", "undoStack", currentPages);
        collab.redo();
        return null;
      },
      clear,
      setCollabUndoRedo(history) {
        collab = history;
        clear();
        set({ isCollabMode: history !== null });
      },
    };
  });
}
