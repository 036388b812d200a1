/*
 * Narrows the conversations to those that can be written to from one organisation, asks for the
 * profiles of the people in them, and joins names, pictures and organisations into rows that a
 * search can filter. Profiles arrive later through the cache, and the rows are then worked out
 * anew.
 */
import { useEffect, useMemo } from "react";
import type { ExternalContactRecord } from "#protocol/api/im.ts";
import { useUserProfileCache } from "#src/accounts/userProfileCache.ts";
import { type IMConversation, isGroup } from "../model/conversations.ts";

export interface ForwardTarget {
  conversation: IMConversation;
  /** The person's name; empty until their profile is there. */
  displayName: string;
  avatarUrl: string;
  /**
   * What the search looks through: a group's name, or a person's shown name, username and
   * organisation.
   */
  searchText: string;
  /** The organisation of somebody from elsewhere, in a direct conversation. */
  peerOrganizationName: string;
}

const NOBODY: readonly ExternalContactRecord[] = [];

/** Where something can be sent from this organisation, in the order of the list. */
export function useForwardTargets(
  conversations: readonly IMConversation[],
  organizationId: string | undefined,
  search: string,
  includeExternal = true,
  externalContacts = NOBODY,
): ForwardTarget[] {
  // Memoised so that the array stays the same while somebody types; the effect below depends on it
  // and would otherwise run at each letter.
  const open = useMemo(
    () =>
      conversations.filter(
        (conversation) =>
          conversation.organization_id === organizationId &&
          conversation.can_send &&
          conversation.dm_peer_membership_status !== "removed" &&
          (includeExternal || !conversation.is_external),
      ),
    [conversations, organizationId, includeExternal],
  );
  // Asks for everyone in the open conversations, not just those the search leaves. Conversations
  // without a peer add nothing.
  useEffect(() => {
    useUserProfileCache.getState().ensureProfiles(open.flatMap(({ dm_peer_user_id: id }) => id ?? []));
  }, [open]);
  const profiles = useUserProfileCache((cache) => cache.profiles);
  // A blank search matches every row.
  const words = search.trim().toLocaleLowerCase();
  return open
    .map((conversation) => targetOf(conversation, profiles, externalContacts))
    .filter(({ searchText }) => searchText.toLocaleLowerCase().includes(words));
}

function targetOf(
  conversation: IMConversation,
  profiles: ReturnType<typeof useUserProfileCache.getState>["profiles"],
  contacts: readonly ExternalContactRecord[],
): ForwardTarget {
  const { name, avatar_url: avatarUrl, dm_peer_user_id: peerId } = conversation;
  if (isGroup(conversation) || !peerId)
    return { conversation, displayName: name, avatarUrl, searchText: name, peerOrganizationName: "" };
  const profile = profiles[peerId];
  // Without a profile the conversation's own name stands in. A profile with neither nickname nor
  // username gives the first eight characters of the id.
  const displayName = profile ? profile.nickname || profile.username || peerId.slice(0, 8) : name;
  // Person and organisation must both match, so a contact entry for the same person in another
  // organisation doesn't lend its name here.
  const contact =
    conversation.is_external &&
    contacts.find(
      ({ peer_user_id, peer_organization_id }) =>
        peer_user_id === peerId && peer_organization_id === conversation.dm_peer_organization_id,
    );
  const peerOrganizationName = contact ? contact.peer_organization_name : "";
  // The username is searchable even where a nickname is shown in its place.
  return {
    conversation,
    displayName,
    avatarUrl: profile?.avatar ?? "",
    searchText: `${displayName} ${profile?.username ?? ""} ${peerOrganizationName}`,
    peerOrganizationName,
  };
}
