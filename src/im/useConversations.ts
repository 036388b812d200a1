import { useMemo, useState } from "react";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { useDisplayName } from "#src/accounts/userProfileCache.ts";
import { hasLabels, type IMConversation } from "./model/conversations.ts";
import { useIMStore } from "./useIMStore.ts";

/** The conversations of the open organisation that have the labels chosen above the list, in their order. */
export function useConversations(): readonly IMConversation[] {
  const organizationId = useOrganizationStore((state) => state.selectedOrganization?.id);
  const conversations = useIMStore((state) => state.conversations);
  const activeLabelFilters = useIMStore((state) => state.activeLabelFilters);
  const chosen = useIMStore((state) => state.chosenByFilter);
  return useMemo(
    () =>
      conversations.filter(
        (conversation) =>
          conversation.organization_id === organizationId &&
          !conversation.is_archived &&
          (conversation.id === chosen || hasLabels(conversation, activeLabelFilters)),
      ),
    [conversations, activeLabelFilters, chosen, organizationId],
  );
}

export const useConversation = (conversationId: string | null): IMConversation | undefined =>
  useIMStore(({ conversations }) => (conversationId ? byId(conversations).get(conversationId) : undefined));

/** The same object until more has changed than its last words and what is unread: a busy group draws only these anew. */
export function useSteadyConversation(conversationId: string): IMConversation | undefined {
  const [steady] = useState(keepWhileSteady);
  return useIMStore(({ conversations }) => steady(byId(conversations).get(conversationId)));
}

const MOVING = /^(last_|mention_seq$|read_|counted$|unread_)/;

function keepWhileSteady() {
  let held: IMConversation | undefined;
  return (now: IMConversation | undefined) => {
    const names = now && (Object.keys(now) as (keyof IMConversation)[]);
    const isSame = held && names?.every((name) => MOVING.test(name) || now![name] === held![name]);
    if (!isSame) held = now;
    return held;
  };
}

/** One fact of a conversation, for those who needn't draw again with each message. */
export const useOfConversation = <Value>(
  conversationId: string,
  pick: (conversation: IMConversation) => Value,
): Value | undefined =>
  useIMStore(({ conversations }) => {
    const conversation = byId(conversations).get(conversationId);
    return conversation && pick(conversation);
  });

/** Each row of a conversation looks its own up whenever something changes: among thousands, a hundred times a second. */
const indexes = new WeakMap<readonly IMConversation[], ReadonlyMap<string, IMConversation>>();

function byId(conversations: readonly IMConversation[]): ReadonlyMap<string, IMConversation> {
  const known = indexes.get(conversations);
  if (known) return known;
  const index = new Map(conversations.map((conversation) => [conversation.id, conversation]));
  indexes.set(conversations, index);
  return index;
}

/** The one that shows; none of another organisation that was open before. */
export function useCurrentConversation(): IMConversation | undefined {
  const organizationId = useOrganizationStore((state) => state.selectedOrganization?.id);
  const conversation = useConversation(useIMStore((state) => state.currentConversationId));
  return conversation?.organization_id === organizationId ? conversation : undefined;
}

/** A direct conversation bears the name of the other person, as the window knows them. */
export function useConversationName(conversation: IMConversation | undefined): string {
  const peerId = conversation?.dm_peer_user_id;
  const peer = useDisplayName(peerId);
  return conversation?.name || peer;
}
