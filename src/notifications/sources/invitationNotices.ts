import { ORGANIZATION_EVENT } from "#protocol/api/organization.ts";
import { INVITATION_RECEIVED_EVENT, type InvitationReceived } from "#src/accounts/invitationApi.ts";
import { useInvitationInboxStore } from "#src/accounts/invitationInbox.tsx";
import { getGateway } from "#src/realtime/gateway.ts";
import { registerNotificationTarget } from "../useNotificationStore.ts";

/** Tells the window of invitations that the server announces, for as long as it lives. */
export function followInvitationNotices(): void {
  const tell = (detail: InvitationReceived) =>
    window.dispatchEvent(new CustomEvent(INVITATION_RECEIVED_EVENT, { detail }));
  const gateway = getGateway();
  gateway.on(ORGANIZATION_EVENT.INVITATION, ({ invitation_id }) =>
    tell({ invitationId: invitation_id, isSync: false }),
  );
  gateway.on(ORGANIZATION_EVENT.INVITATION_SYNC, ({ invitation_id }) =>
    tell({ invitationId: invitation_id, isSync: true }),
  );
  // whoever joins or leaves an organisation has fewer invitations than before
  gateway.on(ORGANIZATION_EVENT.MEMBERSHIP_CHANGED, () => tell({ isSync: true }));
}

registerNotificationTarget("organization.invitation", async (target) => {
  await useInvitationInboxStore.getState().openFromNotification({ target });
});
