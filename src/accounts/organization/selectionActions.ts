/*
 * Moves the workbench into an organisation or out of all, and keeps the user's access to the
 * selected one current. A switch to a listed organisation is written to the store first; then
 * `loadAccess` fetches detail and members, and `entered` confirms the switch or `goBack` restores
 * the snapshot in `rollback`. Switches can overlap, so `selections` tells whose answer still
 * counts. After success the host, the listeners and, unless this window is following, the other
 * windows are told. The pending mark stays until the spaces have followed.
 */
import { accounts } from "#src/services/accountsPort.ts";
import { hostSpace } from "#src/services/hostSpace.ts";
import { watchAccount } from "#src/services/watchAccount.ts";
import { MemberApiService, type OrganizationMember } from "../memberApi.ts";
import { OrganizationApiService } from "../organizationApi.ts";
import { log, messageOf, selections } from "./account.ts";
import { RECENT_SELECTION_TTL_MS } from "./constants.ts";
import { normalizeOrganization, type Organization } from "./normalize.ts";
import { tellOtherWindows } from "./otherWindows.ts";
import { enteredAhead, findOrganization, replaced, roleOf, withOrganization } from "./rules.ts";
import { emitOrganizationSelected } from "./signal.ts";
import type { OrganizationPatch, OrganizationStore, OrganizationValues, SelectionActions } from "./state.ts";

type Snapshot = Pick<
  OrganizationValues,
  "selectedOrganization" | "lastOpenedOrganizationId" | "currentUserRole" | "members"
>;

interface Access {
  organization: Organization;
  members: readonly OrganizationMember[];
}

const NOTHING_SELECTED = {
  selectedOrganization: null,
  pendingOrganizationId: null,
  lastOpenedOrganizationId: null,
  currentUserRole: null,
  members: [],
};

/** Where the switches under way began: there a failing selection leads back. */
let rollback: Snapshot | undefined;
/** When an organisation's detail and members were last loaded. */
const loadedAt = new Map<string, number>();

/**
 * Both are handed in by the spaces through the setters below. Until then they are undefined, which
 * is why they are called with `?.`.
 */
let clearSpaces: (() => void) | undefined;
let currentSpaceOrganizationId: (() => string | null) | undefined;

export function forgetSelections(): void {
  selections.cancel();
  rollback = undefined;
  loadedAt.clear();
}

/** The spaces say how they are emptied. */
export function setSpaceClearer(clear: () => void): void {
  clearSpaces = clear;
}

/** The spaces say in which organisation the selected one lies. */
export function setCurrentSpaceOrganizationIdResolver(resolve: () => string | null): void {
  currentSpaceOrganizationId = resolve;
}

export function selectionActions(store: OrganizationStore): SelectionActions {
  const { get, change } = store;
  return {
    async selectOrganization(target, { skipSpaceClear = false, isFollowing = false } = {}) {
      // Starts before any early return, so that leaving or choosing the current organisation again
      // also overtakes a load still under way.
      const isLatest = selections.start();
      const before = get();
      change({ isSelecting: true, error: null });
      if (!target) return leaveOrganizations(store, skipSpaceClear);

      const isSelected = before.selectedOrganization?.id === target.id;
      // Skips the requests only when nothing is left to settle: no switch is open, the last load
      // is recent, and members are there. An empty list may just be the one that `enteredAhead`
      // put in.
      if (isSelected && !rollback && isFresh(target.id) && before.members.length > 0)
        return change({ isSelecting: false });

      // An organisation missing from the list isn't entered ahead; the store keeps the old
      // selection until its detail has arrived.
      const isSwitch = !isSelected && Boolean(findOrganization(before.organizations, target.id));
      if (isSwitch) {
        // Keeps the first snapshot. Going from A to B and on to C before B has loaded leaves A
        // here, so a failure of C leads back to A and not to the unconfirmed B.
        rollback ??= snapshotOf(before);
        change(enteredAhead(target));
      }
      try {
        const access = await loadAccess(target.id);
        // An overtaken load must touch neither the store nor `rollback`, which now belong to the
        // later selection.
        if (!isLatest()) return;
        change(entered(access, { isSwitch, wasSelected: isSelected }));
        rollback = undefined;
        tellHost(target.id);
        loadedAt.set(target.id, Date.now());
        emitOrganizationSelected(access.organization);
        if (!isFollowing) tellOtherWindows(target.id);
        log.info("Organization selected:", access.organization.name);
      } catch (error) {
        if (!isLatest()) return;
        const message = messageOf(error, "Failed to select organization");
        log.error("Failed to select organization:", message);
        goBack(store, message);
      }
    },

    completeOrganizationContextSwitch(organizationId) {
      if (get().pendingOrganizationId !== organizationId) return;
      const spaceOrganizationId = currentSpaceOrganizationId?.();
      // A selected space in another organisation means the spaces haven't followed yet, so the
      // mark stays. With no space, or no resolver, there is nothing to wait for.
      if (!spaceOrganizationId || spaceOrganizationId === organizationId)
        change({ pendingOrganizationId: null });
    },

    async refreshOrganizationAccess(organizationId) {
      try {
        if (get().selectedOrganization?.id === organizationId) await refreshSelected(store, organizationId);
        else if (findOrganization(get().organizations, organizationId))
          await refreshListed(store, organizationId);
      } catch (error) {
        log.warn("Failed to refresh organization access (will rely on next full refresh):", error);
      }
    },

    clearSelection() {
      rollback = undefined;
      change(NOTHING_SELECTED);
      emitOrganizationSelected(null);
    },
  };
}

