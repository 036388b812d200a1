import { type InvitationPayload, ORGANIZATION_EVENT } from "#protocol/api/organization.ts";
import type { GatewayMessage } from "#protocol/gateway.ts";
import { getGateway } from "#src/realtime/gateway.ts";

/** Window event; its detail carries `invitationId` and `isSync`, which is true for a change elsewhere. */
export const INVITATION_RECEIVED_EVENT = "norvane:invitation-received";

/** Tells the window of invitations that the server announces, for as long as it lives. */
export function followInvitationNotices(): void {
  getGateway().addListener(({ type, payload }: GatewayMessage) => {
    const isSync = type === ORGANIZATION_EVENT.INVITATION_SYNC;
    if (!isSync && type !== ORGANIZATION_EVENT.INVITATION) return;
    const { invitation_id: invitationId } = (payload ?? {}) as Partial<InvitationPayload>;
    window.dispatchEvent(new CustomEvent(INVITATION_RECEIVED_EVENT, { detail: { invitationId, isSync } }));
  });
}
