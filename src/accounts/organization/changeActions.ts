/*
 * Creates, updates, deletes, leaves and hands over organisations on the server, then brings the
 * store in line with the outcome. Those requests go through mutate, which keeps the isMutating and
 * error fields and applies a result only if the account is still the one that asked. Deleting and
 * leaving share remove, which also finds the user another organisation when the selected one is
 * gone. A profile update is merged into the store directly, with no request. Where the selected
 * organisation is affected, emitOrganizationSelected or a fresh selection follows the store
 * change.
 */
import { accounts } from "#src/services/accountsPort.ts";
import { watchAccount } from "#src/services/watchAccount.ts";
import { OrganizationApiService } from "../organizationApi.ts";
import { log, messageOf } from "./account.ts";
import { withRole } from "./memberActions.ts";
import { normalizeOrganization, type Organization } from "./normalize.ts";
import { enteredAhead, findOrganization, homeOrganization, replaced, withOrganization } from "./rules.ts";
import { emitOrganizationSelected } from "./signal.ts";
import type { ChangeActions, OrganizationPatch, OrganizationStore } from "./state.ts";
import { findMadeUnanswered } from "./unansweredCreation.ts";

export function changeActions(store: OrganizationStore): ChangeActions {
  const { get, change } = store;
  const isSelected = (organizationId: string) => get().selectedOrganization?.id === organizationId;

  return {
    async createOrganization(request) {
      // Taken before the request, so that findMadeUnanswered gets the list as it was before the
      // creation.
      const before = get().organizations;
      const created = await mutate(store, "Failed to create organization", {
        work: async () => {
          try {
            return usable(await OrganizationApiService.createOrganization(request), "created");
          } catch (error) {
            // An unusable answer ends up here as well as a failed request. If no made organisation
            // is found, the first error goes on to mutate, which stores and rethrows it.
            const made = await findMadeUnanswered(request.name, before, error);
            if (!made) throw error;
            return made;
          }
        },
        apply: (organization) => (state) => ({
          organizations: withOrganization(state.organizations, organization),
        }),
      });
      // mutate hands back the result even when the account changed meanwhile, but then leaves the
      // list alone. The lookup keeps an organisation that is not in the present list from being
      // selected.
      if (findOrganization(get().organizations, created.id)) await get().selectOrganization(created);
      log.info("Organization created:", created.name);
      return created;
    },

    async updateOrganization(organizationId, changes) {
      const updated = await mutate(store, "Failed to update organization", {
        work: async () =>
          usable(await OrganizationApiService.updateOrganization(organizationId, changes), "updated"),
        apply: replaced,
      });
      if (isSelected(updated.id)) emitOrganizationSelected(updated);
      log.info("Organization updated:", updated.name);
      return updated;
    },

    applyOrganizationProfileUpdate(patch) {
      const known = findOrganization(get().organizations, patch.id.trim());
      if (!known) return;
      // Fields that the patch leaves out keep their known values; if the merged record can't be
      // normalised, the known one stays.
      change(replaced(normalizeOrganization({ ...known, ...patch }) ?? known));
      // Read from the store again, after the change, so that the signal carries the state with the
      // patch in it.
      if (patch.settings && isSelected(known.id)) emitOrganizationSelected(get().selectedOrganization);
    },

    deleteOrganization: (organizationId) =>
      remove(store, organizationId, {
        request: OrganizationApiService.deleteOrganization,
        done: "Organization deleted",
        failed: "Failed to delete organization",
      }),

    leaveOrganization: (organizationId) =>
      remove(store, organizationId, {
        request: OrganizationApiService.leaveOrganization,
        done: "Left organization",
        failed: "Failed to leave organization",
      }),

    async transferOwnership(organizationId, newOwnerId) {
      // Thrown before mutate begins, so the running mutation's isMutating and error fields are not
      // touched.
      if (get().isMutating) throw new Error("Organization mutation already in progress");
      const { organizations, selectedOrganization } = get();
      // Must be read before the request, since the patch overwrites owner_id. With neither source
      // knowing the owner it is undefined, and then nobody is set to "editor".
      const formerOwnerId =
        findOrganization(organizations, organizationId)?.owner_id ??
        (isSelected(organizationId) ? selectedOrganization?.owner_id : undefined);
      await mutate(store, "Failed to transfer organization ownership", {
        work: () => OrganizationApiService.transferOwnership(organizationId, newOwnerId),
        apply: () => handedOver(organizationId, newOwnerId, formerOwnerId),
      });
      log.info("Organization ownership transferred: organization=%s", organizationId);
    },
  };
}

