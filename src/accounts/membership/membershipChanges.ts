/*
 * Reacts when the user gains or loses organisations, whether the server announces it or refuses
 * access to the present one. Both ways share one switch: reload the list, choose a fallback,
 * select it, and only then drop the data of the lost organisation. If no other organisation can be
 * entered, the window is blocked for the lost one. A user who belongs nowhere any more is signed
 * out after a delay that a later announcement can cancel. The organisation store is read afresh
 * after each step, since loading and selecting change it.
 */
import { useConnectionStateStore } from "#src/realtime/connectionState.ts";
import { getGateway } from "#src/realtime/gateway.ts";
import { accounts } from "#src/services/accountsPort.ts";
import { requestForcedLogout } from "#src/services/api.ts";
import { singleFlight } from "#src/services/flow.ts";
import { runResetActions } from "#src/services/resets.ts";
import { chooseFallback, type RemainingAccess } from "./fallback.ts";
import { log } from "./log.ts";
import { isJoinedHere } from "../invitations/joining.ts";
import {
  nameLost,
  recordBlocked,
  tellAdded,
  tellRemovedFromAll,
  tellSwitch,
  tellSwitchFailed,
} from "./notices.ts";
import {
  isWithoutOrganization,
  type LossKind,
  lossKindOf,
  type MembershipChange,
  readMembershipChange,
} from "./readChange.ts";
import { findOrganization } from "../organization/rules.ts";
import { useOrganizationStore } from "../organizationStore.ts";

/** How long the reason shows before the sign-in screen comes. */
const SIGN_OUT_DELAY_MS = 4_000;

const organizations = () => useOrganizationStore.getState();
/**
 * Recoveries all run under one key, so reports that arrive during a run wait for its result.
 */
const recoveries = singleFlight<boolean>();
let signOutTimer: ReturnType<typeof setTimeout> | undefined;

/** Drops what the pages hold of an organisation that the user can no longer reach. */
async function purgeOrganizationState(organizationId: string): Promise<void> {
  await runResetActions("organizationLost", organizationId);
}

/** The user has joined organisations or lost some. Never fails. */
export async function handleMembershipChangedEnvelope(payload: unknown): Promise<void> {
  const change = readMembershipChange(payload);
  if (!change) return;
  log.info("organization.membership_changed", change);
  // An empty list is truthy too, so any message that says what remains ends a pending sign-out; if
  // nothing remains, a new one starts below. A message that doesn't say leaves the timer alone.
  if (change.remaining) clearTimeout(signOutTimer);
  try {
    if (isWithoutOrganization(change)) signOutSoon();
    else await applyChange(change);
  } catch (error) {
    log.error("handler unexpected error", error);
  }
}

function signOutSoon(): void {
  tellRemovedFromAll();
  // Remembered now and compared when the timer fires, so that the sign-out hits only the user it
  // was meant for.
  const userId = accounts().userId();
  signOutTimer = setTimeout(() => {
    // somebody else may have signed in meanwhile
    if (accounts().userId() === userId) requestForcedLogout("organization_removed_from_all");
  }, SIGN_OUT_DELAY_MS);
}

async function applyChange(change: MembershipChange): Promise<void> {
  const { added, removed, remaining, primaryId } = change;
  // Read before any reload or switch, because everything below depends on where the workbench was
  // when the loss arrived.
  const selected = organizations().selectedOrganization;
  const isSelectedLost = Boolean(selected && removed.includes(selected.id));
  // These purges needn't be awaited, as the workbench isn't in those organisations. The selected
  // one is left out here: its data goes only after the move.
  for (const organizationId of removed)
    if (organizationId !== selected?.id) void purgeOrganizationState(organizationId);

  if (selected && isSelectedLost) {
    // An empty list stands for "not said", and then chooseFallback excludes only the removed
    // organisations.
    const lost = { removedIds: removed, remainingIds: remaining ?? [], primaryId };
    const kind = lossKindOf(change, selected.owner_id === accounts().userId());
    const hasMoved = await switchAwayFromLostOrganization({ ...lost, lostId: selected.id, kind });
    if (!hasMoved) block(selected.id, selected.name);
  }
  // The switch has already loaded the list, so losing just the selected organisation needs no
  // second load. The notices below take names and owners from this list, so they come after it.
  if (!isSelectedLost || added.length > 0) await organizations().loadOrganizations();
  showOrganizationAddedNotices(added);
}

