import { create } from "zustand";
import { registerResetAction } from "#src/services/resets.ts";
import type { ResourceEvent } from "./resourceEvents/parser.ts";

interface ContextItemsState {
  /** Rises with every change of a resource, or when some may have been missed: lists read again what they show. */
  version: number;
  /** Rises when items have moved between folders, or folders have changed. */
  structureVersion: number;
  /** Rises with every event of a table. */
  tableVersion: number;
  handleWsEvent(event: Pick<ResourceEvent, "resource_type">): void;
  handleStructuralEvent(): void;
  /** The connection was gone for longer than the server keeps events. */
  noteMissed(): void;
}

/** Windows hold no copies of the lists: they count what has changed in them. */
export const useContextItemsStore = create<ContextItemsState>()((set) => ({
  version: 0,
  structureVersion: 0,
  tableVersion: 0,
  handleWsEvent: ({ resource_type }) =>
    set(({ version, tableVersion }) => ({
      version: version + 1,
      tableVersion: tableVersion + Number(resource_type === "kivdata"),
    })),
  handleStructuralEvent: () => set(({ structureVersion }) => ({ structureVersion: structureVersion + 1 })),
  noteMissed: () =>
    set(({ version, structureVersion, tableVersion }) => ({
      version: version + 1,
      structureVersion: structureVersion + 1,
      tableVersion: tableVersion + 1,
    })),
}));

// a list that could not be read meanwhile says so until it is read again
registerResetAction("context-items", "reconnected", () => useContextItemsStore.getState().noteMissed());
