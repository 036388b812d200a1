/** Stands for a step that the shared document takes back; any other one is the server's. */
export const COLLAB = "collab";
export type UndoMarker = typeof COLLAB | "server";

export type UndoMarkerStack = ReturnType<typeof createUndoMarkerStack>;

/** The order of things that were done and are taken back in different places. */
export function createUndoMarkerStack() {
  let undo: readonly UndoMarker[] = [];
  let redo: readonly UndoMarker[] = [];
  const listeners = new Set<() => void>();
  const change = (nextUndo: readonly UndoMarker[], nextRedo: readonly UndoMarker[]) => {
    undo = nextUndo;
    redo = nextRedo;
    for (const listener of listeners) listener();
  };
  const withoutLast = (list: readonly UndoMarker[], marker: UndoMarker) =>
    list.at(-1) === marker ? list.slice(0, -1) : list;

  return {
    /** Something new was done: what had been taken back can't come again. */
    push: (marker: UndoMarker) => change([...undo, marker], []),
    popUndo(): UndoMarker | null {
      const marker = undo.at(-1) ?? null;
      if (marker) change(undo.slice(0, -1), [...redo, marker]);
      return marker;
    },
    popRedo(): UndoMarker | null {
      const marker = redo.at(-1) ?? null;
      if (marker) change([...undo, marker], redo.slice(0, -1));
      return marker;
    },
    /** Puts a step back that could not be taken back after all. */
    pushBackUndo: (marker: UndoMarker) => change([...undo, marker], withoutLast(redo, marker)),
    pushBackRedo: (marker: UndoMarker) => change(withoutLast(undo, marker), [...redo, marker]),
    /** Nothing was left of what has just been taken back, or done again: it can't come again. */
    forget: (way: "undo" | "redo") =>
      way === "undo" ? change(undo, redo.slice(0, -1)) : change(undo.slice(0, -1), redo),
    peekUndo: () => undo.at(-1) ?? null,
    peekRedo: () => redo.at(-1) ?? null,
    /** The document is another one now. */
    clearCollabMarks() {
      const stays = (marker: UndoMarker) => marker !== COLLAB;
      if (![...undo, ...redo].every(stays)) change(undo.filter(stays), redo.filter(stays));
    },
    clear() {
      if (undo.length + redo.length > 0) change([], []);
    },
    getUndoDepth: () => undo.length,
    getRedoDepth: () => redo.length,
    subscribe(listener: () => void) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };
}