export interface OrganizationLoss extends RemainingAccess {
  /** The one that the workbench is in. */
  lostId: string;
  kind?: LossKind;
}

/** Leads the workbench into another organisation, then drops what it held of the lost one. False: there is none. */
async function switchAwayFromLostOrganization({
  lostId,
  kind = "removed",
  ...loss
}: OrganizationLoss): Promise<boolean> {
  // the list forgets the name
  const lost = nameLost(lostId);
  await organizations().loadOrganizations();
  // Chosen from the list just loaded, so an organisation that has vanished from it can't be
  // picked.
  const fallback = chooseFallback(organizations().organizations, loss);
  if (!fallback) {
    log.warn("no fallback organization after removal", loss);
    recordBlocked(kind, lost);
    // The data goes even when there is nowhere to move; the caller then blocks the window.
    await purgeOrganizationState(lostId);
    return false;
  }

  tellSwitch(kind, lost, fallback);
  await organizations().selectOrganization(fallback);
  // Success is judged by what the store holds now, so a selection that ends without an error but
  // changes nothing counts as failed.
  const hasMoved = organizations().selectedOrganization?.id !== lostId;
  if (!hasMoved) tellSwitchFailed(fallback);
  // Only after the selection, since purging earlier would empty the organisation that the
  // workbench still shows.
  await purgeOrganizationState(lostId);
  return hasMoved;
}

function showOrganizationAddedNotices(addedIds: readonly string[]): void {
  // isJoinedHere is asked last because asking uses up its mark. An id missing from the list, or an
  // organisation of the user's own, is settled before that and leaves the mark in place.
  for (const organizationId of addedIds) {
    const organization = findOrganization(organizations().organizations, organizationId);
    if (!organization)
      log.info("skip added toast because organization metadata is unavailable", organizationId);
    else if (organization.owner_id === accounts().userId())
      log.info("skip invitation toast for self-created organization", organizationId);
    else if (isJoinedHere(organizationId))
      log.info("skip invitation toast for organization joined in this window", organizationId);
    else tellAdded(organization);
  }
}

/**
 * The server refuses the organisation that the workbench works in. True when it works in another one now. Reports
 * that come meanwhile share the answer.
 */
export async function recoverFromInvalidOrganizationAccess(organizationId: string): Promise<boolean> {
  const { selectedOrganization, lastOpenedOrganizationId } = organizations();
  // With nothing selected, the organisation opened last decides. If neither is known, the refusal
  // is taken as current.
  const currentId = selectedOrganization?.id ?? lastOpenedOrganizationId;
  if (currentId && currentId !== organizationId) return false;
  return recoveries.run("", () => recover(organizationId));
}

async function recover(organizationId: string): Promise<boolean> {
  const connection = useConnectionStateStore.getState();
  // Taken before the switch reloads the list, because block may need the name afterwards.
  const { name } = nameLost(organizationId);
  connection.setOrganizationAccessRecoveryInFlight(true);
  try {
    // A refusal tells nothing about other organisations, so everything else in the list counts as
    // reachable and none is preferred.
    const lost = { removedIds: [organizationId], remainingIds: [], primaryId: null };
    await switchAwayFromLostOrganization({ ...lost, lostId: organizationId, kind: "access_denied" });
    const selectedId = organizations().selectedOrganization?.id;
    // Having nothing selected counts as a failure as well, which the result of the switch alone
    // wouldn't show.
    if (!selectedId || selectedId === organizationId) {
      block(organizationId, name);
      return false;
    }
    connection.clearOrganizationAccessState();
    // A failed reconnect is only logged: the workbench has moved by then, so the answer is still
    // true.
    await getGateway()
      .forceReconnect()
      .catch((error) => log.warn("gateway reconnect after organization recovery failed", error));
    return true;
  } finally {
    // Lowered on every way out, errors included; otherwise the recovery would seem to go on for
    // ever.
    connection.setOrganizationAccessRecoveryInFlight(false);
  }
}

/** Keeps the window from an organisation until the user picks another one. */
function block(organizationId: string, name: string): void {
  useConnectionStateStore.getState().setOrganizationAccessBlocked(organizationId, name);
}
