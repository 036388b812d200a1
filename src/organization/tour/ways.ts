import { openOrganization } from "#src/accounts/openOrganization.ts";
import { type Organization, useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { focusComposer } from "#src/chat/composer/focusComposer.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { useMainNavStore } from "#src/shell/navigation.ts";
import { useSettingsSpaceStore } from "#src/shell/useSettingsSpaceStore.ts";
import { isSidebarHidden, useUIStore } from "#src/shell/useUIStore.ts";
import { findTarget } from "./targets.ts";

/** Where the tour leads, as if the user had gone there. */

export function expandSidebar(): void {
  const state = useUIStore.getState();
  if (isSidebarHidden(state)) state.toggleSidebar();
}

export function openAgentChat(): void {
  useMainNavStore.getState().setCurrentTab("agent");
  expandSidebar();
}

/** The last card has gone: the person's next words go to the agent. */
export const startTalking = (): void => focusComposer(useChatStore.getState().currentSessionId);

/** The menu keeps to itself whether it is open, but listens to its keys. */
export function openOrganizationSwitcher(): void {
  const switcher = findTarget("team_entry");
  switcher?.focus();
  switcher?.dispatchEvent(new KeyboardEvent("keydown", { key: "ArrowDown", bubbles: true }));
}

export function closeOrganizationSwitcher(): void {
  document.dispatchEvent(new KeyboardEvent("keydown", { key: "Escape", bubbles: true, cancelable: true }));
}

export const MEMBERS_SECTION = "teamMembers";

/** Shows the members of the organisation; false when the window stays in another one. */
export async function openMembers(created: Organization | null): Promise<boolean> {
  const { selectedOrganization } = useOrganizationStore.getState();
  const organization = created ?? selectedOrganization;
  if (!organization) return false;
  if (organization.id !== selectedOrganization?.id && !(await openOrganization(organization.id)))
    return false;
  useMainNavStore.getState().setCurrentTab("me");
  useSettingsSpaceStore
    .getState()
    .setRoute({ category: "organization", section: MEMBERS_SECTION, organizationId: organization.id });
  return true;
}
