import { create } from "zustand";
import { latestOnly } from "#src/services/flow.ts";
import { createLogger } from "#src/services/log.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { useAppPageStore } from "#src/shell/navigation.ts";

/** Window event; its detail carries `organizationId` and `isSync`. */
export const PROJECT_INVITATION_RECEIVED_EVENT = "norvane:project-invitation-received";

export interface ProjectInvitation {
  id: string;
  organization_id: string;
  project_name: string;
}

interface ProjectInvitationsState {
  pending: readonly ProjectInvitation[];
  /** The organisation whose invitations the collaboration view shows first. */
  openedForOrganizationId: string | null;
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
  openedForOrganizationId: null,
  async refresh() {
    const isLatest = loads.start();
    try {
      const pending = await loadPending?.();
      if (pending && isLatest()) set({ pending });
    } catch (error) {
      log.warn("refresh failed:", error);
    }
  },
  clear() {
    loads.cancel();
    set({ pending: [], openedForOrganizationId: null });
  },
}));

registerResetAction("project-invitations", "reset", () => useProjectInvitationsStore.getState().clear());
registerResetAction("project-invitations", "organizationLost", (organizationId) =>
  useProjectInvitationsStore.setState(({ pending }) => ({
    pending: pending.filter((invitation) => invitation.organization_id !== organizationId),
  })),
);

/** Opens the view in which pending project invitations are accepted. */
export function openCollaborationFromInvite(organizationId?: string): void {
  useProjectInvitationsStore.setState({ openedForOrganizationId: organizationId ?? null });
  useAppPageStore.getState().openAppPage("project");
}
