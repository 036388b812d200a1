/*
 * Builds the one organisation store from groups of actions that work on the same state through a
 * shared `store` object, and keeps part of it in storage. Importing the module also ties it to the
 * rest of the app: a reset empties the state and its stored record, a regained connection loads
 * list and access again, and the accounts port gets its organisation from here.
 */
import { create } from "zustand";
import { persist } from "zustand/middleware";
import { accounts, fillAccountsPort } from "#src/services/accountsPort.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { log } from "./organization/account.ts";
import { changeActions } from "./organization/changeActions.ts";
import { forgetListLoads, listActions } from "./organization/listActions.ts";
import { forgetMemberLoads, memberActions } from "./organization/memberActions.ts";
import { normalizeOrganization } from "./organization/normalize.ts";
import { persistence, resetPersistedOrganizationState } from "./organization/persistence.ts";
import { effectiveOrganization } from "./organization/rules.ts";
import { forgetSelections, selectionActions } from "./organization/selectionActions.ts";
import { emitOrganizationSelected } from "./organization/signal.ts";
import {
  INITIAL,
  organizationStore,
  type OrganizationQueries,
  type OrganizationState,
} from "./organization/state.ts";
import { OrganizationApiService } from "./organizationApi.ts";

export {
  normalizeOrganization,
  normalizeOrganizationList,
  type Organization,
} from "./organization/normalize.ts";
export { ROLE_LEVELS } from "./organization/rules.ts";
export { setCurrentSpaceOrganizationIdResolver, setSpaceClearer } from "./organization/selectionActions.ts";
export { onOrganizationSelected } from "./organization/signal.ts";
export type { OrganizationProfilePatch, OrganizationState } from "./organization/state.ts";

/** In which organisation the workbench works, and what the signed-in user may do there. */
export const useOrganizationStore = create<OrganizationState>()(
  persist((set, get) => {
    const store = organizationStore(set, get);
    return {
      ...INITIAL,
      ...listActions(store),
      ...selectionActions(store),
      ...changeActions(store),
      ...memberActions(store),
      ...queries(get),

      // The loads and selections under way are forgotten before the state is emptied, so that an
      // answer arriving late can't fill it again with the last user's data.
      clearAll() {
        forgetListLoads();
        forgetMemberLoads();
        forgetSelections();
        // INITIAL alone would also wipe the last opened organisation, which is the way back after
        // the next sign-in.
        store.change({ ...INITIAL, lastOpenedOrganizationId: get().lastOpenedOrganizationId });
        emitOrganizationSelected(null);
        log.info("Organization data cleared");
      },
    };
  }, persistence),
);

/**
 * Reads through get() at each call, so the answers follow the current state. getTeamOrganizations
 * builds a new array each time: two results are never identical, even when nothing has changed.
 */
function queries(get: () => OrganizationState): OrganizationQueries {
  const ofType = (type: string) => get().organizations.filter((organization) => organization.type === type);
  return {
    getPersonalOrganization: () => ofType("personal")[0] ?? null,
    getTeamOrganizations: () => ofType("team"),
    isPersonalContext: () => get().selectedOrganization?.type === "personal",
    getEffectiveOrganization: () => effectiveOrganization(get()),
    getEffectiveOrganizationId: () => effectiveOrganization(get())?.id ?? null,
    checkHealth: () => OrganizationApiService.checkHealth(),
    // Null means either that the request failed or that the record couldn't be read, for instance
    // because its id is blank; callers can't tell the two apart.
    async getDefaultOrganization() {
      try {
        return normalizeOrganization(await OrganizationApiService.getDefaultOrganization());
      } catch (error) {
        log.error("Failed to get default organization:", error);
        return null;
      }
    },
  };
}

/** `null` while none is selected. */
export const useSelectedOrganizationId = (): string | null =>
  useOrganizationStore((state) => state.selectedOrganization?.id ?? null);

registerResetAction("organization", "reset", () => {
  useOrganizationStore.getState().clearAll();
  // another window may have written since this one last read
  resetPersistedOrganizationState();
});

registerResetAction("organization", "reconnected", async (organizationId) => {
  await useOrganizationStore.getState().loadOrganizations();
  // The state is read anew after the wait, since a snapshot taken before would still hold the old
  // error. loadOrganizations doesn't reject when the list fails, so only lastLoadError tells, and
  // it is thrown to make the action fail.
  const { lastLoadError, refreshOrganizationAccess } = useOrganizationStore.getState();
  if (lastLoadError) throw new Error(lastLoadError);
  // people may have joined or left, and this person may have another role
  await refreshOrganizationAccess(organizationId);
});

fillAccountsPort({
  // what is still known of the last user's organisations concerns nobody until somebody is signed in
  organizationId: () => accounts().userId() && useOrganizationStore.getState().getEffectiveOrganizationId(),
  // Lets a switch end: the pending id goes once the current space belongs to the organisation, not
  // merely when one is reported.
  spaceSelected: (organizationId) =>
    useOrganizationStore.getState().completeOrganizationContextSwitch(organizationId),
});
