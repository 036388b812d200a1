import { create } from "zustand";
import { accounts } from "#src/services/accountsPort.ts";
import { registerStoreReset } from "#src/services/resets.ts";
import { useSettingsSpaceStore } from "#src/shell/useSettingsSpaceStore.ts";
import { leadTourThroughInviting } from "./tour/inviting.ts";

/** The organisation for which the page of the members asks whom to invite: another window may lead into another one. */
export const useInvitingStore = create<{ organizationId: string | null }>()(() => ({ organizationId: null }));

registerStoreReset("inviting", useInvitingStore);

export function setInviting(isOpen: boolean): void {
  leadTourThroughInviting(isOpen);
  useInvitingStore.setState({ organizationId: isOpen ? accounts().organizationId() : null });
}

/** Asks whom to invite, from anywhere in the window. */
export function invitePeople(): void {
  useSettingsSpaceStore.getState().setRoute({ category: "organization", section: "teamMembers" });
  setInviting(true);
}
