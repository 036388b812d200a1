/*
 * Loads the pending invitations when a user is signed in and empties them when nobody is. Until
 * sign-out it also listens for a window event, on which it refreshes the list and, where the
 * feature flag allows, shows a toast whose button leads to the projects. The component renders
 * nothing and is mounted for its effects alone.
 */
import { useEffect } from "react";
import { selectIsSignedIn, useAuthStore } from "#src/accounts/authStore.ts";
import { PROJECT_INVITATION_REMINDERS_ENABLED } from "#src/services/featureFlags.ts";
import i18n from "#src/services/i18n.ts";
import { toast } from "#src/ui/toast.tsx";
import {
  openCollaborationFromInvite,
  PROJECT_INVITATION_RECEIVED_EVENT,
  useProjectInvitationsStore,
} from "./projectInvitations.ts";

interface ProjectInvitationReceived {
  organizationId?: string;
  /** Whether the invitation was answered or withdrawn elsewhere. */
  isSync?: boolean;
}

/**
 * Keeps the user's invitations to projects at hand. Builds that remind people also tell of new ones. Called once a
 * window.
 */
export function ProjectInvitationReminderHost() {
  const isSignedIn = useAuthStore(selectIsSignedIn);
  const userId = useAuthStore((state) => state.user?.id);

  // Depends on the user's id too, so that a change of account loads again even if isSignedIn stays
  // true.
  useEffect(() => {
    const { refresh, clear } = useProjectInvitationsStore.getState();
    if (isSignedIn && userId) void refresh();
    else clear();
  }, [isSignedIn, userId]);

  useEffect(() => {
    if (!isSignedIn) return;
    const receive = (event: Event) => {
      const { detail } = event as CustomEvent<ProjectInvitationReceived | null>;
      // Refreshes for isSync events as well: an invitation answered elsewhere has to leave the
      // list, though it brings no toast. An event without detail counts as a new invitation.
      void useProjectInvitationsStore.getState().refresh();
      if (PROJECT_INVITATION_REMINDERS_ENABLED && !detail?.isSync) tellReceived(detail?.organizationId);
    };
    window.addEventListener(PROJECT_INVITATION_RECEIVED_EVENT, receive);
    return () => window.removeEventListener(PROJECT_INVITATION_RECEIVED_EVENT, receive);
  }, [isSignedIn]);

  return null;
}

function tellReceived(organizationId: string | undefined): void {
  const label = i18n.t("common:notification.projectInvitation.openCollaboration", "去协作");
  toast({
    title: i18n.t("common:notification.projectInvitation.receivedTitle", "收到 Project 邀请"),
    description: i18n.t(
      "common:notification.projectInvitation.receivedDescription",
      "有人邀请你加入 Project，可在协作中接受",
    ),
    action: { label, altText: label, onClick: () => void openCollaborationFromInvite(organizationId) },
  });
}
