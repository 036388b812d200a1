/*
 * Counts events by organisation. An organisation's entry is taken out when it is cleared or lost,
 * and the whole store is registered for resets.
 */
import { create } from "zustand";
import { type ById, raised, without } from "#src/services/byId.ts";
import { changeOnly } from "#src/services/changeOnly.ts";
import { registerResetAction, registerStoreReset } from "#src/services/resets.ts";

interface BackgroundEventState {
  /** How much happened in organisations that the workbench is not in. */
  countByOrganization: ById<number>;
  record(organizationId: string): void;
  clearOrganization(organizationId: string): void;
}

export const useBackgroundEventStore = create<BackgroundEventState>()((set) => ({
  countByOrganization: {},
  // Doesn't check which organisation is open; the caller must leave that one out.
  record: (organizationId) =>
    set((state) => ({ countByOrganization: raised(state.countByOrganization, organizationId) })),
  clearOrganization: (organizationId) =>
    set((state) =>
      changeOnly(state, { countByOrganization: without(state.countByOrganization, organizationId) }),
    ),
}));

registerStoreReset("background-events", useBackgroundEventStore);
// The store is read when the loss happens, not at registration.
registerResetAction("background-events", "organizationLost", (organizationId) =>
  useBackgroundEventStore.getState().clearOrganization(organizationId),
);
