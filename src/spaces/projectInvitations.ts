/*
 * Holds the project invitations that await an answer, and leads to the place where they are
 * accepted. The loader is registered from outside, and a refresh before that changes nothing.
 * Refreshes and clearing share one guard, so that a late answer can't overwrite newer state. Reset
 * actions registered on import empty, reload or filter the list.
 */
import { create } from "zustand";
import type { ProjectInvitationRecord } from "#protocol/api/project.ts";
import { openOrganization } from "#src/accounts/openOrganization.ts";
import { accounts } from "#src/services/accountsPort.ts";
import { latestOnly } from "#src/services/flow.ts";
import { createLogger } from "#src/services/log.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { PROJECTS, useMainNavStore } from "#src/shell/navigation.ts";
import { useProjectStore } from "./useProjectStore.ts";

/** Window event; its detail carries `organizationId` and `isSync`. */
export const PROJECT_INVITATION_RECEIVED_EVENT = "norvane:project-invitation-received";

export type ProjectInvitation = Pick<
  ProjectInvitationRecord,
  "id" | "organization_id" | "project_id" | "project_name" | "invited_by"
>;

interface ProjectInvitationsState {
  pending: readonly ProjectInvitation[];
  refresh(): Promise<void>;
  clear(): void;
}

const log = createLogger("ProjectInvitations");
const loads = latestOnly();
let loadPending: (() => Promise<ProjectInvitation[]>) | undefined;

/** The projects say how their pending invitations are read from the server. */
export function setProjectInvitationSource(load: () => Promise<ProjectInvitation[]>): void {
  loadPending = load;
}

export const useProjectInvitationsStore = create<ProjectInvitationsState>()((set) => ({
  pending: [],
  async refresh() {
    const isLatest = loads.start();
    try {
      // Gives undefined while no loader is set, and the list stays; an empty array from the loader
      // does replace it.
      const pending = await loadPending?.();
      if (pending && isLatest()) set({ pending });
    } catch (error) {
      // The last list is kept after a failure, and callers that don't await the refresh need no
      // handler.
      log.warn("refresh failed:", error);
    }
  },
  clear() {
    // Without this, an answer still under way for the previous user would fill the emptied list
    // again.
    loads.cancel();
    set({ pending: [] });
  },
}));

registerResetAction("project-invitations", "reset", () => useProjectInvitationsStore.getState().clear());
registerResetAction("project-invitations", "reconnected", () =>
  useProjectInvitationsStore.getState().refresh(),
);
registerResetAction("project-invitations", "organizationLost", (organizationId) =>
  useProjectInvitationsStore.setState(({ pending }) => ({
    pending: pending.filter((invitation) => invitation.organization_id !== organizationId),
  })),
);

/** Opens the list of projects, in which pending invitations are accepted, in the organisation that they come from. */
export async function openCollaborationFromInvite(organizationId?: string): Promise<void> {
  const isElsewhere = organizationId !== undefined && organizationId !== accounts().organizationId();
  // If the organisation can't be opened, nothing else changes; going on would show the projects of
  // the current one instead.
  if (isElsewhere && !(await openOrganization(organizationId))) return;
  useProjectStore.setState({ selectedProjectId: null });
  useMainNavStore.getState().setCurrentTab(PROJECTS);
}
