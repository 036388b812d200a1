import { create } from "zustand";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import type { ById } from "#src/services/byId.ts";
import { registerStoreReset } from "#src/services/resets.ts";

/** By organisation: unread messages in all conversations that aren't muted. The store of the conversations keeps it. */
export const useUnreadStore = create<{ totals: ById<number> }>()(() => ({ totals: {} }));

registerStoreReset("im-unread", useUnreadStore);

/** In the open organisation. */
export function useUnreadMessages(): number {
  const organizationId = useOrganizationStore((state) => state.selectedOrganization?.id ?? "");
  return useUnreadStore((state) => state.totals[organizationId] ?? 0);
}
