import { create } from "zustand";
import { registerStoreReset } from "#src/services/resets.ts";
import { openMessages } from "./openMessages.ts";

export type ContactsTab = "colleagues" | "external" | "incoming" | "outgoing";

/** Which of the contacts show. */
export const useContactsView = create<{ tab: ContactsTab }>()(() => ({ tab: "colleagues" }));

registerStoreReset("im-contacts", useContactsView);

/** From anywhere, also before the conversations have loaded. */
export async function openContacts(tab: ContactsTab): Promise<void> {
  useContactsView.setState({ tab });
  const { useIMStore } = await import("./useIMStore.ts");
  useIMStore.getState().setSidebarView("contacts");
  openMessages();
}
