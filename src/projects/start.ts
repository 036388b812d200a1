/*
 * Connects projects with the rest of the window: it supplies the source of pending invitations,
 * passes on invitation events from the gateway, and says where three kinds of notification lead.
 * Targets that open a project or a task first change to the notification's organisation if another
 * one is active.
 */
import { PROJECT, PROJECT_EVENT } from "#protocol/api/project.ts";
import { openOrganization } from "#src/accounts/openOrganization.ts";
import { text } from "#src/bridge/values.ts";
import { registerNotificationTarget } from "#src/notifications/useNotificationStore.ts";
import { getGateway } from "#src/realtime/gateway.ts";
import { accounts } from "#src/services/accountsPort.ts";
import { apiService } from "#src/services/api.ts";
import {
  openCollaborationFromInvite,
  PROJECT_INVITATION_RECEIVED_EVENT,
  setProjectInvitationSource,
} from "#src/spaces/projectInvitations.ts";
import { openProject, openProjectTask } from "#src/spaces/useProjectStore.ts";
import { projectsOf, useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import i18n from "#src/services/i18n.ts";
import { toast } from "#src/ui/toast.tsx";

/** Makes this room ready. Called once, when the window starts. */
export function start(): void {
  setProjectInvitationSource(
    async () => (await apiService.call(PROJECT.PENDING_INVITATIONS, { query: {} })).invitations,
  );
  // Turns the gateway's message into a window event with the field names its listeners expect. The
  // flag is reversed: is_new true becomes isSync false.
  getGateway().on(PROJECT_EVENT.INVITATION, ({ organization_id, is_new }) => {
    const detail = { organizationId: organization_id, isSync: !is_new };
    window.dispatchEvent(new CustomEvent(PROJECT_INVITATION_RECEIVED_EVENT, { detail }));
  });
  registerNotificationTarget(
    "project_invitation",
    ({ organizationId }) => void openCollaborationFromInvite(organizationId),
  );
  registerNotificationTarget("project_standing", async ({ organizationId }, { metadata = {} }) => {
    const isElsewhere = organizationId && organizationId !== accounts().organizationId();
    // A notification without an organisation counts as belonging to the current one. If the change
    // doesn't succeed, nothing further is opened.
    if (isElsewhere && !(await openOrganization(organizationId))) return;
    // The spaces and the organisation's id are read after the await, because the change may have
    // replaced both. A project missing from that list leads to the message about lost access.
    const project = projectsOf(useSpaceStore.getState().spaces, accounts().organizationId() ?? "").find(
      ({ id }) => id === metadata["project_id"],
    );
    if (project) openProject(project.id);
    else toast.info(i18n.t("common:share.toast.noLongerAccessible", "你已无访问权限"));
  });
  registerNotificationTarget("project_task", async ({ organizationId }, { metadata = {} }) => {
    // Both ids are needed to open a task. The list of projects isn't consulted here, unlike for
    // "project_standing".
    const [projectId, taskId] = [text(metadata["project_id"]), text(metadata["task_id"])];
    const isElsewhere = organizationId && organizationId !== accounts().organizationId();
    if (isElsewhere && !(await openOrganization(organizationId))) return;
    if (projectId && taskId) openProjectTask(projectId, taskId);
  });
}
