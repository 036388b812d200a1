import type { Unsubscribe } from "#protocol/host/envelope.ts";
import { useOrganizationStore } from "../organizationStore.ts";
import { effectiveOrganization, findOrganization } from "./rules.ts";

/**
 * Loads the user's organisations and goes into the one they were in last, however often it takes until the list
 * is there.
 */
export function enterOrganization(): Unsubscribe {
  const end = useOrganizationStore.subscribe((state, before) => {
    const hasLoaded = before.isLoadingList && !state.isLoadingList && !state.lastLoadError;
    if (!hasLoaded) return;
    end();
    const { organizations, selectedOrganization, selectOrganization } = state;
    // they may have been removed from it since
    const isGone = selectedOrganization && !findOrganization(organizations, selectedOrganization.id);
    const target = effectiveOrganization(isGone ? { ...state, selectedOrganization: null } : state);
    if (target) void selectOrganization(target, { isFollowing: true });
  });
  void useOrganizationStore.getState().loadOrganizations();
  return end;
}
