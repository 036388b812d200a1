import { create } from "zustand";
import { persist } from "zustand/middleware";
import { accounts } from "#src/services/accountsPort.ts";
import { withPersistSafety } from "#src/services/persist.ts";

interface SpaceViewPrefsState {
  /** By user and organisation: colleagues who share this computer each come back to their own. */
  lastUsedWorkspaceIds: Readonly<Record<string, string>>;
  getLastUsedWorkspaceId(organizationId: string | null | undefined): string | undefined;
  rememberWorkspace(organizationId: string, workspaceId: string): void;
}

/** How the user arranged the workbench, kept between starts. */
export const useSpaceViewPrefsStore = create<SpaceViewPrefsState>()(
  persist(
    (set, get) => ({
      lastUsedWorkspaceIds: {},
      getLastUsedWorkspaceId: (organizationId) =>
        organizationId ? get().lastUsedWorkspaceIds[keyOf(organizationId)] : undefined,
      rememberWorkspace: (organizationId, workspaceId) =>
        set((state) => ({
          lastUsedWorkspaceIds: { ...state.lastUsedWorkspaceIds, [keyOf(organizationId)]: workspaceId },
        })),
    }),
    withPersistSafety<SpaceViewPrefsState, Partial<SpaceViewPrefsState>>({
      name: "norvane-space-view-prefs",
      partialize: ({ lastUsedWorkspaceIds }) => ({ lastUsedWorkspaceIds }),
    }),
  ),
);

const keyOf = (organizationId: string) => `${accounts().userId()}/${organizationId}`;
