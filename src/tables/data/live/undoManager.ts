import { type Doc, UndoManager } from "yjs";
import { LIVE_RECORDS } from "#protocol/tables/liveTable.ts";
import { takeStep } from "#src/realtime/ownSteps.ts";
import { COLLAB, createUndoMarkerStack, type UndoMarkerStack } from "./undoMarkers.ts";

/** By this the document knows what the person does in this window, and alone can take back. */
export const LOCAL = "local";

interface Shared {
  undoManager: UndoManager;
  markers: UndoMarkerStack;
  /** Before each change: it belongs to the last one where both have the same `step` or were done by the same `gesture`. */
  begin(step: string, gesture?: string): void;
  /** The last step alone. False when nothing of it is left to go back or come again, since others have written over it. */
  go(direction: "undo" | "redo"): boolean;
  leases: number;
}

const managers = new Map<Doc, Shared>();

/** Edits of one cell within half a second are one step, too. */
const ONE_STEP_MS = 500;

/** One for all who show the document in this window. */
export function acquireTableUndoManager(document: Doc): Omit<Shared, "leases"> & { release(): void } {
  const shared = managers.get(document) ?? manage(document);
  shared.leases++;
  let isReleased = false;
  return {
    undoManager: shared.undoManager,
    markers: shared.markers,
    begin: shared.begin,
    go: shared.go,
    release() {
      if (isReleased) return;
      isReleased = true;
      shared.leases--;
      if (shared.leases > 0 || managers.get(document) !== shared) return;
      managers.delete(document);
      shared.undoManager.destroy();
    },
  };
}

function manage(document: Doc): Shared {
  const undoManager = new UndoManager(document.getMap(LIVE_RECORDS), {
    trackedOrigins: new Set([LOCAL]),
    captureTimeout: ONE_STEP_MS,
  });
  const markers = createUndoMarkerStack();
  undoManager.on("stack-item-added", ({ type, origin }) => {
    // what goes back and forth is there already
    if (type === "undo" && origin === LOCAL) markers.push(COLLAB);
  });
  let last = { step: "", gesture: "" };
  const begin = (step: string, gesture = step) => {
    if (step !== last.step && gesture !== last.gesture) undoManager.stopCapturing();
    last = { step, gesture };
  };
  const go = (direction: "undo" | "redo") => {
    const stack = direction === "undo" ? undoManager.undoStack : undoManager.redoStack;
    // by itself it would go on to earlier ones, past what the server has to take back in between
    const earlier = stack.splice(0, stack.length - 1);
    try {
      return takeStep(undoManager, direction) !== null;
    } finally {
      stack.unshift(...earlier);
    }
  };
  const shared = { undoManager, markers, begin, go, leases: 0 };
  managers.set(document, shared);
  return shared;
}
