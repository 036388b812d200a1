import type { Unsubscribe } from "#protocol/host/envelope.ts";
import { norvane } from "#src/bridge/host.ts";
import { accounts } from "#src/services/accountsPort.ts";
import { log } from "./account.ts";
import { findOrganization } from "./rules.ts";
import type { OrganizationState } from "./state.ts";

/**
 * All windows of this installation work in one organisation. The host tells them only which: what the user may do
 * there, each window reads for itself.
 */
export function tellOtherWindows(organizationId: string): void {
  norvane()
    ?.organization?.setSelected?.(organizationId)
    .catch((error) => log.warn("the other windows don't know of the switch:", error));
}

export function followOtherWindows(state: () => OrganizationState): Unsubscribe | undefined {
  return norvane()?.organization?.onSelected?.((organizationId) => void follow(state, organizationId));
}

async function follow(state: () => OrganizationState, organizationId: string): Promise<void> {
  if (!accounts().userId() || state().selectedOrganization?.id === organizationId) return;
  const find = () => findOrganization(state().organizations, organizationId);
  // one that was just made or joined
  if (!find()) await state().loadOrganizations();
  const target = find();
  if (target) await state().selectOrganization(target, { isFollowing: true });
}
