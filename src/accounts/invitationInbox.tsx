/*
 * Loads the waiting invitations after the sign-in and again whenever the window event tells of a
 * change, and shows them as a list or as one invitation to answer. The inbox store holds the
 * state; the component here only renders it and calls its actions. Nothing is shown while an
 * invitation link is being handled, though the hooks keep the store up to date meanwhile.
 */
import { useEffect, useRef } from "react";
import i18n from "#src/services/i18n.ts";
import { late } from "#src/ui/late.ts";
import { LateParts } from "#src/ui/lateParts.tsx";
import { toast } from "#src/ui/toast.tsx";
import { selectIsSignedIn, useAuthStore } from "./authStore.ts";
import { INVITATION_RECEIVED_EVENT, type InvitationReceived } from "./invitationApi.ts";
import { useInvitationLinkStore } from "./invitationLink.ts";
import { resetInvitationInbox, useInvitationInboxStore } from "./invitations/inboxStore.ts";

export { useInvitationInboxStore };

/**
 * Loaded by a dynamic import, so the dialog's code isn't part of this module. The wrapper presents
 * the named export as a default one.
 */
const InvitationListDialog = late(async () => ({
  default: (await import("./invitations/listDialog.tsx")).InvitationListDialog,
}));
const InvitationResponseDialog = late(async () => ({
  default: (await import("./invitations/responseDialog.tsx")).InvitationResponseDialog,
}));

/** How long the notice about an invitation stays: long enough to finish a sentence first. */
const RECEIVED_TOAST_MS = 10_000;

/**
 * Reads the current state outside of rendering, so callbacks and effects don't work with values
 * from an older render.
 */
const inbox = () => useInvitationInboxStore.getState();

/** Brings the invitations to organisations to the signed-in user. Called once a window. */
export function InvitationInboxHost() {
  const isSignedIn = useAuthStore(selectIsSignedIn);
  const userId = useAuthStore((state) => state.user?.id);
  const { pending, activeInvitation, listOpen } = useInvitationInboxStore();
  const hasLink = useInvitationLinkStore(({ token, isAsking }) => Boolean(token) || isAsking);
  useOpeningAfterSignIn(isSignedIn, userId);
  useNewInvitations(isSignedIn);

  // Compares by id, since a refresh brings new objects. With "a" open and a new list of only "b",
  // the dialog for "a" closes.
  useEffect(() => {
    const isGone = pending.length > 0 && !pending.some(({ id }) => id === activeInvitation?.id);
    // answered or withdrawn elsewhere
    if (activeInvitation && isGone) inbox().closeResponse();
  }, [activeInvitation, pending]);

  // one at a time, and first the one that the user came for
  if (!isSignedIn || hasLink) return null;
  // The two dialogs don't show together: selecting an invitation closes the list in the same
  // update, and opening the list clears the active invitation.
  return (
    <LateParts>
      {listOpen && pending.length > 0 && (
        <InvitationListDialog
          invitations={pending}
          onSelect={inbox().selectInvitation}
          onClose={inbox().closeList}
        />
      )}
      {activeInvitation && (
        <InvitationResponseDialog
          key={activeInvitation.id}
          invitation={activeInvitation}
          onClose={inbox().closeResponse}
          onResponded={inbox().onResponded}
        />
      )}
    </LateParts>
  );
}

/** Invitations that wait at the sign-in show themselves, once for each user. */
function useOpeningAfterSignIn(isSignedIn: boolean, userId: string | undefined): void {
  // The user for whom the inbox has already opened. Signing out clears it, so even the same user
  // sees waiting invitations again after the next sign-in.
  const openedFor = useRef<string>(undefined);
  useEffect(() => {
    if (!isSignedIn) {
      openedFor.current = undefined;
      return resetInvitationInbox();
    }
    // Turns false when the user changes or the host unmounts, so a late answer opens nothing for
    // the wrong person.
    let isCurrent = true;
    void inbox()
      .refreshPending()
      .then(([first, ...others]) => {
        // With nothing waiting, the user isn't marked as served. Needs no error path, as
        // `refreshPending` returns the old list when loading fails.
        if (!first || openedFor.current === userId || !isCurrent) return;
        openedFor.current = userId;
        // One invitation opens directly; two or more open the list instead.
        if (others.length === 0) inbox().selectInvitation(first);
        else useInvitationInboxStore.setState({ listOpen: true, activeInvitation: null });
      });
    return () => {
      isCurrent = false;
    };
  }, [isSignedIn, userId]);
}

function useNewInvitations(isSignedIn: boolean): void {
  useEffect(() => {
    if (!isSignedIn) return;
    const receive = (event: Event) => {
      const { detail } = event as CustomEvent<InvitationReceived | null>;
      // Refreshes on every event, also when an invitation was answered or withdrawn elsewhere.
      // Only a new one with an id gets a notice as well.
      void inbox().refreshPending();
      if (detail?.invitationId && !detail.isSync) tellReceived(detail.invitationId);
    };
    window.addEventListener(INVITATION_RECEIVED_EVENT, receive);
    // Removal needs the very function that was added, which is why it is kept in a constant.
    return () => window.removeEventListener(INVITATION_RECEIVED_EVENT, receive);
  }, [isSignedIn]);
}

/**
 * The notice carries only the id. Its button looks the invitation up when clicked, loading the
 * list if needed, and tells the user when it is no longer waiting.
 */
function tellReceived(invitationId: string): void {
  const label = i18n.t("common:notification.invitation.viewInvitation", "查看邀请");
  toast({
    title: i18n.t("common:notification.invitation.receivedTitle", "收到组织邀请"),
    description: i18n.t("common:notification.invitation.receivedDescription", "点击查看详情并加入组织"),
    duration: RECEIVED_TOAST_MS,
    action: { label, altText: label, onClick: () => void inbox().openByInvitationId(invitationId) },
  });
}
