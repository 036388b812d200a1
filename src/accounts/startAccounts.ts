import { ORGANIZATION_EVENT } from "#protocol/api/organization.ts";
import { useConnectionStateStore } from "#src/realtime/connectionState.ts";
import { configureGateway, getGateway, reconnectGateway } from "#src/realtime/gateway.ts";
import { accounts, announceOrganizationChange } from "#src/services/accountsPort.ts";
import { setForcedLogoutHandler, setTokenRefreshedHandler } from "#src/services/api.ts";
import { loadTexts } from "#src/services/i18n.ts";
import { loadAgain } from "#src/services/loadAgain.ts";
import { selectIsSignedIn, useAuthStore } from "./authStore.ts";
import { enterOrganization } from "./organization/entry.ts";
import { followOtherWindows as followSelection } from "./organization/otherWindows.ts";
import { onOrganizationSelected, useOrganizationStore } from "./organizationStore.ts";
import { followOtherWindows as followSession } from "./session/otherWindows.ts";
import { continueSession } from "./session/session.ts";

/** Ties the accounts to the rest of the window, once, and signs the last user in again. Never fails. */
export function startAccounts(): Promise<void> {
  setTokenRefreshedHandler((session) => continueSession(useAuthStore, session));
  setForcedLogoutHandler((reason) => useAuthStore.getState().logout(reason));
  followSession(useAuthStore);
  followSelection(useOrganizationStore.getState);
  announceChanges();
  enterOrganizationAfterSignIn();
  followGateway();
  onOrganizationSelected(releaseFromBlockedOrganization);
  return useAuthStore.getState().loadAuthFromStorage();
}

/** Whoever asks the accounts for the user or the organisation hears when the answer is another. */
function announceChanges(): void {
  let known = "";
  const compare = () => {
    const { userId, organizationId } = accounts();
    const current = JSON.stringify([userId(), organizationId()]);
    if (current === known) return;
    known = current;
    announceOrganizationChange();
  };
  useAuthStore.subscribe(compare);
  useOrganizationStore.subscribe(compare);
}

function enterOrganizationAfterSignIn(): void {
  let stopEntering: (() => void) | undefined;
  useAuthStore.subscribe((state, before) => {
    if (selectIsSignedIn(state) === selectIsSignedIn(before)) return;
    stopEntering?.();
    stopEntering = selectIsSignedIn(state) ? enterOrganization() : undefined;
  });
}

/** Follows the gateway's messages. Their modules and texts load with the first one: most windows never see any. */
function followGateway(): void {
  const membershipChanges = async () => {
    await loadTexts(["organization"]);
    return loadAgain(() => import("./membership/membershipChanges.ts"));
  };
  configureGateway({
    recoverOrganization: async (organizationId) =>
      void (await membershipChanges()).recoverFromInvalidOrganizationAccess(organizationId),
  });
  // the server ends a connection with the time of its token, unless it is shown the renewed one
  useAuthStore.subscribe(({ accessToken }, before) => {
    if (accessToken && before.accessToken && accessToken !== before.accessToken) reconnectGateway();
  });
  const gateway = getGateway();
  gateway.on(ORGANIZATION_EVENT.MEMBERSHIP_CHANGED, async (payload) =>
    (await membershipChanges()).handleMembershipChangedEnvelope(payload),
  );
  gateway.on(ORGANIZATION_EVENT.UPDATED, async (payload) =>
    (
      await loadAgain(() => import("./organization/organizationProfileEvents.ts"))
    ).handleOrganizationUpdatedEnvelope(payload),
  );
  gateway.on(ORGANIZATION_EVENT.MEMBERS_CHANGED, ({ organization_id }) =>
    useOrganizationStore.getState().refreshOrganizationAccess(organization_id),
  );
}

/** The user has found the way out of an organisation that refuses them. */
function releaseFromBlockedOrganization(organizationId: string | null): void {
  const { organizationAccessBlockedId: blockedId, clearOrganizationAccessState } =
    useConnectionStateStore.getState();
  if (organizationId && blockedId && organizationId !== blockedId) clearOrganizationAccessState();
}
