import { useConnectionStateStore } from "#src/realtime/connectionState.ts";
import { getGateway } from "#src/realtime/gateway.ts";
import { useGatewayStatusStore } from "#src/realtime/gatewayStatus.ts";
import { accounts, onOrganizationChange } from "#src/services/accountsPort.ts";
import { delay } from "#src/services/flow.ts";
import { MEMBERSHIP_GRACE_MS, membershipReconnectDelays } from "./constants.ts";
import { log } from "./log.ts";

/**
 * Makes the gateway know the organisation: what it knows of the user's memberships is as old as its connection.
 * Never fails.
 */
export async function ensureGatewayMembership(organizationId: string | null): Promise<void> {
  if (!organizationId || isKnown(organizationId)) return;
  log.info("gateway membership missing target organization, forcing reconnect", {
    organizationId,
    known: getGateway().getOrganizationIds(),
  });
  const { organizationAccessRecoveryInFlight: isMarked, setOrganizationAccessRecoveryInFlight: mark } =
    useConnectionStateStore.getState();
  if (!isMarked) mark(true);
  try {
    await reconnectUntilKnown(organizationId);
  } catch (error) {
    log.debug("gateway membership check ended:", error);
  } finally {
    if (!isMarked) mark(false);
  }
}

/** Looks after each switch to another organisation, such as one that was just made or joined. */
export function followMembership(): () => void {
  let checked: string | null = accounts().organizationId();
  let timer: ReturnType<typeof setTimeout> | undefined;
  const end = onOrganizationChange(() => {
    const organizationId = accounts().organizationId();
    if (organizationId === checked) return;
    checked = organizationId;
    clearTimeout(timer);
    timer = setTimeout(() => {
      // a connection that comes later asks for the memberships itself
      if (useGatewayStatusStore.getState().status === "ready") void ensureGatewayMembership(organizationId);
    }, MEMBERSHIP_GRACE_MS);
  });
  return () => {
    end();
    clearTimeout(timer);
  };
}

const isKnown = (organizationId: string) => getGateway().getOrganizationIds().includes(organizationId);

async function reconnectUntilKnown(organizationId: string): Promise<void> {
  for (const wait of [0, ...membershipReconnectDelays]) {
    if (wait > 0) await delay(wait);
    if ((await getGateway().forceReconnect()) && isKnown(organizationId)) return;
  }
  log.warn("gateway membership still missing after reconnect attempts", organizationId);
}
