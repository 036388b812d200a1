import { create } from "zustand";
import { persist } from "zustand/middleware";
import { withPersistSafety } from "#src/services/persist.ts";

interface SpaceViewPrefsState {
  lastUsedWorkspaceIdByOrganization: Readonly<Record<string, string>>;
  getLastUsedWorkspaceId(organizationId: string | null | undefined): string | undefined;
  rememberWorkspace(organizationId: string, workspaceId: string): void;
}

/** How the user arranged the workbench, kept between starts. */
export const useSpaceViewPrefsStore = create<SpaceViewPrefsState>()(
  persist(
    (set, get) => ({
      lastUsedWorkspaceIdByOrganization: {},
      getLastUsedWorkspaceId: (organizationId) =>
        organizationId ? get().lastUsedWorkspaceIdByOrganization[organizationId] : undefined,
      rememberWorkspace: (organizationId, workspaceId) =>
        set((state) => ({
          lastUsedWorkspaceIdByOrganization: {
            ...state.lastUsedWorkspaceIdByOrganization,
            [organizationId]: workspaceId,
          },
        })),
    }),
    withPersistSafety<SpaceViewPrefsState, Partial<SpaceViewPrefsState>>({
      name: "norvane-space-view-prefs",
      partialize: ({ lastUsedWorkspaceIdByOrganization }) => ({ lastUsedWorkspaceIdByOrganization }),
    }),
  ),
);
