import { create } from "zustand";
import { registerResetAction } from "#src/services/resets.ts";

interface BackgroundEventState {
  /** How much happened in organisations that the workbench is not in. */
  countByOrganization: Readonly<Record<string, number>>;
  record(organizationId: string): void;
  clearOrganization(organizationId: string): void;
}

export const useBackgroundEventStore = create<BackgroundEventState>()((set) => ({
  countByOrganization: {},
  record: (organizationId) =>
    set(({ countByOrganization: counts }) => ({
      countByOrganization: { ...counts, [organizationId]: (counts[organizationId] ?? 0) + 1 },
    })),
  clearOrganization: (organizationId) =>
    set(({ countByOrganization: { [organizationId]: _gone, ...rest } }) => ({ countByOrganization: rest })),
}));

registerResetAction("background-events", "reset", () =>
  useBackgroundEventStore.setState({ countByOrganization: {} }),
);