function leaveOrganizations({ change }: OrganizationStore, skipSpaceClear: boolean): void {
  // Spaces are emptied while the old organisation is still selected; listeners hear of it last,
  // when the store is already empty.
  if (!skipSpaceClear) clearSpaces?.();
  hostSpace.tell({ spaceId: null, organizationId: null });
  change({ ...NOTHING_SELECTED, isSelecting: false });
  rollback = undefined;
  emitOrganizationSelected(null);
}

function entered(
  { organization, members }: Access,
  { isSwitch, wasSelected }: { isSwitch: boolean; wasSelected: boolean },
): OrganizationPatch {
  const { id } = organization;
  // In a switch, `pending` is kept as found: if the spaces arrived before the load, it is null
  // already and must not be set again. Reloading the selected organisation clears a mark for
  // another one, and entering an unlisted one sets its id.
  return ({ organizations, pendingOrganizationId: pending }) => ({
    organizations: withOrganization(organizations, organization),
    selectedOrganization: organization,
    // stays until the space selection has followed, however the loads and the spaces overtake each other
    pendingOrganizationId: isSwitch || pending === id ? pending : wasSelected ? null : id,
    lastOpenedOrganizationId: id,
    currentUserRole: roleOf(accounts().userId(), organization, members),
    members,
    isSelecting: false,
  });
}

function goBack({ get, change }: OrganizationStore, error: string): void {
  // The way back is a switch too, so the restored organisation becomes pending for the spaces to
  // follow. Without a snapshot nothing was entered ahead, and only the error is set.
  if (rollback) change({ ...rollback, pendingOrganizationId: rollback.selectedOrganization?.id ?? null });
  rollback = undefined;
  change({ error, isSelecting: false });
  emitOrganizationSelected(get().selectedOrganization);
}

async function loadAccess(organizationId: string): Promise<Access> {
  // Both requests run side by side, and the failure of either fails the whole, so a detail is
  // never stored without its members.
  const [detail, { members }] = await Promise.all([
    OrganizationApiService.getOrganization(organizationId),
    MemberApiService.getMembers(organizationId),
  ]);
  const organization = normalizeOrganization(detail);
  if (!organization) throw new Error("Invalid organization detail");
  return { organization, members };
}

/** Tells the host the organisation, unless the spaces were faster and have named one of theirs already. */
function tellHost(organizationId: string): void {
  // Telling the host here sends a null space, which would wipe out the one already named.
  if (currentSpaceOrganizationId?.() !== organizationId) hostSpace.tell({ spaceId: null, organizationId });
}

async function refreshListed({ change }: OrganizationStore, organizationId: string): Promise<void> {
  const isSameAccount = watchAccount();
  const fresh = normalizeOrganization(await OrganizationApiService.getOrganization(organizationId));
  if (fresh && isSameAccount()) change(replaced(fresh));
}

async function refreshSelected({ get, change }: OrganizationStore, organizationId: string): Promise<void> {
  const isNewest = selections.watch();
  const { organization, members } = await loadAccess(organizationId);
  // Dropped when a newer selection has begun or the selection was cleared during the load;
  // otherwise the old organisation would come back.
  if (!isNewest() || get().selectedOrganization?.id !== organizationId) return;
  const currentUserRole = roleOf(accounts().userId(), organization, members);
  change(({ organizations }) => ({
    organizations: withOrganization(organizations, organization),
    selectedOrganization: organization,
    currentUserRole,
    members,
  }));
  loadedAt.set(organizationId, Date.now());
  emitOrganizationSelected(organization);
  log.info("Organization access refreshed: organization=%s role=%s", organizationId, currentUserRole);
}

function isFresh(organizationId: string): boolean {
  // One that was never loaded counts as infinitely old, so it is never fresh.
  return Date.now() - (loadedAt.get(organizationId) ?? -Infinity) < RECENT_SELECTION_TTL_MS;
}

const snapshotOf = ({
  selectedOrganization,
  lastOpenedOrganizationId,
  currentUserRole,
  members,
}: OrganizationValues): Snapshot => ({
  selectedOrganization,
  lastOpenedOrganizationId,
  currentUserRole,
  members,
});
