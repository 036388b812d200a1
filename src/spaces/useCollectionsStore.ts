import { create } from "zustand";
import { registerStoreReset } from "#src/services/resets.ts";
import type { ResourceStructuralEvent } from "#src/realtime/resourceEvents.ts";

interface CollectionsState {
  /** Rises by space, or by organisation for folders outside spaces: whoever shows the tree reads it again. */
  versions: Readonly<Record<string, number>>;
  handleWsEvent(event: ResourceStructuralEvent): void;
}

/** The folders of spaces and organisations. */
export const useCollectionsStore = create<CollectionsState>()((set) => ({
  versions: {},
  handleWsEvent: ({ space_id, organization_id }) =>
    set(({ versions }) => {
      const owner = space_id || organization_id;
      return owner ? { versions: { ...versions, [owner]: (versions[owner] ?? 0) + 1 } } : {};
    }),
}));

registerStoreReset("collections", useCollectionsStore);
