/*
 * Decides whether and how a direct message to somebody can be started. The first function finds
 * out how the person is related to the organisation, asking the server for the external contacts
 * if need be; the second turns that answer into either a text key for a refusal or the input for a
 * new conversation. Neither creates the conversation itself.
 */
import { EXTERNAL_CONTACT } from "#protocol/api/im.ts";
import type { TextKey } from "#src/locales/textKey.ts";
import { apiService } from "#src/services/api.ts";
import { createLogger } from "#src/services/log.ts";
import type { ConversationToCreate } from "../store/state.ts";

const log = createLogger("KivChat");

/** How somebody can be written to from this organisation. */
export type DirectMessageEligibility =
  | { kind: "org-member" | "blocked" | "unavailable" }
  | { kind: "external-friend"; contactId: string };

export interface DirectMessagePeer {
  organizationId: string;
  userId: string;
  participantOrganizationId?: string | null | undefined;
  memberIsExternal?: boolean | undefined;
  conversationIsExternal?: boolean | undefined;
}

export async function resolveDirectMessageEligibility({
  organizationId,
  userId,
  participantOrganizationId,
  memberIsExternal = false,
  conversationIsExternal = false,
}: DirectMessagePeer): Promise<DirectMessageEligibility> {
  // With neither flag set, the person counts as a colleague and no request is made.
  if (!memberIsExternal && !conversationIsExternal) return { kind: "org-member" };
  if (!participantOrganizationId) return { kind: "unavailable" };
  try {
    const query = { organization_id: organizationId };
    const { contacts } = await apiService.call(EXTERNAL_CONTACT.LIST, { query });
    // Both ids have to match: the same user under another organisation is a different contact.
    const contact = contacts.find(
      ({ peer_user_id, peer_organization_id }) =>
        peer_user_id === userId && peer_organization_id === participantOrganizationId,
    );
    // When only the conversation is external, a person without a contact entry is taken for a
    // colleague.
    if (!contact) return { kind: memberIsExternal ? "unavailable" : "org-member" };
    return contact.is_blocked
      ? { kind: "blocked" }
      : { kind: "external-friend", contactId: contact.contact_id };
  } catch (error) {
    // A failed lookup ends as "unavailable" and doesn't throw, so the caller gets a refusal to
    // show.
    log.warn("Failed to resolve group member contact before opening DM", organizationId, userId, error);
    return { kind: "unavailable" };
  }
}

export type DirectMessageAction =
  | { type: "reject"; messageKey: TextKey }
  | { type: "create"; input: ConversationToCreate };

export function decideDirectMessageAction(
  organizationId: string,
  userId: string,
  eligibility: DirectMessageEligibility,
): DirectMessageAction {
  if (eligibility.kind === "blocked")
    return { type: "reject", messageKey: "kivchat:blockedContactCannotMessage" };
  if (eligibility.kind === "unavailable")
    return { type: "reject", messageKey: "kivchat:cannotStartDirectChat" };
  // An external friend is addressed by contact id, not user id: contact c7 gives empty memberIds
  // and externalContactIds ["c7"].
  const whom =
    eligibility.kind === "external-friend"
      ? { memberIds: [], externalContactIds: [eligibility.contactId] }
      : { memberIds: [userId] };
  return { type: "create", input: { organizationId, kind: "dm", ...whom } };
}
