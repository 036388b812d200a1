import { create } from "zustand";
import { openOrganization } from "#src/accounts/openOrganization.ts";
import { registerStoreReset } from "#src/services/resets.ts";
import { openMessages } from "../openMessages.ts";

export type ContactsTab = "colleagues" | "external" | "incoming" | "outgoing";

/** Which of the contacts show. */
export const useContactsView = create<{ tab: ContactsTab }>()(() => ({ tab: "colleagues" }));

registerStoreReset("im-contacts", useContactsView);

/**
 * Opens the contacts from anywhere, also before the conversations have loaded. Each organisation has contacts of its
 * own.
 */
export async function openContacts(tab: ContactsTab, organizationId?: string): Promise<void> {
  if (organizationId && !(await openOrganization(organizationId))) return;
  useContactsView.setState({ tab });
  const { useIMStore } = await import("../useIMStore.ts");
  useIMStore.getState().setImSidebarView("contacts");
  openMessages();
}
