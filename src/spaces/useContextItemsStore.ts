import { create } from "zustand";
import { without } from "#src/services/byId.ts";
import { registerResetAction } from "#src/services/resets.ts";
import type { ResourceEvent, ResourceStructuralEvent } from "./resourceEvents.ts";

export interface ContextItem {
  /** Empty until the server has named it. */
  id: string;
  item_type: string;
  resource_id: string;
  title: string;
  preview: string;
  space_id: string;
  organization_id: string | null;
  metadata: Record<string, unknown>;
  is_pinned: boolean;
  pinned_at: string | null;
  collection_id: string | null;
  updated_at: string;
}

interface ContextItemsState {
  resourcesBySpaceId: Readonly<Record<string, readonly ContextItem[]>>;
  /** Rises when items have moved between folders: whoever shows them reads them again. */
  structureVersion: number;
  /** Rises with every event of a table. */
  tableVersion: number;
  handleWsEvent(event: ResourceEvent): void;
  handleStructuralEvent(event: ResourceStructuralEvent): void;
}

const ARRIVALS = new Set(["resource_created", "resource_access_granted"]);
const REMOVALS = new Set([
  "resource_archived",
  "resource_trashed",
  "resource_deleted",
  "resource_access_revoked",
]);

/** The resources of the spaces, kept current by the server's events. */
export const useContextItemsStore = create<ContextItemsState>()((set) => ({
  resourcesBySpaceId: {},
  structureVersion: 0,
  tableVersion: 0,
  handleWsEvent(event) {
    if (event.resource_type === "kivdata") set(({ tableVersion }) => ({ tableVersion: tableVersion + 1 }));
    set((state) => {
      const items = state.resourcesBySpaceId[event.space_id] ?? [];
      const changed = applyEvent(items, event);
      if (changed === items) return state;
      return { resourcesBySpaceId: { ...state.resourcesBySpaceId, [event.space_id]: changed } };
    });
  },
  handleStructuralEvent: () => set((state) => ({ structureVersion: state.structureVersion + 1 })),
}));

registerResetAction("context-items", "reset", () =>
  useContextItemsStore.setState({ resourcesBySpaceId: {} }),
);
registerResetAction("context-items", "spaceGone", (spaceId) =>
  useContextItemsStore.setState((state) => ({
    resourcesBySpaceId: without(state.resourcesBySpaceId, spaceId),
  })),
);
registerResetAction("context-items", "organizationLost", (organizationId) =>
  useContextItemsStore.setState(({ resourcesBySpaceId }) => ({
    resourcesBySpaceId: Object.fromEntries(
      Object.entries(resourcesBySpaceId).map(([spaceId, items]) => [
        spaceId,
        items.filter((item) => item.organization_id !== organizationId),
      ]),
    ),
  })),
);

/** The same list when the event changes nothing in it. */
function applyEvent(items: readonly ContextItem[], event: ResourceEvent): readonly ContextItem[] {
  const isMeant = (item: ContextItem) => item.resource_id === event.resource_id;
  const isKnown = items.some(isMeant);
  if (ARRIVALS.has(event.type)) return isKnown ? items : [itemOf(event), ...items];
  if (!isKnown) return items;
  if (REMOVALS.has(event.type)) return items.filter((item) => !isMeant(item));
  if (event.type === "resource_updated")
    return items.map((item) => (isMeant(item) ? { ...item, ...changesOf(event) } : item));
  return items;
}

const itemOf = (event: ResourceEvent): ContextItem => ({
  id: event.context_item_id?.trim() ?? "",
  item_type: event.resource_type,
  resource_id: event.resource_id,
  title: event.title ?? "",
  preview: event.preview ?? "",
  space_id: event.space_id,
  organization_id: event.organization_id,
  metadata: event.metadata ?? {},
  is_pinned: event.is_pinned ?? false,
  pinned_at: event.pinned_at ?? null,
  collection_id: event.collection_id ?? null,
  updated_at: event.updated_at ?? new Date().toISOString(),
});

/** Only what the event names: everything else stays. */
function changesOf(event: ResourceEvent): Partial<ContextItem> {
  const { title, preview, metadata, is_pinned, pinned_at, collection_id, updated_at } = event;
  const id = event.context_item_id?.trim() || undefined;
  const named = { id, title, preview, metadata, is_pinned, pinned_at, collection_id, updated_at };
  return Object.fromEntries(Object.entries(named).filter(([, value]) => value !== undefined));
}