interface Mutation<Result> {
  work(): Promise<Result>;
  apply(result: Result): OrganizationPatch;
}

async function mutate<Result>(
  { change }: OrganizationStore,
  failure: string,
  { work, apply }: Mutation<Result>,
): Promise<Result> {
  // Has to start before work(), or a change of account during the request would go unnoticed and
  // the result would land in another user's store.
  const isSameAccount = watchAccount();
  change({ isMutating: true, error: null });
  try {
    const result = await work();
    if (isSameAccount()) {
      // The patch goes in before isMutating falls, so whoever waits for the flag finds the new
      // data there.
      change(apply(result));
      change({ isMutating: false });
    }
    return result;
  } catch (error) {
    const message = messageOf(error, failure);
    log.error(`${failure}:`, message);
    if (isSameAccount()) change({ error: message, isMutating: false });
    // Callers get the error as well as the store, whether or not the account is still the same.
    throw error;
  }
}

interface Removal {
  request(organizationId: string): Promise<void>;
  done: string;
  failed: string;
}

async function remove(
  store: OrganizationStore,
  organizationId: string,
  { request, done, failed }: Removal,
): Promise<void> {
  // Set when the patch is applied, not when the request is sent, because the user may switch
  // organisations in between. It stays false if the patch is never applied, and then no selection
  // follows.
  let wasSelected = false;
  await mutate(store, failed, {
    work: () => request(organizationId),
    apply: () => (state) => {
      wasSelected = state.selectedOrganization?.id === organizationId;
      const organizations = state.organizations.filter(({ id }) => id !== organizationId);
      if (!wasSelected) return { organizations };
      // at once: outside of all organisations the workbench has nothing to show
      const home = homeOrganization(organizations);
      // Example: with A and B listed and A selected, removing A leaves [B] to choose a home from;
      // with A alone there is no home, and selection and members are emptied.
      return { organizations, ...(home ? enteredAhead(home) : { selectedOrganization: null, members: [] }) };
    },
  });
  log.info(done);
  if (!wasSelected) return;
  const { selectedOrganization: home, selectOrganization } = store.get();
  // Not awaited: the removal is finished for the caller while the full selection of the home still
  // runs.
  if (home) void selectOrganization(home);
  else emitOrganizationSelected(null);
}

function handedOver(
  organizationId: string,
  newOwnerId: string,
  formerOwnerId: string | undefined,
): OrganizationPatch {
  return (state) => {
    const owned = (organization: Organization) =>
      organization.id === organizationId ? { ...organization, owner_id: newOwnerId } : organization;
    const organizations = state.organizations.map(owned);
    // The members and the user's role in the state belong to the selected organisation, so for
    // another one only the list changes.
    if (state.selectedOrganization?.id !== organizationId) return { organizations };

    const userId = accounts().userId();
    // The former owner becomes "editor" first and the new owner "owner" second, working on the
    // first result. If both ids are the same, "owner" is written last and wins; the two role lines
    // below keep the same order.
    const members = withRole(
      newOwnerId,
      "owner",
    )(formerOwnerId ? withRole(formerOwnerId, "editor")(state) : state);
    return {
      organizations,
      selectedOrganization: owned(state.selectedOrganization),
      ...members,
      ...(userId === formerOwnerId && { currentUserRole: "editor" as const }),
      ...(userId === newOwnerId && { currentUserRole: "owner" as const }),
    };
  };
}

/**
 * Called inside work(), so a record that can't be normalised fails the mutation before anything is
 * applied.
 */
function usable(record: unknown, what: string): Organization {
  const organization = normalizeOrganization(record);
  if (!organization) throw new Error(`Invalid ${what} organization`);
  return organization;
}
