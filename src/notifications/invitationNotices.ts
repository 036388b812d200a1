import { type InvitationPayload, ORGANIZATION_EVENT } from "#protocol/api/organization.ts";
import type { GatewayMessage } from "#protocol/gateway.ts";
import { INVITATION_RECEIVED_EVENT, type InvitationReceived } from "#src/accounts/invitationApi.ts";
import { getGateway } from "#src/realtime/gateway.ts";
import { registerNotificationTarget } from "./useNotificationStore.ts";

/** Tells the window of invitations that the server announces, for as long as it lives. */
export function followInvitationNotices(): void {
  getGateway().addListener(({ type, payload }: GatewayMessage) => {
    // whoever joins or leaves an organisation has fewer invitations than before
    const isSync =
      type === ORGANIZATION_EVENT.INVITATION_SYNC || type === ORGANIZATION_EVENT.MEMBERSHIP_CHANGED;
    if (!isSync && type !== ORGANIZATION_EVENT.INVITATION) return;
    const { invitation_id: invitationId } = (payload ?? {}) as Partial<InvitationPayload>;
    const detail = { invitationId, isSync } satisfies InvitationReceived;
    window.dispatchEvent(new CustomEvent(INVITATION_RECEIVED_EVENT, { detail }));
  });
}

registerNotificationTarget("organization.invitation", async (target) => {
  const { useInvitationInboxStore } = await import("#src/accounts/invitationInbox.tsx");
  await useInvitationInboxStore.getState().openFromNotification({ target });
});
