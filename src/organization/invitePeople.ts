import { create } from "zustand";
import { registerStoreReset } from "#src/services/resets.ts";
import { useSettingsSpaceStore } from "#src/shell/useSettingsSpaceStore.ts";
import { leadTourThroughInviting } from "./tour/inviting.ts";

/** Whether the page of the members asks whom to invite. */
export const useInvitingStore = create<{ isOpen: boolean }>()(() => ({ isOpen: false }));

registerStoreReset("inviting", useInvitingStore);

export function setInviting(isOpen: boolean): void {
  leadTourThroughInviting(isOpen);
  useInvitingStore.setState({ isOpen });
}

/** From anywhere in the window. */
export function invitePeople(): void {
  useSettingsSpaceStore.getState().setRoute({ category: "organization", section: "teamMembers" });
  setInviting(true);
}
