import { create } from "zustand";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import type { ById } from "#src/services/byId.ts";
import { registerStoreReset } from "#src/services/resets.ts";

interface MessagesSummary {
  /** Unread messages in all conversations that aren't muted, by organisation. */
  unread: ById<number>;
  currentConversationId: string | null;
}

/** What the window's frame shows of the conversations, without loading them. Their store keeps it. */
export const useMessagesSummary = create<MessagesSummary>()(() => ({
  unread: {},
  currentConversationId: null,
}));

registerStoreReset("im-summary", useMessagesSummary);

/** The number of unread messages in the open organisation. */
export function useUnreadMessages(): number {
  const organizationId = useOrganizationStore((state) => state.selectedOrganization?.id ?? "");
  return useMessagesSummary((state) => state.unread[organizationId] ?? 0);
}
