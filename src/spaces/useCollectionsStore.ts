import { create } from "zustand";
import { type ById, raised } from "#src/services/byId.ts";
import { registerStoreReset } from "#src/services/resets.ts";
import type { ResourceStructuralEvent } from "./resourceEvents/parser.ts";

interface CollectionsState {
  /** Rises by space, or by organisation for folders outside spaces: whoever shows the tree reads it again. */
  versions: ById<number>;
  handleWsEvent(event: ResourceStructuralEvent): void;
}

/** The folders of spaces and organisations. */
export const useCollectionsStore = create<CollectionsState>()((set) => ({
  versions: {},
  handleWsEvent({ space_id, organization_id }) {
    const owner = space_id || organization_id;
    if (!owner) return;
    set(({ versions }) => ({ versions: raised(versions, owner) }));
  },
}));

registerStoreReset("collections", useCollectionsStore);
